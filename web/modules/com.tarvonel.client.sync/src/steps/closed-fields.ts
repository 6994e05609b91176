import { sqlLiteral } from "#lib/utils/sql-literal";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { readComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import type { SyncEvent } from "../syncevent.ts";
import { translate } from "../syncutils/translate.ts";

const CLOSED = "The office no longer takes what you have typed in these fields:";

/**
 * The office may make a field read-only, or hide it, while an edit of it waits for upload. That goes up without the field:
 * the technician shall read before what gets lost. Where they have to decide about a record anyway, they are not asked again.
 */
export async function tellOfClosedFields(step: SyncEvent, before: ObjectDescribe, now: ObjectDescribe): Promise<void> {
  const open = new Set(now.fields.filter(({ updateable }) => updateable).map(({ name }) => name));
  const closed = before.fields.filter(({ name, updateable }) => updateable && !open.has(name));
  if (closed.length === 0) return;
  const labels = new Map(closed.map(({ name, label }) => [name, label]));
  const waiting = ["ClientSyncLog", "ClientSuccSyncLog"].map(
    (log) => `SELECT log.Id, edit.key AS field, edit.value FROM ${log} AS log, json_each(nullif(new_values, '')) AS edit
      WHERE operation = 'update' AND substr(log.Id, 1, 3) COLLATE BINARY = ${sqlLiteral(String(before["keyPrefix"]))}
      AND edit.key IN (${sqlLiteral([...labels.keys()])}) AND log.Id NOT IN (SELECT Id FROM ClientSyncConflict)`,
  );
  const edits = await step._initSQLServiceRequest<{ Id: string; field: string; value: unknown }>({
    query: waiting.join(" UNION ALL "),
  });
  const computed = edits.length > 0 ? await readComputedFields() : [];
  const typed = edits.filter(({ Id, field }) => !computed.some((own) => own.recordId === Id && field in own.values));
  for (const Id of new Set(typed.map((edit) => edit.Id))) {
    const values = typed
      .filter((edit) => edit.Id === Id)
      .map(({ field, value }) => `${labels.get(field)} "${value ?? ""}"`);
    const error_message = `${translate("TODO", CLOSED)} ${values.join(", ")}`;
    await step._insertUpdateSyncConflict({ Id, operation: "update", error_type: "error", error_message });
  }
}
