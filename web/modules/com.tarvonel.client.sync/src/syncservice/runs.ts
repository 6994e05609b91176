import type { StepGroup, SyncType } from "../api.ts";

/** What a data sync sends, and then asks. A second pass repeats just these. */
export const UPLOAD: readonly StepGroup[] = [
  ["SuccessiveUpdates"],
  ["SyncPutDelete"],
  ["SyncPutInsert"],
  ["SyncPutUpdate"],
  ["OneCallSync"],
];

const DATA: readonly StepGroup[] = [["SyncInitServer", "PopulateIgnoreList"], ...UPLOAD, ["SyncFetchUpdatedRecords"]];

/** The steps of each type of run: one group after the other, the steps of a group side by side. */
export const RUNS: Partial<Record<SyncType, readonly StepGroup[]>> = {
  PREINITIAL: [["SyncLocalMetadata"]],
  INITIAL: [
    ["SyncInitServer"],
    ["SyncLocalMetadata"],
    ["SyncFailedRequestIds", "CleanUnwantedTableData", "PopulateIgnoreList"],
    ["SyncConfigDataInitial"],
    ["SyncSettings", "SyncGetPriceMetadata", "SyncRecordTypes"],
    ["SyncGetEvents"],
    ["SyncGetDownloadCriteria"],
    ["SyncGetAdvDownloadCriteria"],
    ["SyncLocalData"],
    ["SyncCleanUpSelect"],
  ],
  CONFIG: [
    ["SyncInitServer"],
    ["SyncConfigDataInitial"],
    ["SyncSettings", "SyncGetPriceMetadata", "SyncRecordTypes"],
    ["SyncLocalData"],
  ],
  ONECALLSYNC: DATA,
  INCREMENTAL: DATA,
  AGGRESSIVE: DATA,
  INCREMENTAL_AGGRESSIVE: DATA,
  INSERT_LOCAL_RECORDS: [["SyncPutInsert"], ["OneCallSync"]],
};
