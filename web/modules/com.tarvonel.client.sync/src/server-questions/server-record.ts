/**
 * Fetches a record that the device doesn't keep: asks the server, reads its answer, and stores the record with all that comes
 * with it.
 */
import { KLOR } from "#lib/utils";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { ServerReply, ServerRequestBody, ValueMapEntry } from "../api.ts";
import { SQLSchema, toStoredTime } from "../sqlschema.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";
import { runSql } from "../sync-step/device-requests.ts";
import { withoutOwnCopies } from "../sync-step/own-copies.ts";
import { noteRecordNames, writeRecordNames } from "../sync-step/record-names.ts";
import { storeUnderEdits } from "../sync-step/record-writes.ts";
import { findConflicts } from "../sync-step/server-changes.ts";
import type { SyncStep } from "../sync-step.ts";

/** Records of one object. */
export interface RecordGroup {
  name: string;
  records: SyncRecord[];
}

export interface ServerRecord {
  parent?: RecordGroup;
  /** Its lines, by their object. */
  lines: RecordGroup[];
  /** The records from which a work order's prices are worked out. */
  prices: RecordGroup[];
}

/** Builds the request for a record. A work order comes with its lines. */
export function questionFor(recordId: string, objectName: string): ServerRequestBody {
  const id = { key: "Id", value: recordId };
  const valueMap: ValueMapEntry[] = [{ key: "Object_Name", value: objectName, valueMap: [id] }];
  if (objectName === KLOR.getCustomObjectName("Service_Order")) {
    const reference = { key: "Parent_Reference_Field", value: objectName };
    const value = KLOR.getCustomObjectName("Service_Order_Line");
    valueMap.push({ key: "Object_Name", value, valueMap: [id, reference] });
  }
  return { eventType: "GET_DATA", eventName: "DATA_ON_DEMAND", valueMap };
}

export function readServerRecord(reply: ServerReply | null): ServerRecord {
  const found: ServerRecord = { lines: [], prices: [] };
  for (const { value: name, valueMap } of reply?.valueMap ?? []) {
    const items = valueMap ?? [];
    const group = (key: string): RecordGroup | undefined => {
      const records = items.filter((entry) => entry.key === key).flatMap(({ value }) => recordIn(value));
      return records.length > 0 ? { name: String(name), records } : undefined;
    };
    found.parent ??= group("Parent_Record");
    const child = group("Child_Record");
    if (child && hasPlace(child.name)) found.lines.push(child);
    const prices = items.filter(({ key }) => key === "PRICING_DATA").flatMap((entry) => entry.valueMap ?? []);
    for (const { key = "", valueMap: listed } of prices) {
      const records = (listed ?? []).flatMap(({ value }) => recordIn(value));
      if (records.length > 0 && hasPlace(key)) found.prices.push({ name: key, records });
    }
  }
  return found;
}

/** Whether the device has a table for the object. The server also sends records that the office hides from technicians. */
function hasPlace(objectName: string): boolean {
  return MetaData.isTableInDatabase(objectName);
}

/**
 * Stores the records without touching the technician's unsent edits, together with the names that they mention, and notes that
 * they were fetched on demand. Their owner comes last: if the power or a write fails, it is missing, which is better than an
 * owner without its lines.
 */
export async function storeServerRecord(step: SyncStep, { parent, lines, prices }: ServerRecord): Promise<void> {
  for (const group of [parent, ...lines]) if (group) noteRecordNames(step, group.records);
  for (const { name, records: sent } of [...lines, ...prices, parent].flatMap((group) => group ?? [])) {
    const records = await withoutOwnCopies(step, name, sent);
    if (records.length === 0) continue;
    const index = records.map(({ Id, LastModifiedDate }) => ({
      Id,
      last_modified_date: toStoredTime(LastModifiedDate),
    }));
    await storeUnderEdits(step, name, records);
    if (step._getState("FAILED")) return;
    await findConflicts(step, records);
    await runSql(step, SQLSchema.getInsertReplaceQuery("ClientDataOnDemand", index, true));
  }
  await writeRecordNames(step);
}

function recordIn(text: unknown): SyncRecord[] {
  const record = KLOR.toObject<SyncRecord | undefined>(text);
  return record && typeof record === "object" && record["Id"] ? [record] : [];
}
