import { sqlLiteral } from "#lib/utils/sql-literal";
import { MODIFIED_ONLINE } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-log";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { CLOSED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";

/** The org's word for a record that was changed there since the last sync. */
export const CHANGED_SINCE = "LMD conflict";

/**
 * Writes down what the org has against a record, in place of what it had before. Where others have changed it meanwhile, the technician
 * decides; any other change is tried again. What he has decided while this sync was asking the org still counts.
 */
export function refusal(Id: string, ObjectName: string, reason: string): string {
  const [Type, Message] = reason === CHANGED_SINCE ? ["conflict", MODIFIED_ONLINE] : ["error", reason];
  const row = { Id, ObjectName, Type, Message, CreatedDate: new Date().toISOString() };
  const Action = Type === "conflict" || isLocalId(Id) ? "" : "CLIENT_OVERRIDE";
  const told = `instr(Message, ${sqlLiteral(CLOSED)})`;
  return `${insertInto<string>("ClientSyncConflict", { ...row, Action })} ON CONFLICT (Id) DO UPDATE
    SET (Type, CreatedDate) = (excluded.Type, excluded.CreatedDate),
      Message = excluded.Message || iif(${told}, '; ' || substr(Message, ${told}), ''),
      Action = iif(Action IN ('CLIENT_DELETE', 'SERVER_OVERRIDE'), Action, excluded.Action)`;
}

/** Where the technician has something to decide about the record anyway, he reads both. */
export function noticeOfLoss(Id: string, ObjectName: string, Message: string): string {
  const row = { Id, ObjectName, Type: "error", Message, CreatedDate: new Date().toISOString(), Action: "" };
  return `${insertInto<string>("ClientSyncConflict", row)} ON CONFLICT (Id) DO UPDATE
    SET Message = Message || '; ' || excluded.Message,
      Action = iif(Action IN ('CLIENT_DELETE', 'SERVER_OVERRIDE'), Action, '')`;
}
