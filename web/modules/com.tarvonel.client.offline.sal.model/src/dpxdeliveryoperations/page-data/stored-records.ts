/** Pages that show or edit an existing record. */
import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import { getUserInfo } from "../../utils/colleagues.ts";
import { executeObjectMapping } from "../../utils/data/mapping/object-mapping.ts";
import { getRecord } from "../../utils/data/reading/read-record.ts";
import { storedPart } from "../../utils/data/writing/column-values.ts";
import type { OfflineRecord } from "../../utils/records/record.ts";
import { showWholeDays } from "./event-times.ts";
import { sortingOf, sortLines } from "./line-order.ts";
import { LineReader } from "./line-reader.ts";
import { type PageRecords, type PageRequest, sectionsOf } from "./page-records.ts";

export async function showRecord(request: PageRequest): Promise<PageRecords> {
  const { recordId = "", targetId = recordId, lookupDisplayFieldMap, editedLines } = request.question;
  const reader = new LineReader(targetId);
  const [header, ...sections] = await Promise.all([
    readHeader(request, targetId),
    ...sectionsOf(request).map(async (component) => {
      const { layout_id, expression_id: expressionId } = component;
      const displayFields = lookupDisplayFieldMap?.details?.[layout_id];
      const wanted = { sorting: sortingOf(component), expressionId, displayFields, edited: editedLines?.[layout_id] };
      return { component, lines: await reader.read(component, wanted) };
    }),
  ]);
  for (const { component, lines } of sections) {
    sortLines(lines, sortingOf(component));
    for (const line of lines) showWholeDays(line, component.target_object_name);
  }
  return { header, sections };
}

/** The process may fill in fields of the record each time it is opened. */
export async function editRecord(request: PageRequest): Promise<PageRecords> {
  const records = await showRecord(request);
  if (!request.question.refreshData) await completeHeader(request, records.header);
  return records;
}

export async function readHeader({ question }: PageRequest, recordId: string): Promise<OfflineRecord> {
  const lookupDisplayFieldMap = question.lookupDisplayFieldMap?.head;
  try {
    const record = await getRecord({ Id: recordId, convertPicklists: true, lookupDisplayFieldMap });
    setMissingOwner(record);
    showWholeDays(record, record.getTableName()!);
    return record;
  } catch (reason) {
    // if a read finds no row, it fails with the empty list instead of a reason
    throw Array.isArray(reason) ? new Error("This record is not on the device") : reason;
  }
}

/** Fills a record with fixed values, and then copies some of its own fields to others. */
export async function completeHeader({ process }: PageRequest, header: OfflineRecord): Promise<void> {
  await executeObjectMapping({
    targetData: { sobjectinfo: header },
    sourceData: header,
    valueMappingId: process.value_mapping_id,
    objectMappingId: process.object_mapping_id,
  });
}

/** Makes the technician the owner of a record without one. Adds their name too, which the device may not have stored. */
export function setMissingOwner(record: OfflineRecord): void {
  if (!record.getFieldDef("OwnerId")) return;
  const { UserId: key = "", UserName: value = "" } = getUserInfo();
  const owner = storedPart(record["OwnerId"]);
  const isNamed = unwrap(record["OwnerId"]) !== owner;
  if (!owner || (owner === key && !isNamed)) {
    record["OwnerId"] = { fieldvalue: { key, value }, fieldapiname: "OwnerId" };
  }
}
