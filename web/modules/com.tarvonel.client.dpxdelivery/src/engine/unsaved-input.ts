import { NUMBER_TYPES } from "#lib/utils";
import { type DataRecord, unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import { computedInLines } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-data/computed-in-lines";
import {
  type Origin,
  originsOf,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/saving/origins";
import type {
  DeletedLine,
  DPXDeliveryData,
  TransactionRecord,
} from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { lostTexts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/lost-texts";
import {
  isTooLong,
  type RecordData,
  storedPart,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import type { StoredRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/compare-rows";
import {
  getIdForTable,
  getTableForId,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { knownRow, rememberRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { allIdsOf, currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { ChangedSince } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/page-input";
import type { FieldOwner } from "./fields/field-owner.ts";
import type { DPXPageDetail } from "./lines/page-detail.ts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import { isSameValue } from "./values.ts";

/** What was changed on a page since its last save, in a form that outlives the page. */
export interface UnsavedInput {
  /** The record that the page had made in an earlier save, its lines by section, and what they are made from. */
  savedId?: string;
  savedLines?: Record<string, string[]>;
  origins?: Origin[];
  header: ChangedRecord;
  /** By section. */
  lines: Record<string, ChangedRecord[]>;
  /** By section: the field of its lines that points to the header. */
  parentFields?: Record<string, string>;
  /** The sections that the page had, in their order. */
  sections?: InputSection[];
  deleted: DeletedLine[];
  changedSince?: ChangedSince;
}

export type InputSection = Pick<DPXPageDetail, "layoutId" | "objectName" | "title">;

interface ChangedRecord {
  /** Of a stored record what was changed, of a new one everything. */
  values: TransactionRecord;
  /** What a stored record held in the same fields when it was read. */
  before?: FieldValues;
}

/** `elsewhere` holds what is being typed in a view over the page, by field. */
export function unsavedInputOf(page: DPXPageMetaModel, elsewhere: TransactionRecord = {}): UnsavedInput {
  const data = page.getDataModel().getData()!;
  const { details = {}, __new: _, ...header } = data.getRawValues();
  const { details: bySection, ...computed } = page.rules.computedFields;
  const computedIn = computedInLines(details, bySection);
  const open = sectionsOf(page).find(({ record }) => record.isOpen)?.record;
  const lines = Object.entries(details).map(([alias, section]) => {
    const changed = section.lines.flatMap((line) => {
      const typed = open?.isLine(line, alias) ? { ...open.input, ...elsewhere } : {};
      if (Object.keys(typed).length === 0) {
        const isEmpty = line.__new === true; // a tap adds it again
        return isEmpty ? [] : changesOf(page, line, computedIn.get(line));
      }
      const begun: TransactionRecord = { ...line, ...typed, ...(line.__new && { __new: "begun" }) };
      return changesOf(page, begun, computedIn.get(line));
    });
    return [alias, changed.filter(hasInput)] as const;
  });
  const { savedId, savedLines } = page.getDeliveryEngine().additionalInfo;
  return {
    savedId,
    savedLines,
    origins: originsOf(data),
    header: changesOf(page, open ? header : { ...header, ...elsewhere }, computed),
    lines: Object.fromEntries(lines),
    parentFields: Object.fromEntries(
      page.getRawPageMetaData().response.stringMap.flatMap(({ key, value }) => (key in details ? [[key, value]] : [])),
    ),
    sections: sectionsOf(page).map(({ layoutId, objectName, title }) => ({ layoutId, objectName, title })),
    deleted: data.getDeletedRecords(),
  };
}

function changesOf(page: DPXPageMetaModel, record: TransactionRecord, computed: object = {}): ChangedRecord {
  const known = knownRow(record as RecordData);
  if (!known) return { values: withEmptied(record) };
  const isChanged = (name: string) => String(storedPart(record[name]) ?? "") !== String(known[name] ?? "");
  const isTyped = (name: string) => !(name in computed) || page.rules.isTypedSince(record, name);
  const names = Object.keys(known).filter((name) => name !== "Id" && isChanged(name) && isTyped(name));
  return {
    values: { Id: currentIdOf(record.Id), ...pick(record, names) },
    before: pick(known, ["LastModifiedDate", ...names]),
  };
}

/** Leaves out what the technician has changed elsewhere since. Answers nothing if nothing else is left. */
export function stillNewIn(input: UnsavedInput): UnsavedInput | undefined {
  const { changedSince = {}, deleted } = input;
  const stillNew = ({ values, before }: ChangedRecord): ChangedRecord => {
    if (!before) return { values };
    const { LastModifiedDate, ...typedOver } = before;
    const since: FieldValues = Object.assign({}, ...allIdsOf(values.Id!).map((id) => changedSince[id]));
    // the page's own last save may have been noted late: its values are those that were typed over
    const isOld = (name: string) => name in since && !isSameValue(since[name], typedOver[name]);
    const names = Object.keys(typedOver).filter((name) => !isOld(name));
    return { values: pick(values, ["Id", ...names]), before: { LastModifiedDate, ...pick(before, names) } };
  };
  const header = stillNew(input.header);
  const lines = Object.entries(input.lines).map(
    ([alias, changed]) => [alias, changed.map(stillNew).filter(hasInput)] as const,
  );
  const isAnythingLeft = hasInput(header) || deleted.length > 0 || lines.some(([, changed]) => changed.length > 0);
  return isAnythingLeft ? { ...input, header, lines: Object.fromEntries(lines) } : undefined;
}

/**
 * Moves the input into the page's present sections: with a new layout from the office, they may have other ids than before.
 * Left in the old ones, added lines would be saved without being seen, and the technician would add them again.
 */
export function inSectionsOf(present: readonly InputSection[], input: UnsavedInput): UnsavedInput {
  const { sections = [], lines, parentFields = {}, savedLines, deleted } = input;
  const idsBefore = sections.map(({ layoutId }) => layoutId);
  const idsNow = present.map(({ layoutId }) => layoutId);
  const gone = sections.filter(({ layoutId }) => !idsNow.includes(layoutId));
  const come = present.filter(({ layoutId }) => !idsBefore.includes(layoutId));
  const successors = new Map<string, string>();
  for (const byTitle of [true, false]) {
    for (const { layoutId, objectName, title } of gone) {
      if (successors.has(layoutId)) continue;
      const at = come.findIndex((other) => other.objectName === objectName && (!byTitle || other.title === title));
      if (at >= 0) successors.set(layoutId, come.splice(at, 1)[0]!.layoutId);
    }
  }
  const nowOf = (id: string) => successors.get(id) ?? id;
  const moved = <Value>(bySection: Record<string, Value>) =>
    Object.fromEntries(Object.entries(bySection).map(([id, value]) => [nowOf(id), value]));
  return {
    ...input,
    lines: moved(lines),
    parentFields: moved(parentFields),
    savedLines: savedLines && moved(savedLines),
    deleted: deleted.map((line) => ({ ...line, alias: nowOf(line.alias) })),
  };
}

/** Beside what was changed, `before` always holds the date of the record's last change. */
function hasInput({ before }: ChangedRecord): boolean {
  return !before || Object.keys(before).length > 1;
}

/** JSON leaves out what is undefined, and the page would then fill an emptied field again. */
function withEmptied(record: TransactionRecord): TransactionRecord {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, value ?? null]));
}

/** The ids of the lines in which something was changed, by section, also of those that were removed. */
export function editedLinesIn({ lines, deleted }: UnsavedInput): Record<string, string[]> {
  const idsIn = (alias: string) => [
    ...lines[alias]!.flatMap(({ values }) => values.Id ?? []),
    ...deleted.flatMap((line) => (line.alias === alias ? line.id : [])),
  ];
  return Object.fromEntries(Object.keys(lines).map((alias) => [alias, idsIn(alias)]));
}

/** The typed texts, for a technician who no longer has the page and can write them down elsewhere. */
export function textsIn({ header, lines }: UnsavedInput): string[] {
  const records = [header, ...Object.values(lines).flat()];
  return records.flatMap(({ values, before }) => lostTexts(values, Object.keys(before ?? values), () => false));
}

/** Input for which the page no longer has a place. */
export interface LostInput {
  /** The sections that no longer have a line in which something was changed. */
  sections: string[];
  /** Texts from fields that the office has hidden or renamed. */
  texts: string[];
  /** Texts that don't fit into fields for numbers, each after the label of its field. */
  numbers: string[];
}

/** Puts the input into the records of a page that has been opened again. */
export function resumeInput(
  data: DPXDeliveryData,
  { header, lines, parentFields = {}, deleted }: UnsavedInput,
  page: DPXPageMetaModel,
): LostInput {
  const record = data.getRawValues();
  const incomplete = new Set<string>();
  const made = [record, ...linesOf(record)];
  // mappings also fill fields that the technician has never seen
  const isMapped = (values: TransactionRecord, name: string) =>
    made.some((each) => unwrap(each[name]) === unwrap(values[name]));
  const numbers = [
    ...takeOutMisfits([header], page.getHeaderMetaModel(), isMapped),
    ...sectionsOf(page).flatMap((section) => takeOutMisfits(lines[section.layoutId] ?? [], section, isMapped)),
  ];
  const texts = [header, ...Object.values(lines).flat()].flatMap((changed) => {
    const { values, before } = changed;
    const objectName = values.attributes?.type ?? getTableForId(values.Id) ?? "";
    if (!page.getObjectInfo(objectName) && getIdForTable(objectName)) return []; // its section is no longer on the page
    const takes = (name: string) => {
      const field = page.getFieldInfoFromName(objectName, name);
      // the header's editors show that a text has become too long; a line may be saved without being opened
      const isCut = changed !== header && isTooLong(String(storedPart(values[name]) ?? ""), Number(field?.length));
      return Boolean(field) && !isCut;
    };
    return lostTexts(values, Object.keys(before ?? values), (name) => takes(name) || isMapped(values, name));
  });
  putBack(record, header);
  for (const [alias, section] of Object.entries(record.details ?? {})) {
    const changed = lines[alias];
    // a page that makes lines out of others has just made them anew
    if (changed) section.lines = section.lines.filter((line) => knownRow(line as RecordData));
    for (const line of section.lines) {
      // a section may have come to show the line since the page was read
      const change = changeOf(line, changed) ?? changeOf(line, Object.values(lines).flat());
      if (change) putBack(line, change);
    }
    for (const line of changed ?? []) {
      if (lineIn(section.lines, line.values.Id)) continue;
      if (line.before) incomplete.add(alias);
      else section.lines.push(line.values);
    }
  }
  for (const { alias, id } of deleted) {
    const found = lineIn(record.details?.[alias]?.lines, id);
    if (found) data.deleteDetailRecords([{ rowIndex: record.details![alias]!.lines.indexOf(found) }], alias);
  }
  for (const [alias, parentField] of Object.entries(parentFields)) {
    const [changed, removed] = [lines[alias] ?? [], deleted.filter((line) => line.alias === alias)];
    if (record.details?.[alias] || changed.length + removed.length === 0) continue;
    keepUnseen(data, alias, changed, removed);
    const { response } = page.getRawPageMetaData();
    if (!response.stringMap.some(({ key }) => key === alias))
      response.stringMap.push({ key: alias, value: parentField });
  }
  return { sections: [...incomplete], texts, numbers };
}

/**
 * Takes out what fields for numbers can't show: decimals that a save would have refused, and words from before the office made
 * the field a number. Put back, these would be in the record without being seen.
 */
function takeOutMisfits(
  records: ChangedRecord[],
  owner: FieldOwner,
  isMapped: (values: TransactionRecord, name: string) => boolean,
): string[] {
  return records.flatMap(({ values, before }) =>
    Object.keys(values).flatMap((name) => {
      const field = owner.getFieldInfo(name);
      if (!field || field.readOnly || !NUMBER_TYPES.includes(field.datatype)) return [];
      const typed = unwrap(values[name]) ?? "";
      const isFitting = field.scale > 0 ? !Number.isNaN(Number(typed)) : Number.isInteger(Number(typed));
      if (isFitting || isMapped(values, name)) return [];
      delete values[name];
      delete before?.[name];
      return `${field.fieldLabel}: ${typed}`;
    }),
  );
}

function sectionsOf(page: DPXPageMetaModel): DPXPageDetail[] {
  return (page.getDetailMetaModel()?.getChildNode("details") ?? []) as DPXPageDetail[];
}

/** The office has taken the section off the page. What was done in it is saved with the rest, like fields that no page shows. */
function keepUnseen(data: DPXDeliveryData, alias: string, changed: ChangedRecord[], removed: DeletedLine[]): void {
  const record = data.getRawValues();
  const unseen: TransactionRecord[] = [];
  for (const line of changed) {
    const { Id, attributes } = line.values;
    const type = attributes?.type ?? getTableForId(Id);
    const shown = lineIn(linesOf(record), Id);
    if (shown) putBack(shown, line);
    else if (!type || !getIdForTable(type))
      continue; // hidden from the technician altogether
    else if (!line.before) unseen.push(line.values);
    else {
      const stored: TransactionRecord = { Id, attributes: { type, url: "TODO" } };
      rememberRow(stored as DataRecord, { Id, ...line.before } as StoredRow);
      unseen.push(Object.assign(stored, line.values));
    }
  }
  record.details = { ...record.details, [alias]: { lines: unseen } };
  data.getDeletedRecords().push(...removed.filter(({ id }) => getTableForId(id)));
}

function linesOf({ details = {} }: TransactionRecord): TransactionRecord[] {
  return Object.values(details).flatMap((section) => section.lines);
}

function changeOf({ Id }: TransactionRecord, changes: readonly ChangedRecord[] = []): ChangedRecord | undefined {
  return changes.find(({ values }) => Id && currentIdOf(values.Id) === currentIdOf(Id));
}

function lineIn(lines: TransactionRecord[] = [], id?: string): TransactionRecord | undefined {
  return lines.find((line) => id && currentIdOf(line.Id) === currentIdOf(id));
}

/** Also gives back what the record held when it was read, by which a save notices what others have changed since. */
function putBack(record: TransactionRecord, { values, before }: ChangedRecord): void {
  const row = knownRow(record as RecordData) ?? {};
  if (!before) return void Object.assign(record, values);
  const { LastModifiedDate: _, ...typedOver } = before;
  Object.assign(record, pick(values, Object.keys(typedOver)));
  rememberRow(record as DataRecord, { ...row, ...before } as StoredRow);
}

function pick(from: object, names: readonly string[]): FieldValues {
  return Object.fromEntries(names.map((name) => [name, (from as FieldValues)[name]]));
}
