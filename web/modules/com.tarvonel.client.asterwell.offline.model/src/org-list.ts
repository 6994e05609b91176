/** Records of the org as a list shows them: references are found and shown by name. */
import { containing } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import type { FieldDescribes, Values } from "./requests.ts";

export interface OrgList {
  fields: string[];
  /** Any of them may hold the text. */
  searchFields?: string[];
  /** References are known by their describes. */
  fieldsDescribe?: FieldDescribes;
  text?: string;
}

/** What a query selects for the fields. */
export function columnsOf(list: OrgList): string[] {
  return list.fields.map((name) => columnOf(name, list));
}

/** Empty when nothing is looked for. */
export function holdsText(list: OrgList): string {
  const { text, searchFields = [] } = list;
  if (!text || searchFields.length === 0) return "";
  return `(${searchFields.map((name) => `${columnOf(name, list)} LIKE ${containing(text)}`).join(" OR ")})`;
}

export function shownValues(record: object, list: OrgList): Values {
  return Object.fromEntries(list.fields.map((name) => [name, valueAt(columnOf(name, list), record)]));
}

function columnOf(name: string, { fieldsDescribe }: OrgList): string {
  const { type, relationshipName } = fieldsDescribe?.[name] ?? {};
  return type === "reference" ? `${relationshipName}.Name` : name;
}

/** Of a record without that reference, nothing. */
function valueAt(column: string, record: object): Values[string] {
  return column
    .split(".")
    .reduce((value: unknown, member) => (value as Values | null | undefined)?.[member], record) as Values[string];
}
