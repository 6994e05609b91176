import { sqlLiteral } from "#lib/utils/sql-literal";
import { MODIFIED_ONLINE } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-log";
import { insertIfNotUpdated } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";

/** The org's word for a record that was changed there since the last sync. */
export const CHANGED_SINCE = "LMD conflict";

/** Writes down what the org has against a record, in place of what it had before. */
export function refusal(recordId: string, objectName: string, message: string): string {
  return conflict({ Id: recordId, ObjectName: objectName, Type: "error", Message: message, Action: "" });
}

/** Where the technician has something to decide about the record anyway, he reads both. */
export function noticeOfLoss(Id: string, ObjectName: string, loss: string): string[] {
  const row = { Id, ObjectName, Type: "error", Message: loss, CreatedDate: new Date().toISOString(), Action: "" };
  return [
    `UPDATE ClientSyncConflict SET Message = Message || ${sqlLiteral(`; ${loss}`)}, Action = '' WHERE Id = ${sqlLiteral(Id)}`,
    insertIfNotUpdated<string>("ClientSyncConflict", row),
  ];
}

/** The same for a change of a known record. Where others have changed it meanwhile, the technician decides; else it is tried again. */
export function refusedChange(recordId: string, objectName: string, message: string): string {
  const common = { Id: recordId, ObjectName: objectName };
  return message === CHANGED_SINCE
    ? conflict({ ...common, Type: "conflict", Message: MODIFIED_ONLINE, Action: "" })
    : conflict({ ...common, Type: "error", Message: message, Action: "CLIENT_OVERRIDE" });
}

/** What the technician has decided while this sync was asking the org still counts. */
function conflict({ Action, ...values }: Record<string, string>): string {
  const { Id } = values;
  const row = { ...values, CreatedDate: new Date().toISOString() };
  const decided = `SELECT Action FROM ClientSyncConflict WHERE Id = ${sqlLiteral(Id!)}
    AND Action IN ('CLIENT_DELETE', 'SERVER_OVERRIDE')`;
  return `INSERT OR REPLACE INTO ClientSyncConflict (${Object.keys(row)}, Action)
    VALUES (${sqlLiteral(Object.values(row))}, COALESCE((${decided}), ${sqlLiteral(Action!)}))`;
}
