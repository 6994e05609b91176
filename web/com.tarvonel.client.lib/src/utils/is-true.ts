/** Whether a value means "yes", as records, settings and devices write it: true, "true" or "True". */
export function isTrue(value: unknown): boolean {
  return String(value).toLowerCase() === "true";
}
