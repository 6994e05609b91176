/**
 * The names by which steps of offices' modules call what this folder does. Each line says whether the caller may pass a
 * callback, too. Our own code doesn't see these names: it calls the functions themselves.
 */
import { Deferred, type Outcome } from "#lib/utils";
import { hasConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { ServerReply, ServerRequest } from "../api.ts";
import { toStoredTime, toStoredValues } from "../sqlschema.ts";
import * as files from "./attachment-files.ts";
import { type Told, takingCallbacks } from "./callbacks.ts";
import * as log from "./change-log.ts";
import * as records from "./described-records.ts";
import type { Listener } from "./device-requests.ts";
import * as device from "./device-requests.ts";
import * as describes from "./object-describes.ts";
import { countRecords } from "./record-counts.ts";
import * as downloads from "./record-downloads.ts";
import * as names from "./record-names.ts";
import * as writes from "./record-writes.ts";
import { refreshRecords } from "./server-changes.ts";
import * as server from "./server-requests.ts";
import { replyWith, type ServiceData, serviceDataToObject } from "./service-data.ts";
import type { SyncStep } from "./sync-step.ts";
import * as times from "./sync-times.ts";
import * as tables from "./tables.ts";
import * as timeLogs from "./time-logs.ts";
import * as user from "./user-info.ts";

/**
 * The values are never[] so that functions with quite different parameter lists fit this one type.
 * The price is that the compiler doesn't check the values that reach them; only the step in first
 * place is fixed.
 */
type Operation = (step: SyncStep, ...values: never[]) => unknown;
/**
 * Here the step is the `this` of the call and not one of the values: step._getRecord(name, id) has
 * two values where tryToReadRecord has three parameters.
 */
type Method = (this: SyncStep, ...values: unknown[]) => unknown;

/** Passes everything on as it is. */
function plain(operation: Operation): Method {
  // This has to be a `function`: an arrow function has no `this` of its own, so the step on which
  // the method is called would be lost.
  return function (...values) {
    // Values that the caller leaves out stay undefined, and the result goes back untouched:
    // step._initSQLServiceRequest({ query }) becomes trySql(step, { query }) without a listener,
    // and the caller gets the very outcome that trySql returns.
    return operation(this, ...(values as never[]));
  };
}

/** Takes a callback among its values, or answers with a deferred. */
function calling(operation: Operation, told?: Told): Method {
  // `told` turns an answer into the arguments of the callback. It gets the answer first and then
  // the values of the call: for _describeObjectByName("Account") that is (describe, "Account"),
  // and it returns ["Account", describe]. The operation goes through `plain` first because the
  // wrapped function has to find the step in `this`.
  return takingCallbacks(plain(operation) as Parameters<typeof takingCallbacks>[0], told);
}

/**
 * Other modules call these keys by name, and the Record type gives the compiler no list of names
 * to check them against. In _initHTTPServiceRequest the order of the spread decides: canWait
 * stands before the request and is only a default, so { canFail: true } gets canWait true and {
 * canFail: true, canWait: false } keeps false, whereas mayBeSilent stands after it and is true
 * whatever was asked. For _getRecord, a callback gets a list, [row] or [], although
 * tryToReadRecord itself answers with the row or undefined.
 */
const METHODS: Record<string, Method> = {
  // the database and the services of the device
  _initSQLServiceRequest: plain(device.trySql),
  _unSyncronizedSQLServiceRequest: plain(device.trySqlAtOnce),
  _initNativeServiceRequest: plain(device.askDevice),
  _synchronize: plain(device.inTurn),

  // the server
  _initHTTPServiceRequest: plain((step, request: ServerRequest, listener?: Listener<ServerReply | null>) =>
    // nobody else's syncs wait for a service that never answers, if the step can do without it
    server.askServer(step, { canWait: request.canFail === true, ...request, mayBeSilent: true }, listener),
  ),
  _initHTTPServiceRequestInternal: plain(server.sendUntilAnswered),
  _addClientInfo: plain(server.addClientInfo),
  _checkConnectivity: calling(() => hasConnection()),
  _serviceDataToObject: plain((_, reply: unknown) => serviceDataToObject(reply)),
  _getLogContext: plain(timeLogs.logContext),
  __addSyncTimeLog: plain(timeLogs.addTimeLog),
  __handleReceivedTimeLogging: plain(timeLogs.takeTimeLog),
  __getTimeLogId: plain((_, reply: unknown) => timeLogs.takeTimeLogId(reply)),
  __handleProcessedTimeLogging: plain(timeLogs.keepTimeLog),
  __createRemainingTimeLogs: plain(timeLogs.sendTimeLogs),
  __getValueByKey: plain((_, ...given: Parameters<typeof timeLogs.valueByKey>) => timeLogs.valueByKey(...given)),

  // describes
  _describeObjectByName: calling(records.describeOf, (describe, name) => [name, describe]),
  _describeObjectByKeyPrefix: calling(records.describeByPrefix, (describe, prefix) => [prefix, describe]),
  _describeObject: calling(describes.askForDescribe),
  _getObjectDescribe: calling(describes.readDescribe),
  _ensureSObjectDescribeExists: plain(describes.renewDescribe),
  _describeLayoutsBatch: calling(describes.describeLayoutsOf),
  __qualifiesForLayoutDescribe: plain((_, objectName: string) => describes.hasLayouts(objectName)),
  __describeLayoutsBatchInternal: calling(describes.describeLayoutsInParts),
  __describeLayoutsBatchInternalResult: plain(describes.storeLayouts),

  // records
  _getRecord: calling(records.tryToReadRecord, (row?: object) => [row ? [row] : []]),
  _getRecords: calling(records.tryToReadAll),
  _getRecordsByIds: calling(records.tryToReadRecords),
  _convertRecordFieldTypes: plain((_, ...given: Parameters<typeof toStoredValues>) => toStoredValues(...given)),
  _convertRecordFieldTypeDatetime: plain((_, value: unknown) => toStoredTime(value)),
  _setUndefinedRecordFieldValues: plain((_, ...given: Parameters<typeof records.withEmptyFields>) =>
    records.withEmptyFields(...given),
  ),
  _insertRecord: calling(writes.storeRecords),
  _insertReplaceRecord: calling(writes.storeRecords),
  _insertReplaceRecordIncremental: calling(writes.storeUnderEdits),
  _insertRecordIncremental: calling(writes.addMissingRecords),
  _updateRecord: calling(writes.updateRecord),
  _updateRecordIncremental: calling(writes.storeUnderEdits),
  _deleteRecord: calling(writes.deleteRecords),
  _deleteRecordById: calling(writes.deleteRecordById),
  _bufferRecordNames: plain(names.noteRecordNames),
  _flushRecordNames: calling(names.writeRecordNames),

  // downloads
  _commonSyncObjectRecordsWithInternalBatching: calling(downloads.downloadPersistently),
  _commonSyncObjectRecordBatch: calling(downloads.fetchRecords, (found: ServiceData, objectName, _ids, action) => {
    // The callback gets the action before the object's name, while the call has the name first.
    // With `found &&`, an empty answer is passed on as it is and replyWith isn't called.
    return [found && replyWith(found), action, objectName];
  }),
  _processTXFetchResult: calling(downloads.storeReply),
  _countRecordsSynced: plain(countRecords),
  _recordNotPurgeIds: plain(downloads.keepFromPurge),
  _commonSaveRecordIds: plain(downloads.keepAllFromPurge),
  _refreshRecordsFromServer: calling(refreshRecords),

  // the technician's changes, and what the server has refused
  _getSyncRecords: calling(log.readChanges),
  _getSyncRecordResults: calling(log.readChangedRecords),
  _getSyncRecordsByObjectOrder: plain(log.forEachTier),
  _getSyncConflicts: calling(log.readConflicts),
  _insertUpdateSyncConflict: plain(log.storeConflict),
  _handleServerErrors: plain(log.takeRefusals),
  _filterGetUpdateObjectReqs: calling(log.withoutRefused),
  _insertUpdateSyncRecord: calling(log.logChange),
  _deleteSyncRecord: calling(log.forgetChanges),
  _deleteSyncConflict: calling(log.forgetConflicts),
  _deleteWebserviceActionsLog: calling(log.forgetWebServices),
  _deleteRecentItems: calling(log.forgetRecentItems),

  // tables and their copies
  _insertMetadata: calling(tables.addMetadata),
  _insertUpdateMetadata: plain(tables.putMetadata),
  _getTempTableName: plain((_, table: string) => tables.copyOf(table)),
  _tempTableCreated: plain((step, table?: string, isCreated?: boolean) => {
    // An empty name counts as none. This returns before isCreated is looked at, so no flag is set
    // without a table.
    if (!table) return tables.copiedTables(step);
    // Compared with undefined because false is a value to store, too: (table, false) writes false,
    // whereas (table) only asks.
    if (isCreated !== undefined) tables.copiedTables(step)[table] = isCreated;
    // Asked after the write, so that the answer can already reflect it.
    return tables.hasCopy(step, table);
  }),
  _isTableInDatabase: plain((_, table: string) => tables.isTableInDatabase(table)),
  _registerTableInDatabase: plain((_, table: string) => tables.registerTable(table)),
  _createTable: calling(tables.createTable),
  _createTempTable: calling(tables.createCopy),
  _createSObjectTempTable: calling(tables.beginCopy),
  _ensureTableExists: calling(tables.ensureTable),
  _ensureTempTableExists: calling(tables.ensureCopy),
  _ensureSObjectTableExists: calling((step, name: string, isTemp?: boolean) =>
    isTemp ? ensureObjectCopy(step, name) : tables.ensureObjectTable(step, name),
  ),
  _ensureSObjectTempTableExists: calling(ensureObjectCopy),
  _ensureReferencedSObjectTempTableExists: plain(tables.ensureReferredCopies),
  _forEachSFObjectDescribe: plain(async (step, ...asked: [never, ...never[]]) => {
    // The function is the last value, whether or not a flag stands before it: (handle) and (true,
    // handle) both work.
    const handle = asked.at(-1) as unknown as (this: SyncStep, objectName: string) => unknown;
    // With (handle) alone, asked[0] is the function itself, which is truthy; the strict comparison
    // keeps it from counting as the flag.
    const objectNames = await tables.describedObjects(step, (asked[0] as unknown) === true);
    // The calls don't wait for one another, and the method's promise resolves once all of them
    // have finished. If one rejects, the promise rejects at once, but the calls already started go
    // on.
    await Promise.all(objectNames.map((name) => handle.call(step, name)));
  }),
  _upgradeSchemaTable: calling(tables.upgradeTable),
  _oneCallUpgradeSchemaTable: calling(tables.upgradeTables),
  _convertTempTables: calling(tables.swapTables),
  _createIndexForTable: calling(async () => {}), // nothing is left to do: tables bring their indexes along

  // times and cached values
  _setLastSyncTime: plain(times.noteServerTime),
  _getLastSyncTime: calling(times.readLastSyncTime),
  _cacheLastSyncTime: plain(times.noteEndOfRun),
  _getCache: calling(times.readCache),
  _setCache: plain(times.writeCache),
  _setTempCache: calling(times.writeLastingCache),

  // the technician
  getUserInfo: calling(user.readUserInfo),
  setUserInfo: plain(user.keepUserInfo),
  _getUserTrunkInfo: calling(user.askForTrunkInfo, (member?: user.TrunkInfo) => [member?.id, member?.address ?? {}]),
  getIsFieldMergeEnabled: calling(user.isMergingFields),
  triggerExternalRequest: plain(user.uploadInExplorer),

  // files
  _downloadAttachmentsOptimized: calling(files.downloadMissingFiles),
  _downloadAttachmentsUpsert: calling(files.noteFilesOfServer),
  _downloadAttachmentsArray: calling(files.downloadFiles),
  _downloadAttachments: calling(files.downloadAllFiles),
  _downloadAttachment: calling(files.downloadFileOf),
  _processDownloadAttachment: calling(files.downloadIfMissing),
  _insertUpdateAttachmentMetadata: calling(files.noteFile),
  _processDownloadAttachmentFile: calling(files.downloadNow),
};

/** Also answers with the describe if the copy is new, for steps that go on to the objects that it refers to. */
function ensureObjectCopy(step: SyncStep, objectName: string): Outcome<string | undefined> {
  // Read before `prepare` runs, since ensuring the copy may change what hasCopy says.
  const isNew = !tables.hasCopy(step, objectName);
  // A Deferred, because it can be resolved with two values; the promise of an async function
  // carries one.
  const answer = new Deferred<string | undefined>();
  const prepare = async () => {
    const copy = await tables.ensureObjectCopy(step, objectName);
    // A copy that was already there gives resolve(copy), a new one resolve(copy, describe). The
    // describe is undefined if the run's state has no DESCRIBED entry for the object. Since the
    // entry is awaited, it may be a promise, and the answer then comes only after it has settled.
    answer.resolve(copy, ...(isNew ? [await step._getState("DESCRIBED")?.[objectName]] : []));
  };
  // Nobody awaits `prepare`, so its failures reach the caller only through this line, a rejected
  // describe included. Without it, the answer would stay open for ever.
  prepare().catch((reason: unknown) => answer.reject(reason));
  return answer.promise();
}

/**
 * Takes the class and not a step: from the prototype, the methods reach its instances and those of
 * its subclasses, even instances that exist already. A subclass that defines one of the names
 * itself keeps its own method.
 */
export function nameForOffices(step: { prototype: SyncStep }): void {
  for (const [name, value] of Object.entries(METHODS)) {
    // Properties defined this way aren't enumerable by default, just like the methods of a class,
    // so loops over a step's keys don't meet them. Because they are writable, a step or a
    // subclass's prototype can be given its own method by plain assignment, which would otherwise
    // throw in a module.
    Object.defineProperty(step.prototype, name, { value, writable: true, configurable: true });
  }
}
