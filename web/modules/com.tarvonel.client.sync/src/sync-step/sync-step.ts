import { KLOR } from "#lib/utils";
import { StepAttachmentFiles } from "./attachment-files.ts";
import { takeCallbacks } from "./callbacks.ts";
import { replyWith, type ServiceData } from "./service-data.ts";
import type { TrunkInfo } from "./user-info.ts";

/**
 * The base of every step of a sync. What goes wrong in a step shows days later, on somebody's device, so:
 *
 * - Leave no work unawaited: pass it to `_track`. The next steps begin once everything that this one has counted is done.
 * - Conclude nothing from a failed read. "Could not be read" isn't "isn't there", and deletes, replaces and skips nothing.
 * - Write together what belongs together, in one transaction. What is written alone has to be right if nothing follows.
 * - Expect to be broken off at any `await`, by the technician, the power or the server. The next sync has to make up for it.
 * - Say nothing to the technician. They may be with a customer: the run tells them at its end, or asks about a conflict.
 *
 * The class is built in layers, each in a file of its own that extends the one before: the step's life, requests to the device
 * and the server, describes, records, the change log, tables, the technician, files. A method that needs members of a later
 * layer says so by its type of `this`.
 */
export class SyncStep extends StepAttachmentFiles {}

takeCallbacks(SyncStep, [
  "cleanUp",
  "getIsFieldMergeEnabled",
  "getUserInfo",
  "_checkConnectivity",
  "_commonSyncObjectRecords",
  "_commonSyncObjectRecordsWithInternalBatching",
  "_convertTempTables",
  "_createIndexForTable",
  "_createSObjectTempTable",
  "_createTable",
  "_createTempTable",
  "_deleteRecentItems",
  "_deleteRecord",
  "_deleteRecordById",
  "_deleteSyncConflict",
  "_deleteSyncRecord",
  "_deleteWebserviceActionsLog",
  "_describeLayoutsBatch",
  "__describeLayoutsBatchInternal",
  "_describeObject",
  "_downloadAttachment",
  "_downloadAttachments",
  "_downloadAttachmentsArray",
  "_downloadAttachmentsOptimized",
  "_downloadAttachmentsUpsert",
  "_ensureSObjectTableExists",
  "_ensureSObjectTempTableExists",
  "_ensureTableExists",
  "_ensureTempTableExists",
  "_filterGetUpdateObjectReqs",
  "_flushRecordNames",
  "_getCache",
  "_getLastSyncTime",
  "_getObjectDescribe",
  "_getRecords",
  "_getRecordsByIds",
  "_getSyncConflicts",
  "_getSyncRecordResults",
  "_getSyncRecords",
  "_insertMetadata",
  "_insertRecord",
  "_insertRecordIncremental",
  "_insertReplaceRecord",
  "_insertReplaceRecordIncremental",
  "_insertUpdateAttachmentMetadata",
  "_insertUpdateSyncRecord",
  "_oneCallUpgradeSchemaTable",
  "_processDownloadAttachment",
  "_processTXFetchResult",
  "_refreshRecordsFromServer",
  "_setTempCache",
  "_updateRecord",
  "_updateRecordIncremental",
  "_upgradeSchemaTable",
]);
takeCallbacks(SyncStep, ["_getRecord"], (row?: object) => [row ? [row] : []]);
takeCallbacks(SyncStep, ["_describeObjectByName", "_describeObjectByKeyPrefix"], (describe, asked) => [
  asked,
  describe,
]);
takeCallbacks(SyncStep, ["_getUserTrunkInfo"], (member?: TrunkInfo) => [member?.id, member?.address ?? {}]);
takeCallbacks(SyncStep, ["_commonSyncObjectRecordBatch"], (found: ServiceData, objectName, _ids, action) => {
  return [found && replyWith(found), action, objectName];
});

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncEvent", SyncStep);
