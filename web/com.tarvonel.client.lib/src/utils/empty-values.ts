/**
 * Whether a value is empty, in any of the ways in which records, editors and formulas write that. Zero and false aren't empty.
 */
export function isEmpty(value: unknown): value is null | undefined | "" {
  return value === undefined || value === null || value === "";
}
