import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";

/** Returns those of the tables that the device has. Objects that the technician may not see have none. */
export async function storedAmong(tables: readonly string[]): Promise<string[]> {
  const rows = await execQuery<{ name: string }>({ query: selectFrom<string>("sqlite_master", { name: tables }) });
  return rows.map(({ name }) => name);
}
