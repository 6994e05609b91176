import { DatetimeUtil } from "#lib/datetimeutils";
import type { NamedField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import type { FieldDescribes } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { explorerSync } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import type { FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";
import { choicesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils/choices";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { inOwnSigns } from "#toolkit/fields/number-format";
import type { Column } from "#toolkit/toolkit";

/** The fields of a search, and the columns for its results. */
export interface FoundRecords {
  /** The plural label of the object. */
  title: string;
  fields: string[];
  searchFields: string[];
  fieldsDescribe: FieldDescribes;
  columns: Column[];
}

/** Leaves out fields that the device doesn't know, since a search in them would find nothing. The name stands in for all. */
export async function foundRecordsOf(
  objectName: string,
  shown: readonly NamedField[],
  searched: readonly NamedField[],
): Promise<FoundRecords> {
  const describe = await explorerSync().getSObjectInfo(objectName);
  const known = new Map<string, FieldDescribe>([["name", { name: "Name", label: "Name" }]]);
  for (const field of describe?.fields ?? []) known.set(field.name.toLowerCase(), field);
  const describesOf = (fields: readonly NamedField[]) => {
    const usable = fields.flatMap(({ name }) => known.get(name?.toLowerCase()) ?? []);
    return new Set(usable.length > 0 ? usable : [known.get("name")!]);
  };
  const columns = [...describesOf(shown)].filter(({ name }) => name !== "Id");
  return {
    title: String(describe?.["labelPlural"] ?? describe?.label ?? objectName),
    fields: [...new Set(["Id", "Name", ...columns.map(({ name }) => name)])],
    searchFields: [...describesOf(searched)].map(({ name }) => name),
    fieldsDescribe: Object.fromEntries([...known.values()].map((field) => [field.name, field])),
    columns: columns.map((field) => ({
      text: field.label ?? field.name,
      dataIndex: field.name,
      minWidth: 175,
      flex: field.name === "Name" ? 2 : 1,
      renderer: readableValues(field),
    })),
  };
}

/**
 * Choices are shown with their labels in the technician's language, dates and numbers in the technician's format, and times by the
 * technician's clock.
 */
export function readableValues(field: FieldDescribe): (value: unknown) => unknown {
  if (field.type === "boolean") return yesOrNo;
  const choices = choicesOf({ fldDescribe: field as DescribedField });
  const labels = new Map(choices.map(({ value, label }) => [value, label]));
  const labelOf = (choice: string) => labels.get(choice) ?? choice;
  const read: Record<string, ((text: string) => string) | undefined> = {
    date: (day) => DatetimeUtil.getFormattedDatetime(day, DatetimeUtil.getDefaultDateFormat()),
    datetime: (time) => DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(time)),
    double: inOwnSigns,
    currency: inOwnSigns,
    percent: inOwnSigns,
    picklist: labelOf,
    multipicklist: (chosen) => chosen.split(";").map(labelOf).join(";"),
  };
  const readable = read[field.type ?? ""];
  return (value) => (value && readable ? readable(String(value)) : value);
}

/** Empty if the record has no value for the box. */
export function yesOrNo(value: unknown): string {
  return value === null || value === undefined ? "" : translateWords(String(value) === "true" ? "YES" : "NO");
}
