import { sqlLiteral } from "#lib/utils/sql-literal";

/** Writes down what the org has against a record, in place of what it had before. */
export function refusal(recordId: string, objectName: string, message: string): string {
  return conflict({ Id: recordId, ObjectName: objectName, Type: "error", Message: message, Action: "" });
}

/** The same for a change of a known record. Where others have changed it meanwhile, the technician decides; else it is tried again. */
export function refusedChange(recordId: string, objectName: string, message: string): string {
  const common = { Id: recordId, ObjectName: objectName };
  return message === "LMD conflict"
    ? conflict({ ...common, Type: "conflict", Message: "Conflict: Record modified online", Action: "" })
    : conflict({ ...common, Type: "error", Message: message, Action: "CLIENT_OVERRIDE" });
}

function conflict(values: Record<string, string>): string {
  const row = { ...values, CreatedDate: new Date().toISOString() };
  return `INSERT OR REPLACE INTO ClientSyncConflict (${Object.keys(row)}) VALUES (${sqlLiteral(Object.values(row))})`;
}
