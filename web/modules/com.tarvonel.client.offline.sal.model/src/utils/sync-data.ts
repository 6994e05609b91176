/*
 * Gathers in one class what screens and sync need to log changes and to keep track of open
 * records. The methods for a single change wrap it into a list and hand it to writeSyncRecords,
 * and the other members are the functions of the imported modules themselves. Loading the module
 * also registers two classes with KLOR.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { notingDispute } from "./data/writing/disputes.ts";
import { InterruptedWritesExtension, logInterruptedWrites } from "./data/writing/interrupted-writes.ts";
import { type Change, parseSyncRecord } from "./sync-data/change.ts";
import { writeSyncRecords } from "./sync-data/change-log.ts";
import { isRecordInConflict } from "./sync-data/conflicts.ts";
import * as openRecords from "./sync-data/open-records.ts";
import { getSyncWebServiceData, writeSyncWebServiceRecords } from "./sync-data/web-service-log.ts";

export type { Change, LoggedChange } from "./sync-data/change.ts";
export type { Changes } from "./sync-data/change-log.ts";
export type { WebServiceData, WebServiceInfo } from "./sync-data/web-service-log.ts";

/**
 * Called without a reason when the change has been written down, and with the reason when that
 * failed.
 */
type Callback = (reason?: unknown) => void;

/** What the next data sync has to send to the server, and which records screens and sync are working on. */
export class SyncData extends BaseObject {
  static insertRecord(change?: Change | null, callback?: Callback): void {
    // Without a change, nothing is written and the callback isn't called, so a caller mustn't wait
    // for it then.
    if (change) writeSyncRecords({ insertRecords: [change], callback });
  }

  static updateRecord(change?: Change | null, callback?: Callback): void {
    if (change) writeSyncRecords({ updateRecords: [change], callback });
  }

  static deleteRecord(change?: Change | null, callback?: Callback): void {
    if (change) writeSyncRecords({ deleteRecords: [change], callback });
  }

  static insertAttachment(file?: Pick<Change, "Id"> | null, callback?: Callback): void {
    // A missing file is passed on as it is, and insertRecord ignores it. Of a file, only the Id
    // gets into the change.
    SyncData.insertRecord(file && { Id: file.Id, isAttachment: true }, callback);
  }

  static readonly writeSyncRecords = writeSyncRecords;
  static readonly parseSyncRecord = parseSyncRecord;
  static readonly logInterruptedWrites = logInterruptedWrites;
  static readonly isRecordInConflict = isRecordInConflict;
  static readonly notingDispute = notingDispute;

  /**
   * These are the same functions that other modules import directly, so both ways lead to the same
   * open records and ids.
   */
  static readonly addOpenRecords = openRecords.addOpenRecords;
  static readonly removeOpenRecords = openRecords.removeOpenRecords;
  static readonly removeOpenRecord = openRecords.removeOpenRecord;
  static readonly updateOpenRecordId = openRecords.updateOpenRecordId;
  static readonly getOpenRecords = openRecords.getOpenRecords;
  static readonly isRecordOpen = openRecords.isRecordOpen;
  static readonly setOwnerId = openRecords.setOwnerId;
  static readonly getOwnerId = openRecords.getOwnerId;
  static readonly addOpenRecordRemoteId = openRecords.addOpenRecordRemoteId;
  static readonly getOpenRecordRemoteIds = openRecords.getOpenRecordRemoteIds;
  static readonly getOpenRecordRemoteId = openRecords.getOpenRecordRemoteId;
  static readonly allIdsOf = openRecords.allIdsOf;

  static readonly writeSyncWebServiceRecords = writeSyncWebServiceRecords;
  static readonly getSyncWebServiceData = getSyncWebServiceData;
}

/**
 * The same package gets execQuery from query.ts, so each module adds its own part to it.
 */
const utils = KLOR.Package("com.tarvonel.client.offline.sal.model.utils");
utils.Class("SyncData", SyncData);
utils.Class("InterruptedWritesExtension", InterruptedWritesExtension);
