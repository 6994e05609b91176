/**
 * What each sync does, step by step.
 *
 * The names are those of the steps' classes. Their files are in the folders `configuration`, `download`, `upload`,
 * `attachments`, `prices`, `purge`, `installed-base`, and `steps` for the rest. A new step extends `SyncStep`, is added to the
 * package "com.tarvonel.client.sync.api", and gets its place here.
 */
import type { StepGroup, SyncType } from "./api.ts";

/** Sends the technician's work, and asks what others have done. A data sync may repeat these steps in further passes. */
export const UPLOAD: readonly StepGroup[] = [
  ["SuccessiveUpdates"],
  ["SyncFetchUntoldChanges"], // everything that will go up is in the log only now
  ["SyncPutDelete"],
  ["SyncPutInsert"],
  ["SyncPutUpdate"],
  ["OneCallSync"],
];

/** Brings the settings and the tables for the installed base. */
const INSTALLED_BASE: readonly StepGroup[] = [
  ["GrvUserConfiguration"],
  ["SyncGrvSettingsLocalDb"],
  ["GrvObjectDescribeInitial"],
  ["GrvObjectDescribeForDependentPickListInitial"],
];

/** First come the uploaded records as the server has completed them, then the changes of others. */
const dataSync = (prices: string): StepGroup[] => [
  ["SyncInitServer", "PopulateIgnoreList"],
  ["InsertExternalLocalRecords"],
  ...UPLOAD,
  ["SyncFetchUpdatedRecords"],
  ["SyncGetAdvDownloadCriteriaIncremental"],
  ["UpdateTarvonelEvents"], // until then appointments lack their orders, even while the run waits for a connection
  [prices],
  ["SyncChecklistIncremental"],
  ["SyncGrvSettingsLocalDb"],
  ["GrvFirstLevelLocationDataIncremental"],
  ["GrvDataIncremental"],
  ["GrvDeletedGearlensData"],
  ["SyncGrvGetLocalTopLevelIbs"],
  ["GrvProductAttributeDataIncremental", "GrvIBAttributeDataInitialIncremental"],
  ["GrvIBAttributeDataOfNewIbs"],
  ["SyncLeftBehindMachines"], // by now all parts that others have built in are here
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
