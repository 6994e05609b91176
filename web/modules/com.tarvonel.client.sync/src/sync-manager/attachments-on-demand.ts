import { News } from "#lib/api";
import { KLOR } from "#lib/utils";
import { hasConnection, NO_DELAY } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { downloadFileOf } from "../sync-step/attachment-files.ts";
import { SyncStep } from "../sync-step.ts";
import type { SyncService } from "./sync-service.ts";

const PAUSE = 5000;
const ATTEMPTS = 3;

/** Nobody is waiting any more for a file that was given up, but it keeps its turn. */
type Status = "waiting" | "downloading" | "given up" | "error";

/**
 * Fetches the files that the technician has tapped, one after another. Screens hear about each from the attachment
 * notifications.
 */
export class AttachmentsOnDemand {
  readonly #statuses = new Map<string, Status>();
  #last: PromiseLike<unknown> = Promise.resolve();

  constructor(private readonly manager: SyncService) {}

  /** Whether somebody is waiting for a file, so that the connection is worth watching. */
  get isBusy(): boolean {
    return [...this.#statuses.values()].some((status) => status !== "error");
  }

  statusOf(id: string): Exclude<Status, "given up"> | "" {
    const status = this.#statuses.get(id) ?? "";
    return status === "given up" ? "" : status;
  }

  clearError(id: string): void {
    if (this.#statuses.get(id) === "error") this.#statuses.delete(id);
  }

  download(id?: string): void {
    if (!id) return;
    const before = this.#statuses.get(id);
    if (before === "waiting" || before === "downloading") return;
    this.#statuses.set(id, "waiting");
    this.#tell("STARTING", id);
    if (before === "given up") return;
    const turn = () => this.#takeTurn(id);
    this.#last = this.#last.then(turn, turn); // even if the previous file couldn't be fetched
  }

  /** A download in progress may still succeed. If it fails, it isn't tried again. */
  cancel(id?: string): void {
    if (!id || !this.#statuses.has(id)) {
      console.warn("Tried to cancel an attachment download on demand that was not yet queued!");
      return;
    }
    if (this.#statuses.get(id) !== "error") this.#statuses.set(id, "given up");
  }

  async #takeTurn(id: string): Promise<void> {
    if (this.#isGivenUp(id)) return void this.#statuses.delete(id);
    this.#statuses.set(id, "downloading");
    this.#tell("DOWNLOADING", id);
    const isThere = await this.#fetch(id);
    const isCancelled = this.#isGivenUp(id);
    if (isThere || isCancelled) this.#statuses.delete(id);
    else this.#statuses.set(id, "error");
    this.#tell(isThere ? "FINISHED" : isCancelled ? "CANCELLED" : "ERROR", id);
  }

  /** Waiting for a connection doesn't count as an attempt. */
  async #fetch(id: string): Promise<boolean> {
    for (let attempt = 1; attempt <= ATTEMPTS; ) {
      if (this.#isGivenUp(id)) return false;
      if (await hasConnection(NO_DELAY)) {
        await this.manager.downloadOnDemand(id); // the server may have a newer record of it
        const step = new SyncStep({}, "SyncDownloadOnDemand", { sideRun: { pause: () => {} } });
        try {
          await downloadFileOf(step, id);
          return true;
        } catch (error) {
          this.manager.logger.error(error);
          attempt++;
        }
      }
      if (attempt <= ATTEMPTS) await new Promise((resolve) => setTimeout(resolve, PAUSE));
    }
    this.manager.logger.warning("Failed 3 times to download attachment on demand!");
    return false;
  }

  #isGivenUp(id: string): boolean {
    return this.#statuses.get(id) === "given up";
  }

  #tell(what: string, recordId: string): void {
    const notifications = KLOR.getClient().getServiceInstance("com.tarvonel.client.attachmentnotifications");
    notifications?.triggerEvent(new News(`ATTACHMENT_ON_DEMAND.${what}`, this.manager, { request: { recordId } }));
  }
}
