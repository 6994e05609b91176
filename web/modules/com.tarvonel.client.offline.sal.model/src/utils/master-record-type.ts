const MASTER = "012000000000000";

/** Whether this is the type of records that have no real record type. Its name is translated, to "Principal" in French. */
export function isMaster({ name, recordTypeId }: { name: string; recordTypeId: string }): boolean {
  return name === "Master" || recordTypeId.startsWith(MASTER);
}
