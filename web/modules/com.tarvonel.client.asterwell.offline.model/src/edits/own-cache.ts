/** Small values that outlive the page, of an explorer with a database of its own. */
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";

export async function readCached(key: string): Promise<string | undefined> {
  const [row] = await execQuery<{ Value: string }>({ query: selectFrom<string>("ClientCache", { Key: key }) });
  return row?.Value;
}

/** The statement that keeps a value, in place of the one before. */
export function caching(key: string, value: string): Sql {
  return `INSERT OR REPLACE INTO ClientCache (\`Key\`, \`Value\`) VALUES (${sqlLiteral([key, value])})`;
}
