import type { Rows } from "#org/configuration/row";
import { findObject } from "#org/crm/objects";
import { readData } from "#org/data-files";

/** How to find the records that a field can refer to. */
interface Search {
  object: string;
  default?: boolean;
  limit: number;
  looksIn: string[];
  shows: string[];
  filters?: Record<string, Filter>;
}

interface Filter {
  /** Whether the filter always applies, without being chosen. */
  always?: boolean;
  name?: string;
  condition: string;
  /** With these, the condition is for records of the object `among`, and the search finds what they name in the field `by`. */
  among?: string;
  by?: string;
}

const searches = Object.entries(readData<Record<string, Search>>("configuration/lookups"));

/** The object's search for fields that name none themselves. */
export function searchFor(object: string): string | undefined {
  return searches.find(([, search]) => search.object === object && search.default)?.[0];
}

export function searchRows(): Rows<"SFNamedSearch"> {
  return searches.map(([search_sfid, { object, limit, default: isDefault = false }]) => ({
    search_sfid,
    object_name: object,
    is_default: isDefault ? "true" : "false",
    default_lookup_column: findObject(object)!.nameField,
    no_of_lookup_records: String(limit),
  }));
}

export function searchFieldRows(): Rows<"SFNamedSearchComponent"> {
  return searches.flatMap(([named_search, { object, looksIn, shows }]) => {
    const rows = (use: "Search" | "Result", names: string[]) =>
      names.map((field_name, at) => {
        const { type, relationshipName } = findObject(object)!.field(field_name)!;
        return {
          named_search,
          field_name,
          search_object_field_type: use,
          field_type: type.toUpperCase(),
          field_relationship_name: relationshipName ?? "",
          sequence: `${at + 1}.0000`,
        };
      });
    return [...rows("Search", looksIn), ...rows("Result", shows)];
  });
}

export function searchFilterRows(): Rows<"SFNamedSearchCriteria"> {
  return searches.flatMap(([named_search, { filters = {} }]) =>
    Object.entries(filters).map(([id, { always, name, condition, among, by }]) => ({
      id,
      named_search,
      rule_type: always ? "SRCH_OBJECT" : "SRCH_CRITERIA",
      name,
      parent_object_criteria: condition,
      source_object_name: among,
      field_name: by,
      allow_override: always ? "" : "true",
      default_on: always ? "" : "false",
    })),
  );
}
