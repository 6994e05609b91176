/**
 * New records that were sent without getting an answer: the org may have accepted them all the same. If the org remembers the
 * devices' ids, the records are sent again unchanged, and it says which of them it has. Otherwise, they have to be searched for
 * in the org before they are sent again. All this is stored before anything is sent, since the device may also lose its power.
 */

import type { Sql } from "#lib/utils/sql";
import { caching, readCached } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { deleteFrom, selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { SyncRun } from "../sync-run.ts";
import type { TakenRecord } from "./new-ids.ts";

export type SentRecord = Omit<TakenRecord, "serverId">;

export interface Attempt {
  objectName: string;
  userId: string;
  /** Whether the org recognises a record that it gets twice. */
  canBeRepeated?: boolean;
  /** The attempt's records can't be older than this. Missing if the org had no such record from the technician before. */
  since?: string;
  /**
   * Records that the org already had before the attempt, although they aren't older than `since`. The device may no longer have
   * them.
   */
  earlier?: string[];
  records: readonly SentRecord[];
}

export const forgettingAttempt = deleteFrom<string>("ClientCache", { Key: "UnansweredInserts" });

/** Asks the org, before an attempt, how to tell the attempt's records from earlier ones. */
export async function readBeginning(sync: SyncRun, objectName: string): Promise<Omit<Attempt, "records">> {
  const { UserId: userId = "", RemembersLocalIds: canBeRepeated = false } = await sync.getServerUser();
  if (canBeRepeated) return { objectName, userId, canBeRepeated, since: sync.http.firstSentAt };
  const own = `FROM ${objectName} WHERE CreatedById = ${queryLiteral(userId)}`;
  const lastOne = `SELECT CreatedDate ${own} ORDER BY CreatedDate DESC LIMIT 1`;
  const [last] = (await sync.http.query<{ CreatedDate: string }>(lastOne)).records;
  if (!last) return { objectName, userId };
  const since = new Date(last.CreatedDate).toISOString(); // queries don't accept the time format of answers
  const earlier: string[] = [];
  for await (const page of sync.http.pagesOf<{ Id: string }>(`SELECT Id ${own} AND CreatedDate >= ${since}`)) {
    earlier.push(...page.map(({ Id }) => Id));
  }
  return { objectName, userId, since, earlier };
}

/** Stores which records may be on their way from now on. */
export function notingAttempt(attempt: Attempt): Sql {
  return attempt.records.length > 0 ? caching("UnansweredInserts", JSON.stringify(attempt)) : forgettingAttempt;
}

export async function readAttempt(): Promise<Attempt | undefined> {
  const attempt = await readCached("UnansweredInserts");
  return attempt === undefined ? undefined : JSON.parse(attempt);
}

/** Finds those of the attempt's records that the org has. */
export async function findTaken(
  sync: SyncRun,
  { objectName, userId, canBeRepeated, since, earlier = [], records }: Attempt,
): Promise<TakenRecord[]> {
  const fields = [...new Set(["Id", ...records.flatMap(({ values }) => Object.keys(values))])];
  const sinceThen = since ? `AND CreatedDate >= ${since}` : "";
  const query = `SELECT ${fields} FROM ${objectName} WHERE CreatedById = ${queryLiteral(userId)} ${sinceThen}`;
  // if the org refuses to tell, an attempt that can be repeated is simply sent again
  const found = await sync.http[canBeRepeated ? "findAllowed" : "findAll"]<StoredRecord>(query);

  const ids = found.map(({ Id }) => Id);
  const here = await execQuery<{ Id: string }>({ query: selectFrom<string>(objectName, { Id: ids }) });
  const known = new Set([...earlier, ...here.map(({ Id }) => Id)]);
  const isReference = new Set(
    sync.describe(objectName).fields.flatMap(({ name, type }) => (type === "reference" ? name : [])),
  );
  const unknown = new Set(found.filter(({ Id }) => !known.has(Id)));
  return records.flatMap((record) => {
    const { values } = record;
    const names = Object.keys(values);
    // the org removes blanks around a text, but "Pump 1.1" isn't "Pump 11"
    const isSame = (other: StoredRecord, name: string) => String(other[name] ?? "").trim() === values[name]!.trim();
    const identity = names.filter((name) => name === "Name" || isReference.has(name));
    const likeness = (other: StoredRecord) => names.filter((name) => isSame(other, name)).length;
    const [best] = [...unknown]
      .filter((other) => identity.every((name) => isSame(other, name)))
      .sort((a, b) => likeness(b) - likeness(a));
    if (!best) return [];
    unknown.delete(best);
    return { ...record, serverId: best.Id };
  });
}
