/**
 * What an explorer with its own database remembers besides records and their changes, in the table `ClientCache`. Drafts and
 * moved or sold machines are kept there, too: see `draft.ts`, `moved-machines.ts` and `sold-parts.ts` of the database layer.
 */

import type { Outcome } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";

/** Keys with one value. */
export interface Cached {
  /** When the last data sync began, by the org's clock. The next one asks for what has changed since. */
  LastDataSyncTime: string;
  /** When the last configuration sync began. Missing if the device was never filled. */
  LastConfigSyncTime: string;
  /** Whose data the device has. */
  UserInfo: string;
  /** Present while the next data sync has to fetch everything, not only what has changed. */
  IsAllDue: string;
  /** New records that were sent to the org, which hasn't answered yet. */
  UnansweredInserts: string;
}

/** Keys with a value for each record, whose id comes after the dot. */
export interface CachedOfRecord {
  /** The org's id for a record that was sent as a new one. */
  "SentRecord.": string;
  /**
   * The values that were sent since the org's version of the record was last downloaded. The time of the change follows the
   * record's id.
   */
  "SentValues.": string;
  /** The org's version that the technician was asked about. */
  "AskedAbout.": string;
  /** The fields that the question is about, with the org's values. None if it is about the whole record. */
  "Disputed.": string;
  /** What the technician typed into a record that the office has deleted, until they have been told. */
  "LostEdit.": string;
}

export async function readCached(key: keyof Cached): Promise<string | undefined> {
  const [row] = await execQuery<{ Value: string }>({ query: selectFrom<string>("ClientCache", { Key: key }) });
  return row?.Value;
}

/** The values of all records for one key. */
export function readCachedOfRecords(key: keyof CachedOfRecord): Outcome<{ Key: string; Value: string }[]> {
  return execQuery({ query: sql`SELECT Key, Value FROM ClientCache WHERE Key LIKE ${`${key}%`}` });
}

type Key = keyof Cached | `${keyof CachedOfRecord}${string}`;

/** The statement that stores a value, and replaces an earlier one. */
export function caching(key: Key, value: string): Sql {
  return sql`INSERT OR REPLACE INTO ClientCache (Key, Value) VALUES (${[key, value]})`;
}

/** The condition that exactly this value is stored. */
export function isCached(key: Key, value: string): Sql {
  return sql`EXISTS (SELECT 1 FROM ClientCache WHERE Key = ${key} AND Value = ${value})`;
}
