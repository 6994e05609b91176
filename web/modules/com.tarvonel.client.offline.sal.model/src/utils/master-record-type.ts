const MASTER = "012000000000000";

/** The record type of whatever has none. Technicians get its name in their language, as "Principal" in French. */
export function isMaster({ name, recordTypeId }: { name: string; recordTypeId: string }): boolean {
  return name === "Master" || recordTypeId.startsWith(MASTER);
}
