/** Puts the configured searches together. All callers share the result and must not change it. */

import { packageField, packageFields, packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { registerJSCache, shareFromJSCache, writeToJSCache } from "../utils/cache/memory-cache.ts";
import { readObjectFromDBCache } from "../utils/cache/table-cache.ts";
import { type DescribedField, type ObjectDescribe, shareDescribe } from "../utils/meta-data/describes.ts";
import { isTableInDatabase } from "../utils/meta-data/object-maps.ts";
import { execQuery } from "../utils/query.ts";
import { selectFrom } from "../utils/statements.ts";
import type {
  ConfigurationRow,
  SearchDefinition,
  SearchEntry,
  SearchedObject,
  SearchFieldRow,
} from "./definition-format.ts";
import { logger } from "./logger.ts";
import { usableFields } from "./usable-fields.ts";

/** This cache is cleared when a new configuration arrives. */
const CACHE = "SearchDefinition";
/**
 * The same key serves both the stored cache and the memory cache.
 */
const STORED = "F1-DPXSEARCH-INFO";

/**
 * Keyed by the name in the describe itself. An object whose describe couldn't be read has no
 * entry, and that is how the later steps learn to leave it out.
 */
type Describes = ReadonlyMap<string, Readonly<ObjectDescribe>>;

/** Reloads the searches. Fails if they can't be read: an empty result would look as if no searches were configured. */
export async function readSearchDefinition(): Promise<Readonly<SearchDefinition>> {
  // A stored copy wins over the tables, so this also returns searches that were put together
  // earlier. Only buildSearchDefinition is sure to read the tables.
  const stored = await readObjectFromDBCache<SearchDefinition>(STORED);
  if (!stored) return buildSearchDefinition();
  logger().info("Search information found in cache");
  return keep(stored);
}

/** Builds the searches from their tables, even if the device has them in its cache. */
export async function buildSearchDefinition(): Promise<Readonly<SearchDefinition>> {
  // A failed read rejects before keep runs, so the searches already in memory stay in use.
  return keep(await createSearchDefinition());
}

/**
 * Makes a definition the one that later calls of getSearchDefinition share. It replaces what
 * memory held, but doesn't write to the stored cache.
 */
function keep(definition: SearchDefinition): Readonly<SearchDefinition> {
  registerJSCache(CACHE, 1);
  writeToJSCache(CACHE, STORED, definition);
  return definition;
}

/** Returns the searches from memory, or reads them first. */
export async function getSearchDefinition(): Promise<Readonly<SearchDefinition>> {
  // Registered here as well as in keep, because this lookup may be the first use of the cache.
  registerJSCache(CACHE, 1);
  return shareFromJSCache<SearchDefinition>(CACHE, STORED) ?? readSearchDefinition();
}

/** Finds a searched object with all its fields, including those that are searched but not shown. */
export async function findSearchedObject(objectId: string): Promise<Readonly<SearchedObject> | undefined> {
  // Looks through the finished definition, not the tables. An object that was left out while the
  // searches were built therefore gives undefined, just like an unknown id.
  const { lstSearchInfo } = await getSearchDefinition();
  return lstSearchInfo
    .flatMap(({ searchDetails }) => searchDetails)
    .find(({ objectDetails }) => objectDetails.Id === objectId);
}

async function createSearchDefinition(): Promise<SearchDefinition> {
  // The configuration has three levels: searches, the objects in each search, and the fields of
  // each object. Rows point to their parent by id, so each read has to wait for the ids from the
  // one before.
  const searches = await readRows("Tarvonel_Processes__c", "Rule_Type__c", ["SRCH_NAMED_SEARCH"], "Name__c");
  const objects = await readRows("Tarvonel_Processes__c", "Module__c", idsOf(searches), "Sequence__c");
  const fields = await readRows("Tarvonel_Config_Data__c", "Expression_Rule__c", idsOf(objects), "Sequence__c");
  // Fields may belong to another object than the one searched, so their objects are described too.
  // Without them, usableFields would find no describe for such a field and drop it.
  const describes = await describe([
    ...objects.map((object) => packageField(object, "Target_Object_Name__c")),
    ...fields.map((field) => packageField(field, "Object_Name2__c") || packageField(field, "Object_Name__c")),
  ]);
  const entries = searches.map((searchDef): SearchEntry => {
    // Filtering keeps the order of the query, so objects stay sorted by their sequence within each
    // search.
    const own = objects.filter((object) => packageField(object, "Module__c") === searchDef.Id);
    return { searchDef, searchDetails: own.flatMap((object) => assemble(object, fields, describes) ?? []) };
  });
  // Runs after the objects are assembled, since a search may lose its last object only there.
  return { lstSearchInfo: entries.filter(isUsable), stringMap: [] };
}

/**
 * Gives the rows whose column holds one of the values, in the given order. A missing table counts
 * as no rows, whereas a failing query rejects and so fails the whole build.
 */
function readRows(table: string, column: string, values: string[], order: string): PromiseLike<ConfigurationRow[]> {
  const name = packageName(table);
  if (!isTableInDatabase(name)) return Promise.resolve([]); // an org without searches
  const select = selectFrom<string>(name, { [packageName(column)]: values });
  return execQuery<ConfigurationRow>({ query: sql`${select} ORDER BY ${sqlName(packageName(order))}` });
}

function idsOf(rows: ConfigurationRow[]): string[] {
  return rows.map(({ Id }) => Id);
}

/** Reads the describes of the objects that the technician may see. */
async function describe(objectNames: (string | undefined)[]): Promise<Describes> {
  // Missing and empty names are dropped, and the set has each object described once, however many
  // fields refer to it.
  const names = new Set(objectNames.flatMap((name) => name || []));
  // Counts the describes still under way, for the log only. With three names, the messages end in
  // 2, 1 and 0, in whatever order the answers come.
  let open = names.size;
  const answers = await Promise.all(
    [...names].map(async (name) => {
      logger().info(`Describing => ${name}`);
      // Caught one by one, because a single rejection would make Promise.all fail and lose all
      // searches over one object.
      const answer = await shareDescribe(name).catch(() => undefined);
      logger().info(`Describing complete => ${name}, stack => ${--open}`);
      return answer;
    }),
  );
  return new Map(answers.flatMap((answer) => (answer ? [[answer.name, answer]] : [])));
}

/**
 * Joins an object's row with its describe and its usable fields. Returns undefined if there is no
 * describe or no field is left, and the caller then drops the object from its search.
 */
function assemble(
  row: ConfigurationRow,
  allFields: ConfigurationRow[],
  describes: Describes,
): SearchedObject | undefined {
  const target = describes.get(packageField(row, "Target_Object_Name__c") ?? "");
  if (!target) return undefined;
  const label = packageField(row, "Name__c") ?? "";
  const configured = allFields.filter((field) => packageField(field, "Expression_Rule__c") === row.Id);
  const fields = usableFields(configured, label, target, describes);
  if (fields.length === 0) return undefined;
  // If several fields are marked as name fields, the last one counts. describe in search-utils.ts
  // chooses in the same way, so both report the same field.
  const nameField = target.fields.findLast((field) => field.nameField);
  // the technician may have no access to any of the fields to show
  const isShown = fields.some((field) => packageField(field, "Search_Object_Field_Type__c") === "Result");
  // Comes after the check for an empty list, so the name alone never makes an object searchable.
  // The push is harmless to others because usableFields returns a new array each time.
  if (!isShown && nameField) fields.push(nameRow(row.Id, target.name, nameField));
  return {
    objectDetails: { ...row, objectApiName: target.name, objectNameField: nameField?.name },
    fields,
    fieldsLable: fields.map(({ Id, fldDescribe }) => ({
      key: fldDescribe.name,
      value: fldDescribe.label ?? fldDescribe.name,
      value1: Id,
    })),
    objectLable: label,
  };
}

/**
 * Makes a field row that has no counterpart in the configuration table. Its id derives from the
 * searched object's, so "a1" gives "a1 name", which stays the same from one build to the next.
 */
function nameRow(searchedObjectId: string, owner: string, fldDescribe: DescribedField): SearchFieldRow {
  const shown = packageFields({
    Field_Name__c: fldDescribe.name,
    Object_Name2__c: owner,
    Search_Object_Field_Type__c: "Result",
  });
  return { Id: `${searchedObjectId} name`, ...shown, fldDescribe };
}

/**
 * Together with assemble, this ensures that a newly built definition has at least one object in
 * each search and at least one field in each object.
 */
function isUsable({ searchDef, searchDetails }: SearchEntry): boolean {
  if (searchDetails.length > 0) return true;
  const name = packageField(searchDef, "Name__c");
  logger().error(`Major Error in Search: '${name}' had no valid search tabs and will be left out of UI`);
  return false;
}
