import { flag, key, objectName, oneOf, table, text } from "./table.ts";

/** How records are looked up for reference fields. */
export const lookupTables = {
  SFNamedSearch: table("config", {
    search_sfid: key,
    object_name: objectName,
    /** "true" for one search per object. */
    is_default: flag,
    default_lookup_column: text,
    no_of_lookup_records: text,
  }),

  /** The fields that are searched and shown. */
  SFNamedSearchComponent: table("config", {
    named_search: text,
    field_name: text,
    search_object_field_type: oneOf("Search", "Result"),
    field_type: text,
    field_relationship_name: text,
    sequence: text,
  }),

  SFNamedSearchCriteria: table("config", {
    id: key,
    named_search: text,
    /** "SRCH_OBJECT" always applies, "SRCH_CRITERIA" is a filter that the technician may switch. */
    rule_type: oneOf("SRCH_OBJECT", "SRCH_CRITERIA"),
    name: text,
    /** In the server's query language. */
    parent_object_criteria: text,
    source_object_name: objectName,
    field_name: text,
    allow_override: flag,
    default_on: flag,
  }),
};
