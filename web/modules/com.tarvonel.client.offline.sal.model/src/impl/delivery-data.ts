import { Event, EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import { DataRecord, type WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import { pairsOf, storedPair } from "../targetrecord/pairs.ts";
import type { DetailSection, Pair, SaveRequest } from "../targetrecord/save-request.ts";
import { registerJSCache, shareFromJSCache } from "../utils/cache/memory-cache.ts";
import type { RecordData } from "../utils/data/writing/column-values.ts";
import { knownRow } from "../utils/records/row-as-read.ts";
import { currentIdOf } from "../utils/sync-data/open-records.ts";
import { typedValue } from "./field-types.ts";
import {
  type Bubble,
  type DetailDataSet,
  listOf,
  type PageData,
  type PageDataSet,
  type TransactionRecord,
  WITHOUT_ADDRESS,
} from "./page-data.ts";

export interface DeletedLine {
  /** The layout id of the section. */
  alias: string;
  id: string;
  /** The date of the version that was on the page. */
  seen?: string;
}

export interface RawValuesOptions {
  /** Replaces wrapped values by their key or by their value. */
  referenceValue?: "key" | "value";
  /** The record to copy, such as a line; otherwise the header. */
  data?: TransactionRecord;
  /** Field types by object. With them, texts are turned into values of their field's type. */
  fieldTypes?: Record<string, Record<string, string>>;
}

const RECORD_TYPES = "DPXDELIVERY.RecordTypes";

/**
 * The records of an open transaction. Its page binds fields to paths in them, and listens to "MODEL_UPDATED",
 * "DETAIL_RECORDS_ADDED" and "DETAIL_RECORDS_DELETED".
 */
export class DPXDeliveryData extends EventDispatcher {
  readonly #logger = KLOR.getLoggingService().getLogger("DPXDELIVERY-SAL_DATA");
  /** Deleted lines that are still in the database. The save takes them off this list as it deletes them. */
  readonly __deletedRecords: DeletedLine[] = [];
  readonly #sourceRecordId?: string;
  readonly #error?: unknown;
  #targetRecordId?: string;
  #pageData: PageData;

  constructor(pageData: PageData) {
    super();
    this.#pageData = pageData;
    this.#error = pageData.error;
    this.#targetRecordId = pageData.pageDataSet.sobjectinfo["Id"] as string | undefined;
    this.#putTogether();
    this.#sourceRecordId = this.#record.sourceRecordID;
  }

  /** Replaces the data of the transaction. */
  reset(pageData: PageData, notify?: boolean): void {
    this.#logger.info("Performing reset of sal-model");
    this.#pageData = pageData;
    this.#putTogether();
    this.#logger.info("Notifying the listeners that the sal-model has been reset");
    if (notify) this.triggerEvent(new Event("MODEL_UPDATED", this, {}));
  }

  updateFromEvent(pageData: PageData): void {
    this.reset(pageData, true);
  }

  /**
   * Takes over a code snippet's changes to the records. Whatever its answer leaves out stays as it is. If lines are
   * missing from a section, they disappear from the page, but the next save deletes only those that the snippet lists as
   * deleted.
   */
  copyFromTargetRecord({ headerRecord, detailRecords }: SaveRequest): void {
    const deleted = listOf(detailRecords).flatMap((section) => this.#deletedIn(section));
    const { details = {}, sourceRecordID, ...header } = this.#record;
    const answered = headerRecord.records[0]?.targetRecordAsKeyValue ?? [];
    const pairs = answered.filter(({ key }) => key !== "Id"); // snippets copy whole lines into the header, too
    const isKept = (Id?: string) => !deleted.some(({ id }) => currentIdOf(id) === currentIdOf(Id));
    const pageData = {
      pageDataSet: { ...dataSetOf(headerRecord.objName, pairs, header), sourceRecordID },
      detailDataSet: Object.entries(details).map(([aliasName, { lines }]) => {
        const { objName = "", records } = listOf(detailRecords).find((each) => each.aliasName === aliasName) ?? {};
        const changed = records
          ?.filter(({ targetRecordId }) => isKept(targetRecordId))
          .map(({ targetRecordId, sourceRecordId, targetRecordAsKeyValue }) => {
            const earlier = lines.find(({ Id }) => Id && Id === targetRecordId);
            return { ...dataSetOf(objName, targetRecordAsKeyValue, earlier), sourceRecordID: sourceRecordId };
          });
        return {
          aliasName,
          pageDataSet: changed ?? lines.filter(({ Id }) => isKept(Id)).map((sobjectinfo) => ({ sobjectinfo })),
        };
      }),
    };
    this.__deletedRecords.push(...deleted);
    this.updateFromEvent(pageData);
  }

  /** The lines that the snippet has deleted, unless the section has lost them already. */
  #deletedIn({ aliasName: alias, deleteRecID }: DetailSection): DeletedLine[] {
    const { lines = [] } = this.#record.details?.[alias] ?? {};
    return lines.flatMap((line) => deletionOf(line, alias)).filter(({ id }) => listOf(deleteRecID).includes(id));
  }

  getTargetRecordId(): string | undefined {
    return this.#targetRecordId;
  }

  /** A sync may have given the open record another id. */
  setTargetRecordId(recordId: string): void {
    this.#targetRecordId = recordId;
  }

  getSourceRecordId(): string | undefined {
    return this.#sourceRecordId;
  }

  getDeletedRecords(): DeletedLine[] {
    return this.__deletedRecords;
  }

  getError(): unknown {
    return this.#error;
  }

  getRawData(): PageData {
    return this.#pageData;
  }

  /** Returns a field's value or, for "details." and an alias, the lines of that section. */
  getValueFromPath(path: string): unknown {
    let found: unknown = this.#record;
    for (const step of path.split(".")) {
      if (!found) break;
      found = (found as TransactionRecord)[step];
    }
    return found;
  }

  /** If a record on the path is missing, the value takes its place. */
  setValueToPath(path: string, value: unknown): void {
    let holder = this.#record;
    const steps = path.split(".");
    while (steps.length > 1 && holder[steps[0]!]) holder = holder[steps.shift()!] as TransactionRecord;
    holder[steps[0]!] = value;
  }

  /** Returns the header itself or, with options, a copy of a record with its values converted. */
  getRawValues(options?: RawValuesOptions): TransactionRecord {
    if (!options) return this.#record;
    const { data = this.#record, referenceValue, fieldTypes } = options;
    const types = fieldTypes && data.attributes && (fieldTypes[data.attributes.type ?? ""] ?? {});
    const copy: TransactionRecord = {};
    for (const [name, value] of Object.entries(data)) {
      const { fieldvalue } = (name === "details" ? {} : (value ?? {})) as Partial<WrappedValue>;
      const wanted = fieldvalue && referenceValue && referenceValue in fieldvalue ? fieldvalue[referenceValue] : value;
      copy[name] = types ? typedValue(wanted, types[name]) : wanted;
    }
    return copy;
  }

  /** Each position allows for the deletions before it in the same call. */
  deleteDetailRecords(records: { rowIndex: number }[], alias: string): void {
    const lines = this.#linesOf(alias);
    const gone = records
      .flatMap(({ rowIndex }) => lines.splice(rowIndex, 1))
      .flatMap((line) => deletionOf(line, alias));
    this.__deletedRecords.push(...gone);
    this.#tellOfDeleted(alias, records);
    for (const { id } of gone) this.#dropElsewhere(alias, id);
  }

  /** Sections may overlap, so the line is removed from the others, too. */
  #dropElsewhere(alias: string, id: string): void {
    for (const [other, { lines }] of Object.entries(this.#record.details ?? {})) {
      const rowIndex = lines.findIndex((line) => currentIdOf(line.Id) === currentIdOf(id));
      if (other === alias || rowIndex < 0) continue;
      lines.splice(rowIndex, 1);
      this.#tellOfDeleted(other, [{ rowIndex }]);
    }
  }

  #tellOfDeleted(alias: string, lines: { rowIndex: number }[]): void {
    const data = { lines, bindingPath: `details.${alias}` };
    this.triggerEvent(new Event("DETAIL_RECORDS_DELETED", this, data));
  }

  /** The page completes the new lines and then calls back. */
  addNewDetailRecords(records: PageDataSet[], alias: string, onSuccess?: () => void): void {
    const lines = records.map(({ sobjectinfo, bubbleInfo }) =>
      complete({ sobjectinfo: plainCopy(sobjectinfo), bubbleInfo: KLOR.cloneObject(bubbleInfo) }),
    );
    this.#linesOf(alias).push(...lines);
    const newRecords = KLOR.cloneObject({ lines });
    this.triggerEvent(
      new Event("DETAIL_RECORDS_ADDED", this, { newRecords, bindingPath: `details.${alias}`, onSuccess }),
    );
  }

  get #record(): TransactionRecord {
    return this.#pageData.dpxData!;
  }

  #linesOf(alias: string): TransactionRecord[] {
    this.#record.details ??= {};
    this.#record.details[alias] ??= { lines: [] };
    return this.#record.details[alias].lines;
  }

  #putTogether(): void {
    const { pageDataSet, detailDataSet } = this.#pageData;
    const header = complete(pageDataSet);
    if (header.attributes) nameRecordType(header);
    header.details = {};
    for (const { aliasName, pageDataSet: lines } of listOf<DetailDataSet>(detailDataSet)) {
      header.details[aliasName] = { lines: listOf(lines).map((line) => nameRecordType(complete(line))) };
    }
    this.#pageData.dpxData = header;
  }
}

/** Nothing for a line that has never been saved. */
function deletionOf(line: TransactionRecord, alias: string): DeletedLine[] {
  const seen = knownRow(line as RecordData)?.["LastModifiedDate"] as string | undefined;
  return line.Id ? [{ alias, id: line.Id, seen }] : [];
}

/** Puts the values of `bubbleInfo` into the record. */
function complete({ sobjectinfo, bubbleInfo, sourceRecordID }: PageDataSet): TransactionRecord {
  const record = sobjectinfo as TransactionRecord;
  for (const { fieldapiname, fieldvalue } of listOf<Bubble>(bubbleInfo)) {
    record[fieldapiname] = fieldapiname === "Id" ? fieldvalue?.value : wrappedValue(fieldapiname, fieldvalue);
  }
  const source = sourceRecordID || record.sourceRecordId;
  if (source && typeof source === "string") record.sourceRecordID = record.sourceRecordId = source;
  if (record.Id && typeof record.Id === "object") delete record.Id; // an empty XML element arrives as an object
  return record;
}

function wrappedValue(fieldapiname: string, shown: Bubble["fieldvalue"]): object {
  if (!shown) return { fieldapiname, fieldvalue: {} };
  const { key, value, value1, ...flags } = shown;
  return { fieldapiname, fieldvalue: { ...(value1 ? { key: value, value: value1 } : { key, value }), ...flags } };
}

/** Shows a record type by its name in the technician's language. */
function nameRecordType(record: TransactionRecord): TransactionRecord {
  const { fieldvalue } = (record.RecordTypeId ?? {}) as Partial<WrappedValue>;
  if (!fieldvalue?.key) return record;
  registerJSCache(RECORD_TYPES, 10);
  const types = shareFromJSCache<{ recordTypeId: string; name?: string }[]>(
    RECORD_TYPES,
    record.attributes?.type ?? "",
  );
  const name = types?.find(({ recordTypeId }) => recordTypeId === fieldvalue.key)?.name;
  if (name) fieldvalue.value = name;
  return record;
}

function plainCopy(record: PageDataSet["sobjectinfo"]): TransactionRecord {
  if (!(record instanceof DataRecord)) return KLOR.cloneObject(record);
  const copy: TransactionRecord = { attributes: { type: record.getTableName(), url: WITHOUT_ADDRESS } };
  record.forEachField(({ name }) => {
    if (record[name] !== undefined) copy[name] = record[name];
  });
  if (record["__new"]) copy.__new = true;
  return copy;
}

/** Keeps the earlier attributes, since a save needs to know what the record was like when it was read. */
function dataSetOf(objectName: string, changed: Pair[], earlier: TransactionRecord = {}): PageDataSet {
  const attributes = { url: WITHOUT_ADDRESS, type: objectName, ...earlier.attributes };
  // a failed calculation (NaN or infinity) is left out, since it couldn't be saved
  const values = changed.filter(({ value }) => typeof value !== "number" || Number.isFinite(value));
  const pairs = new Map([...pairsOf(earlier), ...values.map(storedPair)].map((pair) => [pair.key, pair]));
  return {
    sobjectinfo: { attributes, ...(earlier.__new ? { __new: earlier.__new } : undefined) },
    bubbleInfo: Array.from(pairs, ([fieldapiname, pair]) => ({
      fieldapiname,
      fieldvalue: takenValue(pair, earlier[fieldapiname]),
    })),
  };
}

/**
 * The value that a field gets from a snippet. Snippets often change the stored value, and leave the old text beside it.
 * That text can only be right for a reference, since different records may share a name.
 */
function takenValue({ value: key, value1 }: Pair, earlier: unknown): Bubble["fieldvalue"] {
  const { fieldvalue: before = { key: earlier, value: earlier } } = (earlier ?? {}) as Partial<WrappedValue>;
  const isOldText = value1 === before.value && before.value === before.key;
  const known = before.key === key ? before : undefined; // keeps the flag that says whether the device has the record
  return { ...known, key, value: isOldText ? key : value1 || key };
}

KLOR.Package("com.tarvonel.client.offline.sal.model.impl").Class("DPXDeliveryData", DPXDeliveryData);
