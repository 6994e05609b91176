/**
 * The value by which to sort records. A record made on the device has no name until the org numbers it. It will get a
 * number after all others, so it is placed last from the beginning, and doesn't move when it is sent.
 */
export function numberedLast(field: string, value: unknown): unknown {
  return field === "Name" ? value || "\uffff" : value;
}
