/**
 * New records that were sent, and the answer got lost: the org may have taken them all the same. An org that remembers
 * the devices' ids gets them once more as they were, and says which it has. At any other, they have to be looked for
 * before they are sent again. All this is written down before anything is sent, since the device may lose its power, too.
 */

import type { Sql } from "#lib/utils/sql-literal";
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
  /** Whether the org knows a record again that it gets twice. */
  canBeRepeated?: boolean;
  /** The org had no record of the attempt before this time. Missing if it had never got such a record from the technician. */
  since?: string;
  /** Records that the org has got since then, but before the attempt. The device need not have them any more. */
  earlier?: string[];
  records: readonly SentRecord[];
}

export const forgettingAttempt = deleteFrom<string>("ClientCache", { Key: "UnansweredInserts" });

/** Asks the org, before an attempt, what will tell its records from earlier ones. */
export async function readBeginning(sync: SyncRun, objectName: string): Promise<Omit<Attempt, "records">> {
  const { UserId: userId = "", RemembersLocalIds: canBeRepeated = false } = await sync.getServerUser();
  if (canBeRepeated) return { objectName, userId, canBeRepeated, since: sync.http.firstSentAt };
  const own = `FROM ${objectName} WHERE CreatedById = ${queryLiteral(userId)}`;
  const lastOne = `SELECT CreatedDate ${own} ORDER BY CreatedDate DESC LIMIT 1`;
  const [last] = (await sync.http.query<{ CreatedDate: string }>(lastOne)).records;
  if (!last) return { objectName, userId };
  const since = new Date(last.CreatedDate).toISOString(); // no query takes a moment as answers write it
  const earlier: string[] = [];
  for await (const page of sync.http.pagesOf<{ Id: string }>(`SELECT Id ${own} AND CreatedDate >= ${since}`)) {
    earlier.push(...page.map(({ Id }) => Id));
  }
  return { objectName, userId, since, earlier };
}

/** Writes down what may be on its way from now on. */
export function notingAttempt(attempt: Attempt): Sql {
  return attempt.records.length > 0 ? caching("UnansweredInserts", JSON.stringify(attempt)) : forgettingAttempt;
}

export async function readAttempt(): Promise<Attempt | undefined> {
  const attempt = await readCached("UnansweredInserts");
  return attempt === undefined ? undefined : JSON.parse(attempt);
}

/** Those of the attempt's records that the org has. */
export async function findTaken(
  sync: SyncRun,
  { objectName, userId, canBeRepeated, since, earlier = [], records }: Attempt,
): Promise<TakenRecord[]> {
  const fields = [...new Set(["Id", ...records.flatMap(({ values }) => Object.keys(values))])];
  const sinceThen = since ? `AND CreatedDate >= ${since}` : "";
  const query = `SELECT ${fields} FROM ${objectName} WHERE CreatedById = ${queryLiteral(userId)} ${sinceThen}`;
  // where the org refuses to tell, one that can be repeated goes again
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
    // orgs drop blanks around a text, but "Pump 1.1" isn't "Pump 11"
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
