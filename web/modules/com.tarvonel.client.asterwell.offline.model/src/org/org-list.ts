/** Records of the org as a list shows them. References are searched and shown by name. */

import { NUMBER_TYPES } from "#lib/utils";
import { getNameField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { containing } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import type { FieldDescribes, Values } from "../requests.ts";

export interface OrgList {
  fields: string[];
  /** The text may be in any of these fields. Without any, the name is searched. */
  searchFields?: string[];
  /** Needed to recognise references. */
  fieldsDescribe?: FieldDescribes;
  text?: string;
}

/** The columns that a query selects for the fields. */
export function columnsOf(list: OrgList): string[] {
  return list.fields.flatMap((name) => columnOf(name, list) ?? []);
}

/** The condition of the org's query for the text that is looked for. Empty if there is none. */
export function holdsText(list: OrgList): string {
  const { text, searchFields = [] } = list;
  if (!text) return "";
  const texts = searchFields.filter((name) => canHoldText(name, list));
  const columns = (texts.length > 0 ? texts : ["Name"]).map((name) => columnOf(name, list)!);
  return `(${columns.map((column) => `${column} LIKE ${containing(text)}`).join(" OR ")})`;
}

const NO_TEXTS = [...NUMBER_TYPES, "id", "boolean", "date", "datetime", "time", "multipicklist"];

/** Whether the field can be searched for a text. The org would refuse the whole query if one can't. */
function canHoldText(name: string, list: OrgList): boolean {
  const describe = list.fieldsDescribe?.[name];
  const canBeAsked = describe?.["filterable"] !== false && columnOf(name, list) !== undefined;
  return canBeAsked && !NO_TEXTS.includes(describe?.type ?? "");
}

/** The values by the labels of their fields, as other modules read them, and by their names, since two may have one label. */
export function shownValues(record: object, list: OrgList): Values {
  const named = list.fields.map((name) => [name, valueAt(columnOf(name, list) ?? "", record)] as const);
  const labelled = named.map(([name, value]) => [list.fieldsDescribe?.[name]?.label ?? name, value] as const);
  return Object.fromEntries([...labelled, ...named]);
}

/**
 * Undefined for a reference to records that the technician may not see, since the org doesn't tell the name of the relationship
 * either.
 */
function columnOf(name: string, { fieldsDescribe }: OrgList): string | undefined {
  const { type, relationshipName, referenceTo } = fieldsDescribe?.[name] ?? {};
  if (type !== "reference") return name;
  return relationshipName ? `${relationshipName}.${getNameField(referenceTo?.[0] ?? "")}` : undefined;
}

/** Undefined if the record's reference is empty. */
function valueAt(column: string, record: object): Values[string] {
  return column
    .split(".")
    .reduce((value: unknown, member) => (value as Values | null | undefined)?.[member], record) as Values[string];
}
