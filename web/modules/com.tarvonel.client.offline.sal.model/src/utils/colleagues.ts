/**
 * The console and the sync manager, as far as the data layer needs them. Both are built on this layer, so it looks for
 * them at run time, and does without them if a page has none.
 */
import type { AbstractApplication } from "#lib/api";
import type { Services } from "#lib/core";
import { KLOR, type Outcome, succeeds } from "#lib/utils";
import { NO_DELAY } from "../nativeservice.ts";

export interface Console extends AbstractApplication {
  getUserInfo?(): UserInfo;
  getSyncImpl?(): Synchronizer | undefined;
  getRoot?(): { hideLoading?(): void } | undefined;
  launchConsoleApp(appId: string, options: LaunchOptions): void;
  /** Returns nothing if the device doesn't have the application. */
  getAppConfig(appId: string): object | undefined;
  findConsoleAppByWindowId(windowId: string): { __opener?: unknown } | undefined;
  showConsoleApp(windowId: string): void;
  getApplicationMessageUIHandler(): { showMessage(message: Message): void };
  getApplicationErrorHandler(): { notifyApplicationError(error: { message: string }): void };
}

/** The parameters with which the console opens an application. */
export interface LaunchOptions {
  KLOR_processId?: string;
  KLOR_recordId?: string;
  KLOR_record?: unknown;
  /** "CHECKLIST" in place of a process. */
  KLOR_action?: string;
  /** Whether the technician chooses the document first. */
  KLOR_selectTplAtRuntime?: boolean;
}

export interface Message {
  type: "INFO" | "ERROR" | "QUESTION";
  /** Markup, as the buttons' texts are. */
  text: string;
  title?: string;
  buttons?: (string | { text: string; itemId: string })[];
  /** Called with the button that was pressed. */
  handler?(buttonId: string): void;
  /** Also calls the handler, with an empty id, if the back key closes the message. */
  backAnswers?: true;
}

export interface Synchronizer {
  /** Whether a sync is running, so that changes have to wait for the next one. */
  isSuccessiveSyncEnabled(): boolean;
  /** Call this before a save is written and `onSaveCompleted` after it, so that the save may be sent at once. */
  onSaveStarted(): void;
  onSaveCompleted(): void;
  /** Sends saved changes at once, if the org wants that. */
  performAggressiveSync(): void;
  /** Syncs even if the org doesn't want a sync after every save, and watches the connection meanwhile. */
  performSync(type: "AGGRESSIVE", scheduleInfo?: undefined, state?: { BRINGS_PRICES: true }): unknown;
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

export interface Translations {
  isEmpty(): boolean;
  setData(tags: object[]): void;
  getDictionary(name: string): { T(tag: string, text?: string): string };
}

export function getConsole(): Console | undefined {
  return KLOR.getCurrentApplication<Console>();
}

/** Each caller gets a copy. It is empty while nobody is signed in. */
export function getUserInfo(): UserInfo {
  return getConsole()?.getUserInfo?.() ?? {};
}

export function getSyncManager(): Services["com.tarvonel.client.syncmanager"] | undefined {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager");
}

/** Looks for a connection at this moment. If that has changed, the sync manager also tells all who follow it. */
export function findConnection(): Outcome<boolean> {
  return succeeds(getSyncManager()!.checkConnectivity({ delay: NO_DELAY }));
}

export function getTranslations(): Translations {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.translation") as Translations;
}
