/** What an explorer with its own database notes about an edit for the next sync. */
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteFrom, insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type FieldValues, isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { isFormOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { objectOf } from "../records.ts";
import { changeLog, withServerId } from "./change-log.ts";
import { addingEntry, baseIn, type LoggedRecord, logged, openingDecision, removingEntries } from "./own-log.ts";
import type { Planned } from "./planned-edit.ts";

/** Replaces the record's entry in the change log. */
export function notingEdit(edit: Planned, waiting: readonly LoggedRecord[]): Sql[] {
  const { objectName, operation, values, fields, isComplete, isStored } = edit;
  const ids = changeLog().allIdsOf(values.Id);
  if (operation === "delete") return [...removingEntries(ids), deleteFrom("ClientSyncConflict", { Id: ids })];
  const table = isComplete ? "ClientSyncLog" : "ClientSyncLogTransient";
  const earlier = waiting.find(({ Id }) => ids.includes(Id));
  if (operation === "update" && fields.length === 0 && !earlier) return [];
  const changed = operation === "insert" ? {} : foundBy(edit);
  const before = earlier ? baseIn(earlier) : {};
  const isWhole = !before || (isStored && operation === "update");
  const base = isWhole ? undefined : { ...changed, ...before };
  return [
    ...removingEntries(ids),
    addingEntry(table, ids[0]!, objectName, logged(base)),
    ...(fields.length > 0 ? [openingDecision(ids)] : []),
  ];
}

/**
 * The values that the technician saw in the changed fields. A sync may have stored others since the page was read. From the
 * values that the technician did see, the next sync can tell that it has to ask.
 */
function foundBy({ fields, difference, before, asRead }: Planned): FieldValues {
  const isPageOld =
    asRead?.["LastModifiedDate"] !== undefined && asRead["LastModifiedDate"] !== before?.["LastModifiedDate"];
  const found = fields.map(({ name }) => {
    const [stored, read] = [difference?.oldValues[name], withServerId(asRead?.[name])];
    return [name, (isPageOld && !isFormOf(read, stored) ? read : stored) ?? ""];
  });
  return Object.fromEntries(found);
}

/** Notes which of Ferrodesk's new records this one refers to. Before a sync, Ferrodesk is asked to send them. */
export function notingReferences({ objectName, values, fields }: Planned): Sql[] {
  const [parent_record_id] = changeLog().allIdsOf(values.Id);
  const references = fields.filter(({ type }) => type === "reference").map(({ name }) => name);
  if (references.length === 0) return [];
  const local = references.filter((name) => isLocalId(String(withServerId(values[name]) ?? "")));
  return [
    deleteFrom("SyncDependentLog", { parent_record_id, parent_field_name: references }),
    ...local.map((parent_field_name) => {
      const local_id = String(values[parent_field_name]);
      return insertInto("SyncDependentLog", {
        local_id,
        parent_object_name: objectName,
        parent_record_id,
        parent_field_name,
      });
    }),
  ];
}

/** The ids of new records that the explorer's records refer to, but that only Ferrodesk has. */
export async function foreignIds(): Promise<string[]> {
  const tables = ["Product2", ...(["ACCOUNT", "LOCATION", "SUBLOCATION", "IB"] as const).map(objectOf)];
  const own = tables.map((table) => sql`SELECT Id FROM ${sqlName(table)}`);
  const isForeign = sql`local_id NOT IN (${joined(own, " UNION ALL ")})`;
  const query = sql`SELECT local_id FROM SyncDependentLog WHERE ${isForeign} ORDER BY rowid`;
  const rows = await execQuery<{ local_id: string }>({ query });
  return rows.map((row) => row.local_id);
}
