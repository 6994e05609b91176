import { Deferred, KLOR, type Outcome, withFallback } from "#lib/utils";
import type { RunState, SyncType } from "../api.ts";
import type { SyncStep } from "../sync-step.ts";
import { awaitedFiles, hasAwaitedFiles } from "../upload/awaited-files.ts";
import { isDataPurge, isDataSync } from "../utils/sync-types.ts";
import { SyncEvent, SyncEventDispatcher } from "./events.ts";
import { showRecordErrors } from "./record-errors.ts";
import { SideRun } from "./side-run.ts";
import type { SyncService } from "./sync-service.ts";

const INITIAL = "SyncAttachmentsInitial";
const INCREMENTAL = "SyncAttachmentsIncremental";
const PDFS = "SyncDocumentPdfs";

interface AttachmentRun {
  step: typeof INITIAL | typeof INCREMENTAL;
  side: SideRun;
  state: RunState;
  dispatcher: SyncEventDispatcher;
  /** Resolved when another run waits for this one. */
  isInTheWay: Deferred;
  /** Set once everybody has been told that there are files to transfer. */
  isAnnounced?: true;
}

/** Transfers files to and from the server after records have been synced: one run at a time, beside the main one. */
export class AttachmentRuns {
  #run?: AttachmentRun;
  /** The run that was asked for during the current one. */
  #next?: SyncType;
  /** Set while the server makes PDFs, perhaps for an earlier run. */
  #pdfs?: { side: SideRun; isOver: Deferred };
  readonly #uploads = new Set<Promise<void>>();
  /** Whether the server has refused changes of records whose files hadn't gone up yet. */
  #isAwaited = false;

  constructor(private readonly manager: SyncService) {}

  get isRunning(): boolean {
    return Boolean(this.#run);
  }

  /** Returns a dispatcher for the events of this run, or nothing if this type of sync brings no files. */
  start(type: SyncType = "ONECALLSYNC"): SyncEventDispatcher | undefined {
    if (type !== "INITIAL" && !isDataSync(type) && !isDataPurge(type)) return undefined;
    if (hasAwaitedFiles(this.manager.getState())) this.#isAwaited = true;
    if (this.#run) {
      if (this.#next !== "INITIAL") this.#next = type;
      this.#run.isInTheWay.resolve();
      return this.#run.dispatcher;
    }
    const step = type === "INITIAL" ? INITIAL : INCREMENTAL;
    const dispatcher = new SyncEventDispatcher();
    const startedAt = Date.now();
    const state: RunState = {
      ...this.manager.getState(),
      // these are about records, not about files, and the copies of tables have taken the tables' places
      FAILED: undefined,
      HTTP_FAILURES: undefined,
      "SQL.SCHEMA_TEMP_TABLES": undefined,
      UPLOADS: this.#uploads,
      MAKES_WAY: this.#isAwaited, // a completed order doesn't wait until all of the server's files are here
    };
    const side = new SideRun({
      group: [step],
      state,
      listener: { dispatchEvent: (name, data) => this.#tellListeners(dispatcher, name, data) },
      onCompleted: async () => {
        void showRecordErrors(this.manager, type, "files");
        // PDFs can take minutes, and newer photos don't wait for them
        if (step === INCREMENTAL) await Promise.race([this.#makePdfs(run), run.isInTheWay]);
        if (this.#run !== run) return;
        this.manager.logger.info(`Attachment sync completed in ${Date.now() - startedAt}ms total`);
        this.#tell("SYNC_ATTACHMENTS_COMPLETED");
        this.#tell("SYNC_ATTACHMENTS_STOPPED", { success: true });
        this.#end();
      },
    });
    const run: AttachmentRun = { step, side, state, dispatcher, isInTheWay: new Deferred() };
    run.isInTheWay.done(() => {
      state.MAKES_WAY = true; // new photos go up before all others have been downloaded
    });
    this.#run = run;
    void this.#begin(run);
    return dispatcher;
  }

  stop(): boolean {
    this.#pdfs?.side.stop();
    this.#pdfs = undefined;
    const run = this.#run;
    if (!run) return false;
    run.side.stop();
    this.#next = undefined;
    this.manager.logger.info("Attachment sync stopped");
    this.#tell("SYNC_ATTACHMENTS_STOPPED", this.manager);
    this.#end(true);
    return true;
  }

  pause(): boolean {
    if (!this.#run) return false;
    this.#run.side.pause();
    this.manager.logger.info("Attachment sync paused");
    return true;
  }

  resume(): boolean {
    if (!this.#run) return false;
    this.#run.side.resume();
    this.manager.logger.info("Attachment sync resumed");
    return true;
  }

  async #begin(run: AttachmentRun): Promise<void> {
    const counter = KLOR.create<CountingStep>(`com.tarvonel.client.sync.api.${run.step}`, {}, run.step, this.manager);
    const total = await withFallback(counter.getTotalCount(), (error) => {
      this.manager.logger.error(error);
      return 1; // there may be something
    });
    if (this.#run !== run) return;
    if (total === 0) {
      this.manager.logger.info("No attachments pending sync");
      return this.#end();
    }
    run.isAnnounced = true;
    this.manager.autoLock.prevent();
    this.#tell("SYNC_ATTACHMENTS_STARTED");
    this.manager.logger.info(`Attachment sync started (${total} pending) at ${new Date().toISOString()}`);
    run.side.start();
  }

  /** The server makes PDFs for one run at a time. A run that has ended before its turn leaves them to the next one. */
  async #makePdfs({ state, dispatcher }: AttachmentRun): Promise<void> {
    if (this.#pdfs) await this.#pdfs.isOver;
    if (this.#run?.state !== state) return;
    const isOver = new Deferred();
    const side = new SideRun({
      group: [PDFS],
      state,
      listener: { dispatchEvent: (name, data) => this.#tellListeners(dispatcher, name, data) },
      onCompleted: () => {
        this.#pdfs = undefined;
        isOver.resolve();
      },
    });
    this.#pdfs = { side, isOver };
    side.start();
    await isOver;
  }

  /** Tells listeners of the manager, and those who have started the sync that this run follows. */
  #tell(name: string, data?: unknown): void {
    this.#run?.dispatcher.triggerEvent(new SyncEvent(name, this.manager, data));
    this.manager.dispatchEvent(name, data);
  }

  #tellListeners(dispatcher: SyncEventDispatcher, name: string, data: unknown): void {
    for (const target of [this.manager, dispatcher]) {
      target.triggerEvent(new SyncEvent(name, this.manager, data));
      if (name === "SYNC_EVENT_PROGRESS") {
        target.triggerEvent(new SyncEvent("SYNC_ATTACHMENTS_PROGRESS", this.manager, data));
      }
    }
  }

  #end(isStopped = false): void {
    const { step, isAnnounced, state } = this.#run!;
    const next = this.#next;
    this.#run = undefined;
    this.#next = undefined;
    if (hasAwaitedFiles(state)) this.#isAwaited = true;
    if (isAnnounced) this.manager.autoLock.allow();
    if (step === INITIAL) this.manager.onFirstFilesEnded();
    if (next) this.start(next);
    else if (this.#isAwaited && !isStopped) void this.#sendRefused();
  }

  /** Sends refused changes again now that the files are there. If the server still refuses them, the technician is told. */
  async #sendRefused(): Promise<void> {
    this.#isAwaited = false;
    const leftBehind = await awaitedFiles().catch(() => undefined);
    if (!leftBehind) return; // the next sync sends them
    await this.manager.getSyncImpl()?.performSync("AGGRESSIVE", undefined, { FILES_LEFT_BEHIND: leftBehind });
  }
}

interface CountingStep extends SyncStep {
  getTotalCount(): Outcome<number>;
}
