/**
 * By what records are sorted. One that was made on the device has no name before the org has numbered it, and gets a
 * number behind the others: it already stands there, and doesn't move once it was sent.
 */
export function numberedLast(field: string, value: unknown): unknown {
  return field === "Name" ? value || "\uffff" : value;
}
