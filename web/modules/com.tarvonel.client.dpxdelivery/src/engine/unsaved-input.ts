import { computedInLines } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-data/computed-in-lines";
import {
  type Origin,
  originsOf,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/saving/origins";
import type { DeletedLine, TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { lostTexts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/lost-texts";
import {
  type RecordData,
  storedPart,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { knownRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { allIdsOf, currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { ChangedSince } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/page-input";
import type { DPXPageDetail } from "./lines/page-detail.ts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import { isSameValue } from "./values.ts";

/** A page's changes since its last save, in a form that can be stored. */
export interface UnsavedInput {
  /** The record that the page created in an earlier save, its lines by section, and what they were created from. */
  savedId?: string;
  savedLines?: Record<string, string[]>;
  origins?: Origin[];
  header: ChangedRecord;
  /** The changed lines by section. */
  lines: Record<string, ChangedRecord[]>;
  /** For each section, the field of its lines that refers to the header. */
  parentFields?: Record<string, string>;
  /** The page's sections, in order. */
  sections?: InputSection[];
  deleted: DeletedLine[];
  changedSince?: ChangedSince;
}

export type InputSection = Pick<DPXPageDetail, "layoutId" | "objectName" | "title">;

export interface ChangedRecord {
  /** The changed values of a stored record, or all values of a new one. */
  values: TransactionRecord;
  /** The same fields of a stored record as they were when it was read. */
  before?: FieldValues;
}

/** `elsewhere` holds what is being typed in a view over the page, by field. */
export function unsavedInputOf(page: DPXPageMetaModel, elsewhere: TransactionRecord = {}): UnsavedInput {
  const data = page.getDataModel().getData()!;
  const { details = {}, __new: _, ...header } = data.getRawValues();
  const { details: bySection, ...computed } = page.rules.computedFields;
  const computedIn = computedInLines(details, bySection);
  const open = page.lineSections.find(({ record }) => record.isOpen)?.record;
  const lines = Object.entries(details).map(([alias, section]) => {
    const changed = section.lines.flatMap((line) => {
      const typed = open?.isLine(line, alias) ? { ...open.input, ...elsewhere } : {};
      if (Object.keys(typed).length === 0) {
        const isEmpty = line.__new === true; // not worth keeping: a tap adds it again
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
    sections: page.lineSections.map(({ layoutId, objectName, title }) => ({ layoutId, objectName, title })),
    deleted: data.getDeletedRecords(),
  };
}

function changesOf(page: DPXPageMetaModel, record: TransactionRecord, computed: object = {}): ChangedRecord {
  const known = knownRow(record as RecordData);
  if (!known) return { values: withEmptied(record) };
  const isChanged = (name: string) => !isSameValue(storedPart(record[name]), known[name]);
  const isTyped = (name: string) => !(name in computed) || page.rules.isTypedSince(record, name);
  const names = Object.keys(known).filter((name) => name !== "Id" && isChanged(name) && isTyped(name));
  return {
    values: { Id: currentIdOf(record.Id), ...pick(record, names) },
    before: pick(known, ["LastModifiedDate", ...names]),
  };
}

/** Leaves out fields that the technician has since changed on other pages. Returns nothing if no other input is left. */
export function stillNewIn(input: UnsavedInput): UnsavedInput | undefined {
  const { changedSince = {}, deleted } = input;
  const stillNew = ({ values, before }: ChangedRecord): ChangedRecord => {
    if (!before) return { values };
    const { LastModifiedDate, ...typedOver } = before;
    const since: FieldValues = Object.assign({}, ...allIdsOf(values.Id!).map((id) => changedSince[id]));
    // the page's own last save may have been noted late; its values are the ones that this input has replaced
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

/** Apart from the changed fields, `before` always holds the date of the record's last change. */
function hasInput({ before }: ChangedRecord): boolean {
  return !before || Object.keys(before).length > 1;
}

/** JSON would drop undefined values, and the page would then fill an emptied field again. */
function withEmptied(record: TransactionRecord): TransactionRecord {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, value ?? null]));
}

/** The ids of the changed and removed lines, by section. */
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

export function pick(from: object, names: readonly string[]): FieldValues {
  return Object.fromEntries(names.map((name) => [name, (from as FieldValues)[name]]));
}
