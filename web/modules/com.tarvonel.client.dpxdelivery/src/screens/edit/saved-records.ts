/** What a save reports to other open pages that show the same records, and to the list of recent records. */
import { DatetimeUtil } from "#lib/datetimeutils";
import type { SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { DPXPageMetaModel } from "../../engine.ts";

interface ChangedRecord {
  Id?: string;
}

/** The records of a page that was saved, the others that its process has changed, and the record it was created from. */
export function changedRecordsOf(page: DPXPageMetaModel, changedBesides: ChangedRecord[] = []): ChangedRecord[] {
  const { details = {}, ...header } = page.getDataModel().getData()!.getRawValues();
  const lines = Object.values(details).flatMap((section) => section.lines);
  const isMade = page.getProcessType() === "SOURCE TO TARGET ALL";
  const source = isMade ? [{ Id: page.getDeliveryEngine().getSourceRecordId() }] : [];
  return [header, ...lines, ...changedBesides, ...source];
}

/** The entry of a saved record in the list of recent records. Returns nothing if nothing was saved. */
export function recentRecordOf({ data, processType }: SaveState, isNew: boolean): object | undefined {
  const recordId = data?.Id;
  if (!recordId) return undefined;
  const objectName = MetaData.getTableForId(recordId) ?? "";
  return {
    recordId,
    objectName,
    lastAccessed: DatetimeUtil.getCurrentDatetimeGMT(),
    nameField: MetaData.getNameField(objectName),
    type: isNew || processType === "SOURCE TO TARGET ALL" ? "CREATE" : "EDIT",
  };
}
