import { toServersTimeOfDay, toTimeOfDay } from "#lib/datetimeutils/time-of-day";
import { NUMBER_TYPES, packageName } from "#lib/utils";
import type { SqlValue } from "#lib/utils/sql-literal";
import type { WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import { getUserInfo } from "../../colleagues.ts";
import { isMaster } from "../../master-record-type.ts";
import { type DescribedField, type ObjectDescribe, recordTypeNamed } from "../../meta-data/describes.ts";
import { isLocalId } from "../../sync-data/change.ts";
import { currentIdOf } from "../../sync-data/open-records.ts";
import { wholeId } from "../../whole-id.ts";
import { packageEvent } from "../fields/event-fields.ts";
import { DATES, isTicked } from "../mapping/typed-values.ts";

/** Field values by name, plain or wrapped: an offline record, or any object that holds them. */
export type RecordData = { Id?: string } & Record<string, unknown>;

type Values = Record<string, SqlValue>;

const FLAGS = ["bool", "boolean"];
const TEXTS = ["string", "textarea", "phone", "url", "combobox", "encryptedstring"];
/**
 * Longer fields are never cut if they hold JSON, such as the answers of a checklist, which would be lost without its
 * end.
 */
const SHORT = 255;
const JSON_TEXT = /^\s*[[{]/;

/**
 * Fields that are never changed on the device. If a record has taken over news from the server, its date may be later
 * than in the state that it is compared with.
 */
const NO_INPUT = ["Id", "LastModifiedDate"];

/** The fields that are filled in for a new record if its data lack them. */
export function completedFields(): string[] {
  return ["OwnerId", "RecordTypeId", "Name", packageName("Technician__c")];
}

/** The values for all columns of a record's table. A field that the data lack is cleared. */
export function columnValues(data: RecordData, describe: Readonly<ObjectDescribe>, isInsert: boolean): Values {
  return Object.fromEntries(
    describe.fields.map((field) => {
      const value = completed(field.name, data, describe, isInsert);
      return [field.name, columnValue(field, value, isInsert)];
    }),
  );
}

/** Only the values that differ from an earlier state of the record. Fields that this state lacks are left alone. */
export function changedValues(
  data: RecordData,
  earlier: RecordData,
  { fields, recordTypeInfos }: Readonly<ObjectDescribe>,
): Values {
  // most values are identical, which is quickly checked
  const differing = fields.filter(({ name }) => {
    const [value, known] = [data[name], earlier[name]];
    if (value === known || NO_INPUT.includes(name) || !(name in earlier)) return false;
    return (storedPart(value) ?? "") !== (known ?? "");
  });
  if (differing.length === 0) return {};
  // a text may still wait for upload in a field that the office has turned into a number: the technician must be able to
  // correct it
  const words = differing.filter(
    ({ name, type }) => NUMBER_TYPES.includes(type!) && Number.isNaN(Number(earlier[name])),
  );
  const before = { ...earlier, ...Object.fromEntries(words.map(({ name }) => [name, null])) };
  const compared = { name: "", label: "", fields: differing, recordTypeInfos };
  const [values, known] = [data, before].map((each) => columnValues(each, compared, false)) as [Values, Values];
  const changed = differing.filter(
    (field) =>
      words.includes(field) || shownValue(values[field.name], field.type) !== shownValue(known[field.name], field.type),
  );
  return Object.fromEntries(changed.map(({ name }) => [name, values[name]]));
}

/** The part of a value that is stored: the key of a wrapped one. */
export function storedPart(value: unknown): unknown {
  const wrapped = (value as Partial<WrappedValue> | null | undefined)?.fieldvalue;
  return wrapped && typeof wrapped === "object" ? wrapped.key : value;
}

function completed(name: string, data: RecordData, describe: Readonly<ObjectDescribe>, isInsert: boolean): unknown {
  const value = storedPart(data[name]);
  const isEmpty = isMissing(value) || value === "";
  if (name === "OwnerId" && isEmpty && isInsert) return getUserInfo().UserId;
  if (name === "Name" && isEmpty && isInsert) return nameOfPerson(data);
  // the next sync would remove a visit without a technician from the device
  if (isEmpty && isInsert && describe.name === packageEvent() && name === packageName("Technician__c")) {
    return getUserInfo().UserTechId ?? value;
  }
  if (name === "IsDeleted" && isEmpty) return false;
  if (name !== "RecordTypeId") return value;
  if (!isEmpty || !isInsert) return recordTypeNamed(describe.recordTypeInfos, value)?.recordTypeId ?? value;
  const standard = describe.recordTypeInfos.find((type) => type.defaultRecordTypeMapping);
  return standard && isMaster(standard) ? value : standard?.recordTypeId;
}

/**
 * The server puts a new contact's name together. Until then, the contact can be found by this one. For other records, it
 * is empty.
 */
function nameOfPerson({ FirstName, LastName }: RecordData): string {
  return [FirstName, LastName].map(storedPart).filter(Boolean).join(" ");
}

function columnValue({ name, type, length }: DescribedField, value: unknown, isInsert: boolean): SqlValue {
  if (NUMBER_TYPES.includes(type!)) {
    if (isMissing(value) || value === "") return isInsert ? "" : null;
    const number = typeof value === "string" && !value.trim() ? Number.NaN : Number(value);
    if (Number.isNaN(number)) throw new RangeError(`${name} takes a number, not "${value}"`);
    return number;
  }
  if (FLAGS.includes(type!)) return isMissing(value) ? null : String(isTicked(value));
  if (DATES.includes(type!)) return isMissing(value) ? null : String(value);
  if (isMissing(value)) return "";
  // "8:30" would come back from the server as "08:30", and look like somebody else's change
  if (type === "time") return String(toTimeOfDay(toServersTimeOfDay(value)));
  if (typeof value === "object") return JSON.stringify(value);
  if (typeof value === "string" && TEXTS.includes(type!)) return fitting(value, Number(length));
  return type === "reference" ? currentIdOf(wholeId(String(value))) : (value as SqlValue);
}

/**
 * Cuts a text to the length that the field takes. Nobody can type more, but mappings copy longer texts to fields that
 * no page shows, and the server would refuse the whole record. Ids stay whole: those of the device are longer than the
 * server's.
 */
function fitting(text: string, length: number): string {
  if (!isTooLong(text, length)) return text;
  return text.slice(0, length).replace(/[\uD800-\uDBFF]$/, ""); // not half a character
}

export function isTooLong(text: string, length = 0): boolean {
  return length > 0 && text.length > length && !isLocalId(text) && !(length > SHORT && JSON_TEXT.test(text));
}

/** Screens show no difference between an empty text, a missing value and an unset flag. */
function shownValue(value: SqlValue, type?: string | null): SqlValue {
  return isMissing(value) || (FLAGS.includes(type!) && value === "false") ? "" : value;
}

function isMissing(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}
