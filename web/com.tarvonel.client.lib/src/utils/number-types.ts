/** The types of fields that hold numbers. The type that the org calls "int" is an "INTEGER" in configured searches. */
export const NUMBER_TYPES: readonly string[] = ["int", "integer", "double", "percent", "currency"];
