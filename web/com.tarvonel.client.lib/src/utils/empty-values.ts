/** No value in any of the ways in which records, editors and formulas say so. A zero and "false" are values. */
export function isEmpty(value: unknown): value is null | undefined | "" {
  return value === undefined || value === null || value === "";
}
