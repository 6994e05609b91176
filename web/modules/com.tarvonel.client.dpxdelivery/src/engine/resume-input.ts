import { NUMBER_TYPES } from "#lib/utils";
import { type DataRecord, unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import type {
  DeletedLine,
  DPXDeliveryData,
  TransactionRecord,
} from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { WITHOUT_ADDRESS } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/page-data";
import { lostTexts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/lost-texts";
import {
  isTooLong,
  type RecordData,
  storedPart,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import type { StoredRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/compare-rows";
import { asBegun } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/former-forms";
import {
  getIdForTable,
  getTableForId,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { knownRow, rememberRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { FieldOwner } from "./fields/field-owner.ts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import { type ChangedRecord, type InputSection, pick, type UnsavedInput } from "./unsaved-input.ts";

/**
 * Moves the input into the page's present sections: with a new layout from the office, they may have other ids than before. If
 * added lines stayed in the old ones, they would be saved without being shown, and the technician would add them again.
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

/** Input for which the page no longer has a place. */
export interface LostInput {
  /** The sections from which a line with unsaved changes has disappeared. */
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
  // mappings may have filled fields that the technician never saw: their values aren't reported as lost
  const isMapped = (values: TransactionRecord, name: string) =>
    made.some((each) => unwrap(each[name]) === unwrap(values[name]));
  const numbers = [
    ...takeOutMisfits([header], page.getHeaderMetaModel(), isMapped),
    ...page.lineSections.flatMap((section) => takeOutMisfits(lines[section.layoutId] ?? [], section, isMapped)),
  ];
  const texts = [header, ...Object.values(lines).flat()].flatMap((changed) => {
    const { values, before } = changed;
    const objectName = values.attributes?.type ?? getTableForId(values.Id) ?? "";
    if (!page.getObjectInfo(objectName) && getIdForTable(objectName)) return []; // its section is no longer on the page
    const takes = (name: string) => {
      const field = page.getFieldInfoFromName(objectName, name);
      // the header's editors show that a text is too long, but a line may be saved without being opened
      const isCut = changed !== header && isTooLong(String(storedPart(values[name]) ?? ""), Number(field?.length));
      return Boolean(field) && !isCut;
    };
    return lostTexts(values, Object.keys(before ?? values), (name) => takes(name) || isMapped(values, name));
  });
  putBack(record, header);
  for (const [alias, section] of Object.entries(record.details ?? {})) {
    const changed = lines[alias];
    // a page that copies lines from another record has just created them again
    if (changed) section.lines = section.lines.filter((line) => knownRow(line as RecordData));
    for (const line of section.lines) {
      // the line may have moved into this section since the input was typed
      const change = changeOf(line, changed) ?? changeOf(line, Object.values(lines).flat());
      if (change) putBack(line, change);
    }
    for (const line of changed ?? []) {
      if (lineIn(section.lines, line.values.Id)) continue;
      if (line.before) incomplete.add(alias);
      else section.lines.push(asBegun(line.values));
    }
  }
  for (const { alias, id, seen } of deleted) {
    const found = lineIn(record.details?.[alias]?.lines, id);
    if (!found) continue;
    if (seen) putBack(found, { values: {}, before: { LastModifiedDate: seen } });
    data.deleteDetailRecords([{ rowIndex: record.details![alias]!.lines.indexOf(found) }], alias);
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
 * Removes input that number fields can't show: decimals that a save would have refused, and words typed before the office made
 * the field a number. Otherwise they would be in the record without being visible.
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

/**
 * For a section that the office has removed from the page. The changes in it are still saved with the rest, like fields that
 * the page doesn't show.
 */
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
      const stored: TransactionRecord = { Id, attributes: { type, url: WITHOUT_ADDRESS } };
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

/** Also restores what the record held when it was read, from which a save can tell what others have changed since. */
function putBack(record: TransactionRecord, { values, before }: ChangedRecord): void {
  const row = knownRow(record as RecordData) ?? {};
  if (!before) return void Object.assign(record, values);
  const { LastModifiedDate: _, ...typedOver } = before;
  Object.assign(record, pick(values, Object.keys(typedOver)));
  rememberRow(record as DataRecord, { ...row, ...before } as StoredRow);
}
