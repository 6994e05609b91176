import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import "#modules/com.tarvonel.client.dpxconsole/src/impl/namespace";
import type { SyncEvent } from "../syncevent.ts";
import { deleteBesidesKept, KEPT_IDS } from "./kept-ids.ts";
import { IS_LOCAL, PENDING_IDS } from "./pending-work.ts";

/** What the device needs whatever its age, and what goes together with the record that it belongs to. */
const EXCLUDED = ["Attachment", "Document", "Pricebook2", "RecordType", "User", "Task"];
const EXCLUDED_OF_PACKAGE = [
  "Code_Snippet_Manifest",
  "Code_Snippet",
  "Tarvonel_Config_Data",
  "Tarvonel_Processes",
  "Service_Pricebook",
  "Service_Pricebook_Entry",
  "Doc_Template",
  "User_GPS_Log",
  "Checklist",
  "SM_Product_Attributes",
  "SM_Attributes_Template",
  "SM_IB_Attributes_History",
  "SM_IB_Attributes_Template_Instance",
];

/** Deletes records that have not changed for so many days, that the server no longer lists, and that nobody is working on. */
export async function purgeOldRecords(step: SyncEvent, days: number): Promise<void> {
  const excluded = [...EXCLUDED, ...EXCLUDED_OF_PACKAGE.map(KLOR.getCustomObjectName)];
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  const pending = `${PENDING_IDS}${answeredHere(step)}`;
  const tables = await step._initSQLServiceRequest<{ object_name: string }>({
    query: `SELECT object_name FROM SFObjectDescribe WHERE object_name NOT IN (${sqlLiteral(excluded)})
      AND object_name IN (SELECT name FROM sqlite_master WHERE type = 'table')
      ORDER BY object_name = ${sqlLiteral(lines)}`,
  });
  for (const { object_name } of tables) {
    // an order that stays would look as if nothing had been done on it
    const isStray =
      object_name === lines ? `AND ifnull(${sqlName(orders)}, '') NOT IN (SELECT Id FROM ${sqlName(orders)})` : "";
    await deleteBesidesKept(step, object_name, [
      `DELETE FROM ${sqlName(object_name)} WHERE ${isOlderThan(days, "LastModifiedDate")} AND NOT ${IS_LOCAL} ${isStray}
        AND Id NOT IN (${KEPT_IDS}) AND Id NOT IN (SELECT Id FROM ClientSyncConflict) AND Id NOT IN (${pending})`,
      `DELETE FROM InstallBaseLock WHERE Object_Name = ${sqlLiteral(object_name)} AND NOT ${IS_LOCAL}
        AND Id NOT IN (${KEPT_IDS})`,
    ]);
  }
}

/** Records for which a checklist is being answered: it can be reached only through them. */
function answeredHere(step: SyncEvent): string {
  const checklists = KLOR.getCustomObjectName("Checklist");
  if (!step._isTableInDatabase(checklists)) return "";
  const recordId = sqlName(KLOR.getCustomObjectName("What_Id"));
  return ` UNION SELECT ${recordId} FROM ${sqlName(checklists)} WHERE ${recordId} <> '' AND Id IN (${PENDING_IDS})`;
}

/** Stored times are GMT. What has no readable time is not old. */
export function isOlderThan(days: number, column: string): string {
  return `datetime(${sqlName(column)}) < datetime('now', '-${days} days')`;
}
