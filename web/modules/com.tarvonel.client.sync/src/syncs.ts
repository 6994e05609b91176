import type { StepGroup, SyncType } from "./api.ts";

/** What a data sync sends, and then asks. A second pass repeats just these. */
export const UPLOAD: readonly StepGroup[] = [
  ["SuccessiveUpdates"],
  ["SyncFetchUntoldChanges"], // only now is everything in the log that will go up
  ["SyncPutDelete"],
  ["SyncPutInsert"],
  ["SyncPutUpdate"],
  ["OneCallSync"],
];

/** What the technician's company does with the installed base, and the tables for it. */
const INSTALLED_BASE: readonly StepGroup[] = [
  ["GrvUserConfiguration"],
  ["SyncGrvSettingsLocalDb"],
  ["GrvObjectDescribeInitial"],
  ["GrvObjectDescribeForDependentPickListInitial"],
];

/** What is uploaded comes back with what the server has computed; then come the changes of others. */
const dataSync = (prices: string): StepGroup[] => [
  ["SyncInitServer", "PopulateIgnoreList"],
  ["InsertExternalLocalRecords"],
  ...UPLOAD,
  ["SyncFetchUpdatedRecords"],
  ["SyncGetAdvDownloadCriteriaIncremental"],
  ["UpdateTarvonelEvents"], // appointments lack their orders until then, also while the run waits for a connection
  [prices],
  ["SyncChecklistIncremental"],
  ["SyncGrvSettingsLocalDb"],
  ["GrvFirstLevelLocationDataIncremental"],
  ["GrvDataIncremental"],
  ["GrvDeletedGearlensData"],
  ["SyncGrvGetLocalTopLevelIbs"],
  ["GrvProductAttributeDataIncremental", "GrvIBAttributeDataInitialIncremental"],
  ["GrvIBAttributeDataOfNewIbs"],
  ["SyncLeftBehindMachines"], // only now is everything here that others have built in
];

/** The steps of each type of run: one group after the other, the steps of a group side by side. */
export const SYNCS: Partial<Record<SyncType, readonly StepGroup[]>> = {
  PREINITIAL: [["SyncLocalMetadata"]],
  INITIAL: [
    ["SyncInitServer"],
    ["SyncLocalMetadata"],
    ["SyncFailedRequestIds", "CleanUnwantedTableData", "PopulateIgnoreList"],
    ["SyncConfigDataInitial"],
    ["SyncSettings", "SyncGetPriceMetadata", "SyncRecordTypes"],
    ...INSTALLED_BASE,
    ["SyncGetEvents"],
    ["SyncGetDownloadCriteria"],
    ["SyncGetAdvDownloadCriteria"],
    ["SyncGetPriceData"],
    ["SyncGetChecklistData", "PopulateTarvonelProcessForChecklist"],
    ["GrvFirstLevelLocationDataInitial"],
    ["GrvDataInitial"],
    ["SyncGrvGetLocalTopLevelIbs"],
    ["GrvProductAttributeDataInitial", "GrvIBAttributeDataInitial"],
    ["SyncLocalData"],
    ["UpdateTarvonelEventsInitial"],
    ["SyncCleanUpSelect"],
    ["SyncAttachmentsConfig"],
  ],
  CONFIG: [
    ["SyncInitServer"],
    ["SyncConfigDataInitial"],
    ["SyncSettings", "SyncGetPriceMetadata", "SyncRecordTypes"],
    ...INSTALLED_BASE,
    ["PopulateTarvonelProcessForChecklist"],
    ["SyncLocalData"],
    ["SyncGetNewObjects"],
    ["SyncGetNewEvents"],
    ["SyncGetNewObjectsByAdvCriteria"],
    ["SyncGetNewChecklists"],
    ["SyncAttachmentsConfig"],
  ],
  ONECALLSYNC: dataSync("SyncGetPriceDataIncremental"),
  INCREMENTAL: dataSync("SyncGetPriceDataIncremental"),
  AGGRESSIVE: dataSync("SyncGetPriceDataIncrementalAggressive"),
  INCREMENTAL_AGGRESSIVE: dataSync("SyncGetPriceDataIncrementalAggressive"),
  CONFIG_SYNC_REMINDER: [["SyncConfigReminder"]],
  LOCATION: [["SyncLocationData"]],
  INSERT_LOCAL_RECORDS: [["SuccessiveUpdates"], ["SyncPutInsert"], ["OneCallSync"], ["InsertExternalLocalRecords"]],
  PURGE: [
    ["SyncInitServer"],
    ["SyncGetEventsPurge"],
    ["SyncGetDownloadCriteriaPurge"],
    ["SyncGetAdvDownloadCriteriaPurge"],
    ["SyncGetPriceDataPurge"],
    ["GrvDataPurge"],
    ["SyncCleanUpSelect"],
    ["DataPurge"],
  ],
};
