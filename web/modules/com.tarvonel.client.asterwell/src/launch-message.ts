/**
 * Tells the explorer what to show or to sync. The messages come from the application that opens the explorer, or from the
 * explorer's own search.
 */
export interface LaunchMessage {
  action: "VIEW" | "SYNC";
  /** These three are for "SYNC", the others for "VIEW". */
  operation?: "INITIAL" | "INCREMENTAL" | "PURGE" | "INSERT_LOCAL_RECORDS";
  type?: "REQUEST" | "RESPONSE";
  data?: unknown;

  recordIds?: string[];
  object?: string;
  accountId?: string | null;
  /** The record from which the explorer was opened and, for a work order, its number. */
  recordID?: string;
  sourceRecordName?: string;
  /** Set by the explorer's own screens, since its window is already in front. */
  focused?: boolean;
}
