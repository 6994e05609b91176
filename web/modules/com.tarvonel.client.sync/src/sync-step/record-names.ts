/**
 * Downloaded records contain the names of the records that they refer to. Screens show these names even if the device lacks
 * the record.
 */
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { SQLSchema } from "../sqlschema.ts";
import type { SyncRecord } from "./described-records.ts";
import { runSql } from "./device-requests.ts";
import type { SyncStep } from "./sync-step.ts";
import { copyOf, hasCopy } from "./tables.ts";

/** Names are written when there are this many, so that a large download doesn't send a statement for each. */
const ENOUGH = 1000;

declare module "../api.ts" {
  interface RunState {
    /** Names that aren't written yet, by the ids of their records. */
    RECORD_NAME_VALUES?: Record<string, { Id: string; Name: string }>;
    RECORD_NAME_COUNTER?: number;
  }
}

export function noteRecordNames(step: SyncStep, records?: SyncRecord[]): void {
  const names = step.__shared("RECORD_NAME_VALUES", {});
  let count = step._getState("RECORD_NAME_COUNTER") ?? 0;
  for (const { Id, Name } of (records ?? []).flatMap(referencesOf)) {
    if (Object.hasOwn(names, Id)) continue;
    names[Id] = { Id, Name };
    count++;
  }
  step._setState("RECORD_NAME_COUNTER", count);
  if (count >= ENOUGH) step.__guard(() => writeRecordNames(step));
}

/** Writes the names that have gathered. If the run fills a copy of the table, they go there. */
export async function writeRecordNames(step: SyncStep): Promise<void> {
  const names = Object.values(step._getState("RECORD_NAME_VALUES") ?? {});
  if (names.length === 0) return;
  step._setState("RECORD_NAME_VALUES", {});
  step._setState("RECORD_NAME_COUNTER", 0);
  const table = hasCopy(step, "SFRecordName") ? copyOf("SFRecordName") : "SFRecordName";
  const inserts = batchesOf(names).map((batch) => {
    step.__onInfo(`(SQL) Insert ${batch.length} record${batch.length === 1 ? "" : "s"} into ${table}`);
    return SQLSchema.getInsertReplaceQuery("SFRecordName", batch, true, table);
  });
  await runSql(step, inserts);
}

/** The name is in the last member of a reference. What this is called depends on the object. */
function referencesOf(record: SyncRecord): { Id: string; Name: string }[] {
  const references: { Id: string; Name: string }[] = [];
  for (const field in record) {
    const value = record[field];
    if (typeof value !== "object" || !value) continue; // nearly all fields
    const { Id, attributes, ...others } = value as { Id?: string; attributes?: unknown };
    const Name = Object.values(others).at(-1);
    if (Id && typeof Name === "string" && Name) references.push({ Id, Name });
  }
  return references;
}
