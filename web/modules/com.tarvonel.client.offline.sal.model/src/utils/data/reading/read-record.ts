import { Answer, Deferred, type Outcome, withFallback } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { type WrappedValue, wrap } from "#modules/com.tarvonel.client.data/src/impl";
import { type DescribedField, shareDescribe } from "../../meta-data/describes.ts";
import { doesObjectHaveViewProcess, getTableForId, isTableInDatabase } from "../../meta-data/object-maps.ts";
import { execQuery, logger } from "../../query.ts";
import { OfflineRecord } from "../../records/record.ts";
import { selectFrom } from "../../statements.ts";
import { allIdsOf, currentIdOf } from "../../sync-data/open-records.ts";
import { wholeId } from "../../whole-id.ts";
import { inWords } from "../in-words.ts";
import type { StoredRow } from "../writing/compare-rows.ts";
import {
  buildQuery,
  type DisplayFields,
  knownDisplayFields,
  ownNameColumn,
  type ReferenceColumn,
  referenceColumns,
} from "./record-query.ts";

export interface ReadRequest {
  /** Replaced by the server's id, if the record has got one meanwhile. */
  Id?: string;
  /** A record that is already loaded, and is returned as it is. */
  record?: OfflineRecord;
  /** Wraps choices, flags and dates as well as references. */
  convertPicklists?: boolean;
  lookupDisplayFieldMap?: DisplayFields;
  /** References are always loaded. */
  loadReferences?: boolean;
  onError?(reason: unknown): void;
}

/** The value of a reference field in a record that was read. */
export interface ReferenceValue extends WrappedValue {
  fieldvalue: WrappedValue["fieldvalue"] & {
    /** Whether the referenced record can be shown. */
    hasViewDPX?: boolean;
    /** The referenced record is not on the device, or has no name there. */
    isNameSyncData?: boolean;
  };
}

const WRAPPED_TYPES = ["picklist", "boolean", "date", "datetime"];

/** Reads a record by its id. Its references include the names of the records that they refer to. */
export function getRecord(request: ReadRequest): Outcome<OfflineRecord> {
  const { record, onError } = request;
  if (record) return new Deferred<OfflineRecord>().resolve(record).promise();
  return Answer.of(inWords(read(request))).tell({ onError });
}

/** The name of a record, or its id if it isn't on the device. */
export function nameOfRecord(Id: string): Outcome<string> {
  const name = getRecord({ Id }).then((record) => record.getNameValue() as string);
  return withFallback(name, () => Id);
}

export async function isStored(Id: string): Promise<boolean> {
  const table = getTableForId(Id);
  if (!table) return false;
  return (await execQuery({ query: selectFrom(table, { Id: allIdsOf(Id) }) })).length > 0;
}

async function read(request: ReadRequest): Promise<OfflineRecord> {
  const { Id = "", convertPicklists, lookupDisplayFieldMap } = request;
  const table = getTableForId(Id);
  if (!table) {
    const reason = `FATAL ERROR: Unable to find tableName in getRecord for ID: ${Id}`;
    logger().error(reason);
    throw new Error(reason);
  }
  const { fields } = await shareDescribe(table);
  const id = currentIdOf(wholeId(Id));
  request.Id = id;
  const condition = sql`MAIN.Id IN (${allIdsOf(id)})`;
  const references = referenceColumns(fields);
  const displayFields = await knownDisplayFields(fields, lookupDisplayFieldMap);
  const row = await readRow(buildQuery(condition, table, fields, undefined, displayFields, knownNames(references)));
  const values = joinReferences(row, references);
  const stored = Object.fromEntries(Object.keys(values).map((column) => [column, row[column]!]));
  const record = OfflineRecord.ofRow(stored, table, values);
  // waits for the record's fields, which a new configuration may just have replaced
  await new Promise<void>((go) => record.onReady(() => go()));
  if (convertPicklists) wrapValues(record, fields);
  return record;
}

async function readRow(query: Sql): Promise<StoredRow> {
  const fail = (data: unknown) => {
    logger().error(`SEVERE ERROR: getRecord FAILED: ${data} : ${query}`);
    return data;
  };
  const rows = await execQuery<StoredRow>({ query }).fail(fail);
  if (!rows[0]) throw fail(rows);
  return rows[0];
}

/** Columns with the names of records that are not on the device. */
function knownNames(references: readonly ReferenceColumn[]): Sql[] {
  if (!isTableInDatabase("SFRecordName")) return [];
  return references.map(
    ({ field, column }) =>
      sql`(SELECT Name FROM SFRecordName WHERE Id = MAIN.${sqlName(field.name)}) AS ${sqlName(nameColumn(column))}`,
  );
}

function nameColumn(column: string): string {
  return `${column} name`;
}

/** Puts each reference together from its id and its name. If the name is unknown, the id is shown. */
function joinReferences(row: StoredRow, references: readonly ReferenceColumn[]): Record<string, unknown> {
  const record: Record<string, unknown> = { ...row };
  for (const { field, column } of references) {
    const reference = referenceTo(field.name, row[field.name], row[column], row[nameColumn(column)]);
    const ownName = row[ownNameColumn(column)];
    if (ownName) reference.fieldvalue.ownName = String(ownName);
    record[field.name] = reference;
    for (const each of [column, nameColumn(column), ownNameColumn(column)]) delete record[each];
  }
  return record;
}

/** `name` comes from the referenced record itself, `knownName` from elsewhere. */
export function referenceTo(fieldapiname: string, id: unknown, name: unknown, knownName: unknown): ReferenceValue {
  const key = id ?? "";
  const hasViewDPX = Boolean(key) && doesObjectHaveViewProcess(getTableForId(String(key)) ?? "");
  const fieldvalue = { key, value: name || knownName || key, hasViewDPX, ...(!name && { isNameSyncData: true }) };
  return { fieldvalue, fieldapiname };
}

function wrapValues(record: OfflineRecord, fields: readonly DescribedField[]): void {
  for (const { name, type } of fields) {
    if (!WRAPPED_TYPES.includes(type!)) continue;
    record[name] = wrap(name, type === "boolean" ? record[name] || "false" : record[name]);
  }
}
