/**
 * What the data layer asks of the console and of the sync manager. Both stand above it, so it finds them at run time, and
 * does without them where a page has none.
 */
import type { AbstractApplication, EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";

export interface Console extends AbstractApplication {
  getUserInfo?(): UserInfo;
  getSyncImpl?(): Synchronizer | undefined;
}

export interface Synchronizer {
  /** True while a sync is running. */
  isSuccessiveSyncEnabled(): boolean;
}

export interface SyncManager extends EventDispatcher {
  getSyncType(): string | null | undefined;
}

/** The signed-in technician. */
export interface UserInfo {
  UserId?: string;
  UserName?: string;
  UserLogin?: string;
  /** The technician's own record. */
  UserTechId?: string;
  /** The stock in the technician's van. */
  UserTrunkDetail?: { Id: string; Name: string } | null;
  [detail: string]: unknown;
}

export function getConsole(): Console | undefined {
  return KLOR.getCurrentApplication<Console>();
}

/** Everybody gets a copy of their own; empty while nobody is signed in. */
export function getUserInfo(): UserInfo {
  return getConsole()?.getUserInfo?.() ?? {};
}

export function getSyncManager(): SyncManager | undefined {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager | undefined;
}
