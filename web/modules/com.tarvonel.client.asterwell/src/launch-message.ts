/** What the explorer is told to show: by the application that opens it, or by its own search. */
export interface LaunchMessage {
  action: "VIEW" | "SYNC";
  /** These three belong to "SYNC", and the others to "VIEW". */
  operation?: "INITIAL" | "INCREMENTAL" | "PURGE" | "INSERT_LOCAL_RECORDS";
  type?: "REQUEST" | "RESPONSE";
  data?: unknown;

  recordIds?: string[];
  object?: string;
  accountId?: string | null;
  /** The record from which the explorer was opened, and the number of a work order. */
  recordID?: string;
  sourceRecordName?: string;
  /** Set by the explorer's own screens, whose window is in front already. */
  focused?: boolean;
}
