/** The explorer's own sync, as all its layers know it. Inside the application it never runs: that syncs for both. */
import type { EventDispatcher } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import type { LoginInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import type { UnsentReasons } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/awaited-records";
import type { DisplayTag } from "./requests.ts";

export type SyncType = "initial" | "ib" | "incremental" | "reset" | "config" | "purge" | "insert_local_records";

/** What is to be synced. */
export interface SyncOrder {
  type: SyncType;
  /** The machines to fetch. */
  IBs?: string[];
  /** The new records to send. */
  recordIds?: string[];
  /** What Ferrodesk couldn't send before. */
  awaited?: UnsentReasons;
}

/** What a run has done so far. */
export interface SyncState {
  /** By object: the ids that were stored, that a data sync has left as the org has them, and that stored records refer to. */
  inserted: Record<string, string[]>;
  updated: Record<string, string[]>;
  referenced: Record<string, string[]>;
  /** Records that keep what the technician has entered. */
  conflicted: string[];
  insertRecordsMap: { localId: string; remoteId: string }[];
  /** What was asked for and couldn't be sent. */
  unsent?: UnsentReasons;
}

/** The data of "SYNC.STATUS", which the service fires for whatever happens. */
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
  state?: SyncState;
  recordId?: string;
  valid?: boolean;
}

/** No first sync has ended yet. */
export class NeverFilled extends Error {
  constructor() {
    super("The database was never filled");
  }
}

export interface SyncService extends EventDispatcher {
  /** The steps of the running sync that report themselves. */
  totalStepCount: number;
  start(order?: SyncOrder): void;
  notify(status: SyncStatus): void;
  /** Empty when the device doesn't say. */
  getUserInfo(): Outcome<Partial<LoginInfo>>;
  hasUserChanged(): Outcome<boolean>;
  hasUnsentChanges(): PromiseLike<boolean>;
  /** Fails with `NeverFilled` on an empty device, and otherwise when it can't be read. */
  getLastConfigSyncDetails(): Outcome<unknown>;
  getSObjectInfo(objectName: string): Outcome<ObjectDescribe | undefined>;
  getSObjectInfos(objectNames: string[]): Outcome<ObjectDescribe[] | undefined>;
  /** The tables of the database. */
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
