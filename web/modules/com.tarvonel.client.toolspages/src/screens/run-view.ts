import type { Event } from "#lib/api";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { StepProgress } from "#modules/com.tarvonel.client.sync/src/api";
import { completeLogRow } from "./log-rows.ts";
import type { SyncProgress } from "./sync-progress.ts";

/** Milliseconds after a stop within which the run's result may still arrive. A run without a result was interrupted. */
const SETTLED = 100;

/** A screen that follows one run: its progress, and its result. */
export abstract class RunView extends View {
  protected __phase = "";
  #step = 0;
  #total = 0;
  #hasEnded = false;

  override initialize(): void {
    super.initialize();
    const manager = syncManager();
    this.bind(manager, "SYNC_STARTED_IMPL", () => this.__onRunStarted());
    this.bind(manager, "SYNC_COMPLETED_IMPL", ({ data }: Event<{ syncType?: string }>) =>
      this.#end(true, data?.syncType),
    );
    this.bind(manager, "SYNC_FAILED_IMPL", ({ data }: Event<{ syncType?: string }>) =>
      this.#end(false, data?.syncType),
    );
    this.bind(manager, "SYNC_STOPPED", () => this.__onRunStopped());
    this.bind(manager, "SYNC_PROGRESS_IMPL", this.#onProgress, this);
    this.bind(manager, "SYNC_INFO_IMPL", () => this.updateSubProgressBar());
    this.bind(manager, "SYNC_EVENT_REQUEST_COMPLETED_IMPL", completeLogRow);
  }

  protected __onRunStarted(): void {
    this.#step = 0;
    this.#total = (syncManager().getEventConfig() ?? []).reduce((sum, group) => sum + group.length, 0);
  }

  protected get __progress(): SyncProgress | undefined {
    return this.down<SyncProgress>("tools.sync.progress");
  }

  #onProgress({ data }: Event<StepProgress>): void {
    this.#total = data?.totalCount || this.#total;
    this.#step = data?.currentStep || this.#step;
    this.updateOverallProgressBar();
  }

  updateOverallProgressBar(): void {
    this.__progress?.updateProgress(this.#step, this.#total, this.__phase);
  }

  updateSubProgressBar(): void {
    this.__progress?.updateSubProgress();
  }

  /** Whether the end of a run of that type concerns this screen. */
  protected __isMine(_syncType?: string): boolean {
    return true;
  }

  #end(isSuccess: boolean, syncType?: string): void {
    if (this.#hasEnded || !this.__isMine(syncType)) return;
    this.#hasEnded = true;
    this.__onRunEnded(isSuccess);
  }

  protected get __hasEnded(): boolean {
    return this.#hasEnded;
  }

  protected abstract __onRunEnded(isSuccess: boolean): void;

  /** Goes back to where the run was started if it stops without a result: it was interrupted. */
  protected __onRunStopped(): void {
    setTimeout(() => {
      if (this.#hasEnded || this.isDestroyed) return;
      this.#hasEnded = true;
      this.__onInterrupted();
    }, SETTLED);
  }

  protected __onInterrupted(): void {
    this.done();
  }
}
