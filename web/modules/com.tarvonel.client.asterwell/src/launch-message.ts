/** What the explorer is told to show: by the application that opens it, or by its own search. */
export interface LaunchMessage {
  action: "VIEW" | "SYNC";
  /** Of "SYNC", and then with what it is about. */
  operation?: "INITIAL" | "INCREMENTAL" | "PURGE" | "INSERT_LOCAL_RECORDS";
  type?: "REQUEST" | "RESPONSE";
  data?: unknown;

  recordIds?: string[];
  object?: string;
  accountId?: string | null;
  /** The record from which the explorer was opened, and the number of a work order. */
  recordID?: string;
  sourceRecordName?: string;
  /** The explorer itself says so. */
  focused?: boolean;
}
