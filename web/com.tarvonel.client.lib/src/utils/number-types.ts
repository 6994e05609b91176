/** The types of fields that hold numbers. */
export const NUMBER_TYPES: readonly string[] = ["int", "double", "percent", "currency"];
