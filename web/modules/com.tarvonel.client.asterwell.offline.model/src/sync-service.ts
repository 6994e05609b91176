/**
 * The explorer's own sync, as seen by all its layers. Inside the application it never runs, since the application syncs for
 * both.
 */
import type { EventDispatcher } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import type { LoginInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import type { UnsentReasons } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/awaited-records";
import type { DisplayTag } from "./requests.ts";

export type SyncType = "initial" | "ib" | "incremental" | "reset" | "config" | "purge" | "insert_local_records";

/** What to sync. */
export interface SyncOrder {
  type: SyncType;
  /** The machines to fetch. */
  IBs?: string[];
  /** The new records to send. */
  recordIds?: string[];
  /** Records that Ferrodesk couldn't send before, with the reasons. */
  awaited?: UnsentReasons;
  /** Nobody has asked for this run, so nobody is told or asked if it fails. Another one follows. */
  isAutomatic?: boolean;
}

/** The results of a run so far. */
export interface SyncState {
  /**
   * Ids by object: those that were stored, those that a data sync left as the org has them, and those that stored records refer
   * to.
   */
  inserted: Record<string, string[]>;
  updated: Record<string, string[]>;
  referenced: Record<string, string[]>;
  /** Records that keep the technician's changes. */
  conflicted: string[];
  insertRecordsMap: { localId: string; remoteId: string }[];
  /** Records that were requested but couldn't be sent, with the reasons. */
  unsent?: UnsentReasons;
}

/** The data of the event "SYNC.STATUS", which the service fires for everything that happens. */
export interface SyncStatus {
  type?:
    | "start"
    | "beforerun"
    | "step"
    | "status"
    | "success"
    | "error"
    | "complete"
    | "canceled"
    /** A record has gained or lost a value that the org requires. */
    | "recordstatus";
  msg?: string;
  syncType?: SyncType;
  isAutomatic?: boolean;
  state?: SyncState;
  recordId?: string;
  valid?: boolean;
}

/** No initial sync has finished yet. */
export class NeverFilled extends Error {
  constructor() {
    super("The database was never filled");
  }
}

export interface SyncService extends EventDispatcher {
  /** The number of steps in the running sync's progress bar. */
  totalStepCount: number;
  start(order?: SyncOrder): void;
  notify(status: SyncStatus): void;
  /** Empty if the device doesn't say. */
  getUserInfo(): Outcome<Partial<LoginInfo>>;
  hasUserChanged(): Outcome<boolean>;
  hasUnsentChanges(): PromiseLike<boolean>;
  /** Fails with `NeverFilled` on an empty device, and with another error if the device can't be read. */
  getLastConfigSyncDetails(): Outcome<unknown>;
  getSObjectInfo(objectName: string): Outcome<ObjectDescribe | undefined>;
  getSObjectInfos(objectNames: string[]): Outcome<ObjectDescribe[] | undefined>;
  /** The names of the database's tables. */
  getObjectName(): Outcome<{ name: string }[] | undefined>;
  getTranslations(reset: boolean): Outcome<DisplayTag[]>;
}

export function explorerSync(): SyncService {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.asterwell.sync")!;
}

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.asterwell.sync": SyncService;
  }
}
