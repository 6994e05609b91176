/**
 * The value to sort records by. One that was made on the device has no name until the org has numbered it. It then gets
 * a number after all others, so it stands there from the beginning and doesn't move when it is sent.
 */
export function numberedLast(field: string, value: unknown): unknown {
  return field === "Name" ? value || "\uffff" : value;
}
