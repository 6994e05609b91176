import type { TransactionRecord } from "../../impl/page-data.ts";
import type { Change } from "../../utils.ts";

/** The result of a save. Callers read the first three members; the others are for the save itself. */
export interface SaveState {
  /** Why nothing, or not everything, was saved. */
  error?: string;
  /** The header as it was saved, with its id. */
  data: TransactionRecord;
  processType?: string;
  objectName?: string;
  syncInsertRecords: Change[];
  syncUpdateRecords: Change[];
  syncDeleteRecords: Change[];
}
