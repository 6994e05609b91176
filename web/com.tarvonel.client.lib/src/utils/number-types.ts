/**
 * The types of fields that hold numbers. What the org calls "int" in its descriptions of objects is an "INTEGER" in configured
 * searches.
 */
export const NUMBER_TYPES: readonly string[] = ["int", "integer", "double", "percent", "currency"];
