/** Writes down what a merge has made of the edits that wait for upload. */
import { type SqlValue, sqlLiteral } from "#lib/utils/sql-literal";
import {
  answersField,
  changedAnswers,
  withAnswers,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/answers";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import {
  insertIfNotUpdated,
  sqlName,
  update,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type {
  FieldValues,
  LoggedChange,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { rewriteLogs } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change-log";
import {
  type Counts,
  countFrom,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import type { Edit } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { CHANGED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { SyncRecord } from "./described-records.ts";

type Log = "ClientSyncLog" | "ClientSuccSyncLog";

interface LoggedEdit extends Edit {
  log: Log;
}

/** No save is written down between reading and writing. */
export async function rewriteEdits(
  records: readonly SyncRecord[],
  rewrite: (edits: LoggedEdit[], record: SyncRecord) => string[],
): Promise<void> {
  if (records.length === 0) return;
  const ids = records.map(({ Id }) => String(Id));
  await rewriteLogs(ids, (changes) =>
    records.flatMap((record) => {
      const edits = changes.filter(({ Id, newValues }) => Id === record["Id"] && newValues).map(editIn);
      return edits.length > 0 ? rewrite(edits, record) : [];
    }),
  );
}

function editIn({ oldValues, newValues, isSent, changeType }: LoggedChange): LoggedEdit {
  const log = changeType ? "ClientSuccSyncLog" : "ClientSyncLog";
  return { log, base: oldValues ?? {}, mine: newValues ?? {}, isOnItsWay: isSent };
}

/** They decide about what has arrived: an answer that got lost before counts no more. */
export function asking(Id: string): string[] {
  const conflict = { operation: "update", error_type: "conflict", error_message: CHANGED, override_flag: "" } as const;
  return [
    update("ClientSyncLog", { sent: "" }, { Id }),
    update("ClientSyncConflict", conflict, { Id }),
    insertIfNotUpdated("ClientSyncConflict", { Id, ...conflict }),
  ];
}

/** What was typed while a change was on its way begins at what has arrived. */
export function beginEditAt(log: Log, Id: string, values: FieldValues): string[] {
  return patching(log, "old_values", Id, values);
}

/** Writes down what a merge has changed: in the log, in the record as it stands here, and in what processes have counted. */
export function writing(
  Id: string,
  edits: readonly LoggedEdit[],
  merged: readonly Edit[],
  counts: Counts = {},
): string[] {
  const assignments: Record<string, string> = {};
  const sums: Record<string, number> = {};
  const logged = edits.flatMap(({ log, base, mine }, index) => {
    const values = changedIn(mine, merged[index]!.mine);
    for (const [field, value] of Object.entries(values)) {
      assignments[field] = `${sqlName(field)} = ${valueHere(field, mine[field], value)}`;
      if (field in counts) sums[field] = Number(value);
    }
    const begin = changedIn(base, merged[index]!.base);
    return [...patching(log, "old_values", Id, begin), ...patching(log, "new_values", Id, values)];
  });
  if (Object.keys(assignments).length === 0) return logged;
  return [
    ...logged,
    `UPDATE ${sqlName(getTableForId(Id)!)} SET ${Object.values(assignments)} WHERE Id = ${sqlLiteral(Id)}`,
    ...(Object.keys(sums).length > 0 ? [countFrom(Id, counts, sums)] : []),
  ];
}

/** Who is just saving further answers to a checklist keeps them. */
function valueHere(field: string, before: unknown, value: unknown): string {
  if (field !== answersField()) return sqlLiteral(value as SqlValue);
  return withAnswers(sqlName(field), changedAnswers(before, value));
}

function changedIn(before: FieldValues, after: FieldValues): FieldValues {
  return Object.fromEntries(Object.entries(after).filter(([field, value]) => value !== before[field]));
}

function patching(log: Log, column: "old_values" | "new_values", Id: string, values: FieldValues): string[] {
  if (Object.keys(values).length === 0) return [];
  const patch = sqlLiteral(JSON.stringify(values));
  return [
    `UPDATE ${log} SET ${column} = json_patch(${column}, ${patch}) WHERE Id = ${sqlLiteral(Id)} AND ${column} <> ''`,
  ];
}
