/**
 * What an explorer with a database of its own remembers beside its records and their changes, in the table `ClientCache`.
 * Drafts and moved machines stand there, too: see `draft.ts` and `moved-machines.ts` of the database layer.
 */
import type { Outcome } from "#lib/utils";
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";

/** Keys with one value. */
export interface Cached {
  /** When the last data sync has begun, by the org's clock: the next one asks for what has changed since. */
  LastDataSyncTime: string;
  /** The same of the configuration sync. Without it the device was never filled. */
  LastConfigSyncTime: string;
  /** Whose data the device has. */
  UserInfo: string;
  /** There while the next data sync has to fetch everything, and not only what has changed. */
  IsAllDue: string;
  /** New records on their way to the org, which hasn't answered yet. */
  UnansweredInserts: string;
}

/** Keys with a value for each record, whose id comes after the dot. */
export interface CachedOfRecord {
  /** The org's id of a record that was sent as a new one. */
  "SentRecord.": string;
  /** What was sent of a record since the org had it last; after its id comes the time of the change. */
  "SentValues.": string;
  /** The org's version about which the technician was asked. */
  "AskedAbout.": string;
  /** What the technician has typed into a record that the office has deleted. He hasn't read that yet. */
  "LostEdit.": string;
}

export async function readCached(key: keyof Cached): Promise<string | undefined> {
  const [row] = await execQuery<{ Value: string }>({ query: selectFrom<string>("ClientCache", { Key: key }) });
  return row?.Value;
}

/** Those of all records. */
export function readCachedOfRecords(key: keyof CachedOfRecord): Outcome<{ Key: string; Value: string }[]> {
  return execQuery({ query: `SELECT Key, Value FROM ClientCache WHERE Key LIKE '${key}%'` });
}

/** The statement that keeps a value, in place of the one before. */
export function caching(key: keyof Cached | `${keyof CachedOfRecord}${string}`, value: string): Sql {
  return `INSERT OR REPLACE INTO ClientCache (\`Key\`, \`Value\`) VALUES (${sqlLiteral([key, value])})`;
}
