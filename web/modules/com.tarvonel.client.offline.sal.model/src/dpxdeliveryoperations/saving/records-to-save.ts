import { packageField, packageName, setPackageField } from "#lib/utils";
import type { DeletedLine, DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { TransactionRecord } from "../../impl/page-data.ts";
import { getUserInfo } from "../../utils/colleagues.ts";
import { type RecordData, storedPart } from "../../utils/data/writing/column-values.ts";
import type { DeleteRequest } from "../../utils/data/writing/delete-record.ts";
import { newIdFor } from "../../utils/data/writing/local-ids.ts";
import { isAsRead, type WriteRequest } from "../../utils/data/writing/write-record.ts";
import { type ObjectDescribe, shareDescribe } from "../../utils/meta-data/describes.ts";
import { getIdForTable, getTableForId } from "../../utils/meta-data/object-maps.ts";
import { knownRow } from "../../utils/records/row-as-read.ts";
import { isLocalId } from "../../utils/sync-data/change.ts";
import { completeTimes, withWorkedOutEnd } from "../page-data/event-times.ts";
import type { LayoutField, PageLayoutDocument } from "../page-layout.ts";

declare module "#lib/utils" {
  interface PackageFields {
    /** The technician who has the appointment. */
    Technician__c: string;
  }
}

/** The describes of a page's objects, by name. */
export type Describes = ReadonlyMap<string, Readonly<ObjectDescribe>>;

/** The records of a page that need to be written. */
export interface RecordsToSave {
  describes: Describes;
  header: WriteRequest;
  /** New and changed lines. */
  lines: PageLine[];
  removed: RemovedLine[];
  /** Changes to lines that the office has hidden since the page was opened. They can't be stored any more. */
  hidden: Pick<PageLine | RemovedLine, "request" | "place">[];
}

export interface PageLine {
  request: WriteRequest;
  /** As the page holds it. */
  record: TransactionRecord;
  /** Where the technician finds it, such as "Parts 2". */
  place: string;
}

export interface RemovedLine {
  entry: DeletedLine;
  request: DeleteRequest;
  place: string;
}

/** The lines of one layout id. */
interface Section {
  title: string;
  objectName: string;
  /** The field that points to the header. */
  parentColumn: string;
  /** The fields that the section shows of each line. */
  fields: LayoutField[];
  lines: TransactionRecord[];
  removed: DeletedLine[];
}

/**
 * Finds the records of a page that need to be written. Fails if the configuration or the describe of one of its objects
 * is missing, since nothing can be written then. Goes by the page's own layout, since a new configuration may have
 * arrived while the page was open.
 */
export async function recordsOf(data: DPXDeliveryData, layout: PageLayoutDocument): Promise<RecordsToSave> {
  const record = data.getRawValues();
  const type = record.attributes?.type ?? "";
  const all = sectionsOf(data, layout);
  const sections = all.filter(({ objectName }) => getIdForTable(objectName));
  const describes = await describeAll([type, ...sections.map(({ objectName }) => objectName)]);
  const header = { data: headerValues(record, type, layout), type };
  const removedFrom = ({ removed, title }: Section): RemovedLine[] =>
    removed.map((entry) => ({ entry, request: { Id: entry.id, parentId: record.Id, seen: entry.seen }, place: title }));
  const removed = sections.flatMap(removedFrom);
  const removedIds = removed.map(({ entry }) => entry.id);
  return {
    describes,
    header,
    lines: sections
      .flatMap((section) => linesOf(section, header.data, describes))
      .filter(({ request }) => !removedIds.includes(request.data.Id!)), // a line may be in two sections
    removed,
    hidden: all
      .filter((section) => !sections.includes(section))
      .flatMap((section) => [
        ...changedBlindly(section, formulaFields(layout)),
        ...removedFrom(section).filter(({ entry }) => !isLocalId(entry.id)),
      ]),
  };
}

/** Finds the changed lines of an object whose describe is gone. Without it, only the texts of the values can be compared. */
function changedBlindly({ lines, objectName: type, title }: Section, computed: readonly unknown[]): PageLine[] {
  return lines.flatMap((record, index) => {
    const known = knownRow(record as RecordData);
    const isChanged = (name: string) =>
      !computed.includes(name) && String(storedPart(record[name]) ?? "") !== String(known![name] ?? "");
    if (known && !Object.keys(known).some(isChanged)) return [];
    return { request: { data: { ...record }, type }, record, place: `${title} ${index + 1}` };
  });
}

/** The fields that formulas fill. Changes in them aren't the technician's. */
function formulaFields({ page }: PageLayoutDocument): unknown[] {
  return (page.businessRules ?? [])
    .flatMap(({ ruleInfo }) => ruleInfo.bizRuleDetails)
    .map((detail) => packageField(detail, "Formula__c") && packageField(detail, "Field_Name__c"));
}

function sectionsOf(data: DPXDeliveryData, layout: PageLayoutDocument): Section[] {
  const { page, response } = layout;
  return Object.entries(data.getRawValues().details ?? {}).flatMap(([alias, { lines }]) => {
    const removed = data.getDeletedRecords().filter((entry) => entry.alias === alias);
    if (lines.length + removed.length === 0) return [];
    const parentColumn = response.stringMap.find(({ key }) => key === alias)?.value;
    if (!parentColumn) throw new Error(`The process has no lines ${alias}`);
    const section = page.details.find(({ dtlLayoutId }) => dtlLayoutId === alias);
    const shownObject = packageField(section?.DetailLayout, "Object_Name__c");
    const objectName = lines[0]?.attributes?.type || shownObject || getTableForId(removed[0]?.id) || "";
    return {
      title: packageField(section?.DetailLayout, "Name__c") || objectName,
      objectName,
      parentColumn,
      fields: fieldsOfLines(alias, layout),
      lines,
      removed,
    };
  });
}

async function describeAll(objectNames: string[]): Promise<Describes> {
  const describe = async (objectName: string) => {
    try {
      return [objectName, await shareDescribe(objectName)] as const;
    } catch (reason) {
      const message = `Describe Object Failed for SaveTargetRecord while requesting ${objectName}`;
      throw new Error(reason ? `${message}; ${reason}` : message);
    }
  };
  return new Map(await Promise.all([...new Set(objectNames)].map(describe)));
}

function headerValues(record: TransactionRecord, type: string, layout: PageLayoutDocument): RecordData {
  const fields = fieldsOfHeader(layout);
  const values = completeTimes(valuesOf(record, type), type, (field) => isOpen(field, fields));
  // a page may let the technician plan for a colleague
  const isChosen = packageField(values, "Technician__c") && isOpen(packageName("Technician__c"), fields);
  if (!isChosen) setTechnician(values, type);
  return values;
}

/** Assigns a service event to the technician. Without one, the event would disappear from the device with the next sync. */
function setTechnician(values: RecordData, type: string): void {
  const { UserTechId } = getUserInfo();
  if (type === packageName("KLOR_Event__c") && UserTechId) setPackageField(values, "Technician__c", UserTechId);
}

/** Returns the header and its lines as rules should check them before a save. */
export function recordToCheck(data: DPXDeliveryData, layout: PageLayoutDocument): TransactionRecord {
  const completed = (record: TransactionRecord, fields: readonly LayoutField[]) =>
    withWorkedOutEnd(record, record.attributes?.type ?? "", (field) => isOpen(field, fields));
  const { details, ...header } = data.getRawValues();
  const sections = Object.entries(details ?? {}).map(([alias, section]) => {
    const fields = fieldsOfLines(alias, layout);
    return [alias, { ...section, lines: section.lines.map((line) => completed(line, fields)) }];
  });
  return { ...completed(header, fieldsOfHeader(layout)), details: Object.fromEntries(sections) };
}

function fieldsOfLines(alias: string, { page }: PageLayoutDocument): LayoutField[] {
  return page.details.find(({ dtlLayoutId }) => dtlLayoutId === alias)?.fields ?? [];
}

function fieldsOfHeader({ page }: PageLayoutDocument): LayoutField[] {
  return (page.header?.sections ?? []).flatMap((section) => section.fields);
}

/** Whether the technician can change a field on the page. */
function isOpen(name: string, fields: readonly LayoutField[]): boolean {
  return fields.some(({ fieldDetail: field }) => {
    return packageField(field, "Field_API_Name__c") === name && !packageField(field, "Readonly__c");
  });
}

function linesOf(
  { title, objectName: type, parentColumn, fields, lines }: Section,
  header: RecordData,
  describes: Describes,
): PageLine[] {
  const parentId = header.Id;
  const currency = storedPart(header["CurrencyIsoCode"]);
  return lines.flatMap((record, index) => {
    // the org would give a new line the technician's currency, though its price is in the header's currency
    if (currency && !storedPart(record["CurrencyIsoCode"])) record["CurrencyIsoCode"] = currency;
    if (isAsRead(record, describes.get(type)!)) return [];
    // the technician may have moved the line to another record
    const values = { ...valuesOf(record, type), [parentColumn]: storedPart(record[parentColumn]) || parentId };
    const data = completeTimes(values, type, (field) => isOpen(field, fields));
    return { request: { data, type, parentId }, record, place: `${title} ${index + 1}` };
  });
}

/**
 * Returns a copy of the record for the save to work on, while the page keeps its own. The page's record gets a new id
 * at once, since the page may save again before this save has ended. Both share `attributes`, which hold what the next
 * save needs to know about this one.
 */
function valuesOf(record: TransactionRecord, type: string): RecordData {
  record.Id ||= newIdFor(type);
  record.attributes ??= { type };
  return { ...record };
}
