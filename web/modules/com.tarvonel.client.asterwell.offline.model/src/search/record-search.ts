import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { searchInstalledBase } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/installed-base-search";
import { compareNames, inAlphabet } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/alphabetical-order";
import { getNameField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { literally, matchesTyped } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/text-patterns";
import { changeLog } from "../edits/change-log.ts";
import { explorer } from "../explorer.ts";
import { readRows } from "../read-rows.ts";
import type { FieldDescribes, Values } from "../requests.ts";

export interface RecordSearch {
  objectName: string;
  /** The fields to show. A reference shows the name of its record. */
  fields: string[];
  /** The text may be in any of these fields. Without any, the name is searched. */
  searchFields?: string[];
  /** Needed to recognise references. */
  fieldsDescribe?: FieldDescribes;
  text?: string;
  /** The id to look for if there is no text. */
  id?: string;
}

/** Fields that a machine takes over from its product. Each id gets a column of its own, besides the name. */
const PASSED_ON = ["CategoryId__c", "DeviceType2__c", "Brand2__c"];

/** Finds records by name, and sorts them by name. */
export function searchDevice(search: RecordSearch): PromiseLike<Values[]> {
  return readRows<Values>(statementFor(search));
}

/** Adds the records that only Ferrodesk has. */
export async function addFromFerrodesk(own: Values[], search: RecordSearch): Promise<Values[]> {
  if (explorer().isAppEmbedded()) return own;
  const others = (await searchInstalledBase(statementFor(search), search.objectName)) as Values[];
  const known = new Set(own.map(({ Id }) => Id));
  return [...own, ...others.filter(({ Id }) => !known.has(Id))];
}

export function byName({ Name: a }: Values, { Name: b }: Values): number {
  return compareNames(String(a ?? ""), String(b ?? ""));
}

function statementFor(search: RecordSearch): Sql {
  const { objectName, fields, fieldsDescribe = {} } = search;
  const columns = [
    ...fields.map(
      (name) => sql`${isReference(name, search) ? nameBehind(name) : own(name, search)} AS ${sqlName(name)}`,
    ),
    ...PASSED_ON.filter((name) => fieldsDescribe[name]).map(
      (name) => sql`p.${sqlName(name)} AS ${sqlName(`${name}__id`)}`,
    ),
  ];
  return sql`SELECT ${columns} FROM ${sqlName(objectName)} AS p WHERE ${conditionOf(search)}
    ORDER BY ${inAlphabet(own("Name", search))} LIMIT ${explorer().getSearchResultsLimit()}`;
}

function conditionOf(search: RecordSearch): Sql {
  const { text, id, searchFields } = search;
  if (!text) return id ? sql`p.Id IN (${changeLog().allIdsOf(id)})` : sql`1`;
  const holdsText = (column: Sql) => matchesTyped(column, `%${literally(text)}%`);
  const conditions = (searchFields?.length ? searchFields : ["Name"]).map((name) => {
    if (!isReference(name, search)) return holdsText(own(name, search));
    return sql`p.${sqlName(name)} IN (SELECT Id FROM SFRecordName WHERE ${holdsText(sql`Name`)})`;
  });
  return sql`(${joined(conditions, " OR ")})`;
}

function isReference(name: string, { fieldsDescribe }: RecordSearch): boolean {
  return fieldsDescribe?.[name]?.type === "reference";
}

/** In some objects, the name is in another field than "Name". */
function own(name: string, { objectName }: RecordSearch): Sql {
  return sql`p.${sqlName(name === "Name" ? getNameField(objectName) : name)}`;
}

function nameBehind(reference: string): Sql {
  return sql`(SELECT Name FROM SFRecordName WHERE Id = p.${sqlName(reference)})`;
}
