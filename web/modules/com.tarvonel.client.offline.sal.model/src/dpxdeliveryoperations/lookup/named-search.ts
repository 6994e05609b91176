import { type Outcome, withFallback } from "#lib/utils";
import type { Row, TableName } from "../../tables.ts";
import { fieldNamed } from "../../utils/meta-data/describes.ts";
import { getNameField } from "../../utils/meta-data/object-maps.ts";
import { type Conditions, selectFrom } from "../../utils/statements.ts";
import type { DescribedField } from "../../utils.ts";
import { logger } from "../logger.ts";
import type { LookupQuestion } from "../lookup.ts";
import { readOrRetry } from "../query.ts";

/** How the records of an object are looked up. */
export interface NamedSearch {
  /** The field that represents a chosen record. */
  defaultColumn: string;
  /** How many records are shown at most. */
  limit: string | number;
  shown: SearchField[];
  /**
   * All fields to read: the shown ones, the one that represents a chosen record, and those that a choice copies to the
   * page.
   */
  brought: SearchField[];
  searched: SearchField[];
  filters: Row<"SFNamedSearchCriteria">[];
}

type ConfiguredSearch = Omit<NamedSearch, "brought">;
type Component = Row<"SFNamedSearchComponent">;

export interface SearchField extends Pick<Component, "field_type" | "field_relationship_name" | "sequence"> {
  field: DescribedField;
}

/** Finds the search that the question names, or else the object's default. Without either, records are searched by name. */
export async function findNamedSearch(
  { LookupRecordId, ObjectName, formFillFields = [] }: LookupQuestion,
  fields: readonly DescribedField[],
): Promise<NamedSearch | undefined> {
  const id = LookupRecordId || (await findDefaultSearch(ObjectName));
  const search = id ? await readNamedSearch(id, ObjectName, fields) : searchByName(ObjectName, fields);
  if (!search) return undefined;
  // the default column shows the chosen record, and the others are copied to the page
  const needed = [...formFillFields, search.defaultColumn];
  const copied = fields.filter((field) => {
    return needed.includes(field.name) && !search.shown.some((shown) => shown.field === field);
  });
  return {
    ...search,
    // the technician may have no access to any of the searched fields
    searched: search.searched.length > 0 ? search.searched : nameFieldIn(ObjectName, fields),
    brought: [...search.shown, ...copied.map(toSearchField)],
  };
}

function toSearchField(field: DescribedField): SearchField {
  const { type, relationshipName } = field;
  return {
    field,
    field_type: type?.toUpperCase() ?? "",
    field_relationship_name: relationshipName ?? "",
    sequence: "",
  };
}

function searchByName(ObjectName: string, fields: readonly DescribedField[]): ConfiguredSearch {
  logger().error(`CONFIGURATION WARNING: There is neither a configured nor default LookupConfig for ${ObjectName}`);
  const names = nameFieldIn(ObjectName, fields);
  return { defaultColumn: getNameField(ObjectName), limit: 10, shown: names, searched: names, filters: [] };
}

function nameFieldIn(ObjectName: string, fields: readonly DescribedField[]): SearchField[] {
  return fields
    .filter(({ name }) => name === getNameField(ObjectName))
    .map((field) => ({ field, field_type: "", field_relationship_name: "", sequence: "1.0000" }));
}

async function findDefaultSearch(objectName: string): Promise<string | undefined> {
  const reading = read("SFNamedSearch", { object_name: objectName, is_default: "true" });
  const [search] = await withFallback(reading, () => []);
  return search?.search_sfid;
}

async function readNamedSearch(
  id: string,
  objectName: string,
  fields: readonly DescribedField[],
): Promise<ConfiguredSearch | undefined> {
  try {
    const [[search], components, filters] = await Promise.all([
      read("SFNamedSearch", { search_sfid: id }),
      read("SFNamedSearchComponent", { named_search: id }),
      read("SFNamedSearchCriteria", { named_search: id }), // without the filters, it would find too much
    ]);
    if (search && components.length > 0) {
      return {
        defaultColumn: fieldNamed(fields, search.default_lookup_column)?.name ?? search.default_lookup_column,
        limit: Number.parseInt(search.no_of_lookup_records, 10) > 0 ? search.no_of_lookup_records : 10,
        ...searchFields(components, fields),
        filters,
      };
    }
    logger().info("Could not fetch lookupdef, NamedSearch table might be empty");
    // the office has deleted the search, or hasn't given it any fields yet: search by name instead
    return { ...searchByName(objectName, fields), filters };
  } catch {
    logger().info("No lookup data, NamedSearchComponent table might be empty");
  }
  return undefined;
}

function searchFields(
  components: Component[],
  fields: readonly DescribedField[],
): Pick<NamedSearch, "shown" | "searched"> {
  const known = components.flatMap((component) => {
    const field = fieldNamed(fields, component.field_name);
    if (field) return { ...component, field };
    const name = component.field_name;
    logger().error(`Minor Error: Lookup Config uses field '${name}' which is not available to this user`);
    return [];
  });
  const ofUse = (use: Component["search_object_field_type"]) => {
    const used = known.filter((each) => each.search_object_field_type === use);
    return used.filter(({ field }, index) => used.findIndex((other) => other.field === field) === index);
  };
  return { shown: ofUse("Result"), searched: ofUse("Search") };
}

function read<Table extends TableName>(table: Table, where: Conditions<Table>): Outcome<Row<Table>[]> {
  return readOrRetry<Row<Table>>({ query: selectFrom(table, where) });
}
