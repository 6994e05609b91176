/** Turns stored records into the form that templates read: `$D.WO.Company__c.Name`, labels of picklists, formatted times. */
import { DatetimeUtil } from "#lib/datetimeutils";
import type {
  AliasData,
  SpecialField,
  TemplateField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { isAbsent, isRecord, type Members, type PicklistPair, textOf } from "../expressions/values.ts";
import { type FieldDescription, type FieldDescriptions, isReference } from "./field-descriptions.ts";
import type { AliasDetail } from "./template-details.ts";

/** The technician's formats for dates and times. */
export interface DisplayFormats {
  date: string;
  time: string;
}

const NUMBERS = ["int", "double", "currency", "percent"];

/** The records of an alias, as new objects: several stored records may share a related one. */
export function shapeRecords(
  { alias, fields }: AliasDetail,
  { Records: records, SpecialFields: times }: AliasData,
  descriptions: FieldDescriptions,
  formats: DisplayFormats,
): Members[] {
  const timesById = new Map(times?.map(({ Key, Value }) => [Key, Value]));
  return records.map((record) => {
    const shaped = withRelated(record, fields, descriptions, formats);
    for (const time of timesById.get(record.Id) ?? []) setTime(shaped, time, formats);
    return { ...readableFields(shaped, descriptions), aliasName: alias };
  });
}

/** Replaces the ids of related records with the records, and the values of picklists with pairs of value and label. */
function withRelated(
  stored: Members,
  fields: readonly TemplateField[],
  descriptions: FieldDescriptions,
  formats: DisplayFormats,
): Members {
  const record = { ...stored };
  const copies = new Map<string, Members>();
  for (const field of fields) {
    const { FN: name = "", RLN: relation = "", RFN: otherName = "" } = field;
    if (!field.ROBJ) {
      if (isPicklist(field.TYP)) record[name] = picklistPair(stored[name], descriptions[name], name, field.TYP);
      continue;
    }
    const source = stored[relation];
    if (!isRecord(source) || !stored[name]) {
      record[name] = null;
      continue;
    }
    const related = copies.get(relation) ?? { ...source };
    copies.set(relation, related);
    const further = field.ROBJ2 ? source[field.RLN2 ?? ""] : undefined;
    if (isRecord(further)) related[otherName] = inWriting(further[field.RFN2 ?? ""], field.RTYP2, formats);
    if (isPicklist(field.RTYP)) {
      const description = descriptions[name]?.[otherName] as FieldDescription | undefined;
      related[otherName] = picklistPair(source[otherName], description, otherName, field.RTYP);
    }
    related["Id"] = stored[name];
    record[name] = related;
    record[relation] = related;
  }
  return record;
}

function isPicklist(type?: string): boolean {
  return type === "picklist" || type === "multipicklist";
}

function picklistPair(
  stored: unknown,
  description: FieldDescription | undefined,
  name: string,
  type?: string,
): PicklistPair | undefined {
  if (!description) {
    console.warn(
      `__processPicklistValues: Skipp field ${name}, which does not exist in object description, possibly limited by security setting.`,
    );
    return undefined;
  }
  const value = textOf(stored);
  const parts = type === "multipicklist" ? value.split(";") : [value];
  const labelOf = (part: string) => description.picklistValues?.find((entry) => entry.value === part)?.label || part;
  return { value, label: parts.map(labelOf).join("; ") || value };
}

/** Formats a date or time of a record two references away, which comes as it is stored, in UTC. */
function inWriting(value: unknown, type: string | undefined, formats: DisplayFormats): unknown {
  if (type === "date") return writtenTime(value, type, formats);
  return type === "datetime" && value
    ? writtenTime(DatetimeUtil.convertToTimezone(textOf(value)), type, formats)
    : value;
}

function setTime(record: Members, { Key: key, Info: kind, Value: value }: SpecialField, formats: DisplayFormats): void {
  const [name = "", ...relation] = key.split(".").reverse();
  const holder = relation.length > 0 ? record[relation[0]!] : record;
  if (isRecord(holder)) holder[name] = writtenTime(value, kind, formats);
}

function writtenTime(value: unknown, kind: SpecialField["Info"], formats: DisplayFormats): string {
  const format = kind === "datetime" ? `${formats.date} ${formats.time}` : formats.date;
  return isAbsent(value) || value === "" ? "" : DatetimeUtil.getFormattedDatetime(textOf(value), format);
}

/** Empties the fields that the technician may not read, and those that the object doesn't have. */
function readableFields(record: Members, descriptions: FieldDescriptions | FieldDescription): Members {
  return Object.fromEntries(
    Object.entries(record).map(([name, value]) => {
      const description = descriptions[name] as FieldDescription | undefined;
      if (!description || description.accessible === false) return [name, ""];
      if (!isRecord(value) || !isReference(description)) return [name, calculable(value, description)];
      // even if the object isn't on the device, the names of its records are, and pages show them, too
      return [name, "Id" in description ? readableFields(value, description) : value];
    }),
  );
}

/** Turns stored text into numbers and booleans. Otherwise "1" + 1 would be "11", and "false" would be true. */
function calculable(value: unknown, { dataType, type = dataType }: FieldDescription): unknown {
  if (NUMBERS.includes(String(type))) return isAbsent(value) || value === "" ? null : Number(value);
  return type === "boolean" && value === "false" ? false : value;
}
