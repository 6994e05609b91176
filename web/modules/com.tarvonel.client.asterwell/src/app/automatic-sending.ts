import type { Event } from "#lib/api";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { readFromFerrodesk } from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import { checkConnectivity } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import { explorerSync, type SyncStatus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import type { Application } from "./application.ts";
import { isFilled } from "./first-screen.ts";

/** Milliseconds after the last change. Each sending costs the org some twenty requests, so one is enough for a whole machine. */
const CALM = 60_000;
/** Milliseconds after the start, or after the technician has turned to another window: they may be back at once. */
const SOON = 3000;
/** Milliseconds until another attempt if the org couldn't be reached. */
const PATIENCE = 300_000;

/**
 * Sends the technician's changes by itself when the explorer starts, when they turn to another window, and when they have
 * finished typing. Until then, the office doesn't see them, and Ferrodesk keeps the same records locked.
 */
export class AutomaticSending {
  #next?: ReturnType<typeof setTimeout>;
  /** Whether a sync may have something to send. What a completed one has left waits for the technician's decision. */
  #isDue = true;

  constructor(private readonly application: Application) {
    explorerSync().bind("SYNC.STATUS", ({ data }: Event<SyncStatus>) => this.#follow(data!));
    window.addEventListener("blur", () => this.#planNext());
    this.#plan(SOON);
  }

  #follow({ type, valid, isAutomatic }: SyncStatus): void {
    const isSaved = type === "recordstatus" && valid; // a record that lacks a value has to wait for it
    const isBrokenOff = type === "canceled" && isAutomatic;
    this.#isDue ||= Boolean(isSaved || isBrokenOff);
    if (isSaved) this.#planNext();
    if (isBrokenOff) this.#plan(PATIENCE);
  }

  /** Somebody who has turned to another window has finished here. */
  #planNext(): void {
    this.#plan(document.hasFocus() ? CALM : SOON);
  }

  #plan(delay: number): void {
    clearTimeout(this.#next);
    this.#next = setTimeout(() => void this.#send(), delay);
  }

  async #send(): Promise<void> {
    const turn = this.#next;
    if (!(await isFilled())) return;
    await SyncData.reviewIncomplete(); // the missing value may have been typed in Ferrodesk
    if (!this.#isDue || !(await isAnythingWaiting())) return;
    const isConnected = await checkConnectivity();
    if (turn !== this.#next) return; // something else was changed meanwhile
    if (!isConnected) return this.#plan(PATIENCE);
    this.#isDue = false;
    this.application.getRootContainer().__syncs.handleIncrementalSync(true);
  }
}

/** If the power failed after the changes were sent, Ferrodesk's records may still be locked. */
async function isAnythingWaiting(): Promise<boolean> {
  if (await explorerSync().hasUnsentChanges()) return true;
  return (await readFromFerrodesk("InstallBaseLock", ["Id"], "Id").catch(() => [])).length > 0;
}
