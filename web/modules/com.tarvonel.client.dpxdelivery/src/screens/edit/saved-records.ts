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
