import { BaseObject } from "#lib/api";
import type { Logger } from "#lib/services/logging";
import { guardOthers, isOutcome, KLOR, type Outcome } from "#lib/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { translate } from "#toolkit/core/texts";
import type {
  RunState,
  ServerRequest,
  StepHandlers,
  StepParameters,
  StepParent,
  SyncManager,
  SyncType,
} from "../api.ts";
import { takeCallbacks } from "./callbacks.ts";
import type { Work } from "./device-requests.ts";
import { endRun } from "./end-of-run.ts";
import { nameForOffices } from "./for-offices.ts";
import { type DownloadAction, downloadRecords, type Handling, type ObjectRequest } from "./record-downloads.ts";

/** How long a step waits after an answer for further requests that the answer leads to. */
const COMPLETION_DELAY = 10;

type Report<Name extends keyof StepHandlers> = (
  ...values: Parameters<StepHandlers[Name]> extends [...infer Own, SyncStep] ? Own : []
) => void;

/**
 * The base of every step of a sync. What goes wrong in a step shows days later, on somebody's device, so:
 *
 * - Leave no work unawaited: pass it to `__track`. The next steps begin once everything that this one has counted is done.
 * - Conclude nothing from a failed read. "Could not be read" isn't "isn't there", and deletes, replaces and skips nothing.
 * - Write together what belongs together, in one transaction. What is written alone has to be right if nothing follows.
 * - Expect to be broken off at any `await`, by the technician, the power or the server. The next sync has to make up for it.
 * - Say nothing to the technician. They may be with a customer: the run tells them at its end, or asks about a conflict.
 *
 * The class holds a step's life, from its start to its end, and what a step may replace. Everything else that steps do is a
 * function that takes the step, such as `runSql`, `askServer` or `storeRecords`: this folder has a file for each subject.
 * Steps of offices' modules call the same functions by names of their own (`for-offices.ts`).
 */
export class SyncStep extends BaseObject {
  readonly __logger: Logger = KLOR.getLoggingService().getLogger("SYNC-API");
  readonly __name: string;
  readonly __parent: StepParent;
  readonly __requestId: string | undefined;
  readonly __clientType = String(KLOR.getClient().getApplicationParameter("client-type") ?? "").toLowerCase();
  /** A display tag and its English text. */
  protected readonly __description?: readonly [tag: string, text: string];

  readonly __onInfo: Report<"onInfo">;
  readonly __onError: Report<"onError">;
  readonly __onProgress: Report<"onProgress">;
  readonly __onRequestStarted: Report<"onRequestStarted">;
  readonly __onRequestCompleted: Report<"onRequestCompleted">;
  readonly __onConnectionWarning: Report<"onConnectionWarning">;
  readonly __onConnectionLoss: Report<"onConnectionLoss">;
  readonly __onStarted: () => void;
  __onCompleted: () => void;

  __serviceRequestCount = 0;
  __stopped = false;
  __finallyComplete = false;
  /** Called at the end of a pause. Undefined while the step isn't paused. */
  __resumeHandlers?: (() => void)[];

  /** The run can do without everything that the step asks the server for. */
  canFail = false;
  /** The run can do without everything that the step reads. */
  __canMissRows = false;
  /** The work in progress for each key, followed by the work that waits. */
  readonly __syncBuffer = new Map<string | symbol, Work[]>();
  readonly __nativeService = Facade;
  /** By key prefix. */
  readonly __tableNamesByKey: Record<string, string> = {};

  constructor(parameters: StepParameters = {}, name = "SyncEvent", parent?: StepParent) {
    super();
    this.__name = name;
    this.__parent = parent ?? (this as unknown as StepParent);
    this.__requestId = parameters.requestId;
    const reportTo = (handler?: (...values: never[]) => void) => {
      return (...values: unknown[]) => handler?.apply(this.__parent, [...values, this] as never[]);
    };
    this.__onInfo = reportTo(parameters.onInfo);
    this.__onError = reportTo(parameters.onError);
    this.__onProgress = reportTo(parameters.onProgress);
    this.__onRequestStarted = reportTo(parameters.onRequestStarted);
    this.__onRequestCompleted = reportTo(parameters.onRequestCompleted);
    this.__onConnectionWarning = reportTo(parameters.onConnectionWarning);
    this.__onConnectionLoss = reportTo(parameters.onConnectionLoss);
    const reportEnd = reportTo(parameters.onCompleted);
    this.__onCompleted = () => this.__stopped || reportEnd();
    this.__onStarted = reportTo(parameters.onStarted);
    this.__onStarted();
  }

  /** Starts the step's work, and completes the step when that is done. Steps of other modules may replace this. */
  trigger(): void {
    this.__begin(() => this.perform());
  }

  /** The step is complete when the work is done. */
  __begin(work: () => unknown): void {
    if (!this.__stopped) this.__guard(work)?.always(() => this.complete());
  }

  /**
   * Runs work of the step. If it fails, at once or later, the run ends as failed. If the run didn't end, it would hold up all
   * others.
   */
  __guard(work: () => unknown, fail = (error: unknown) => this.#giveUp(error)): Outcome | undefined {
    try {
      const outcome = work();
      return isOutcome(outcome) ? this.__track(outcome).fail(fail) : undefined;
    } catch (error) {
      return void fail(error);
    }
  }

  /** The same for code of other modules. When it fails, this doesn't hold up the technician's own work. */
  [guardOthers](work: () => unknown): Outcome | undefined {
    return this.__guard(work, (error) => this.__failInTheEnd(error));
  }

  /** The step's own work. */
  protected perform(): void | PromiseLike<void> {}

  /** Reports the end of the step, unless something is still outstanding. */
  complete(): void {
    if (this.__serviceRequestCount > 0 || this.__finallyComplete) return;
    this.__finallyComplete = true;
    this.__onCompleted();
  }

  /**
   * Called when one of the things that the step waits for has ended. After the last one, the step has a moment to begin others.
   */
  _complete(): void {
    if (this.__finallyComplete) return;
    this.__serviceRequestCount = Math.max(0, this.__serviceRequestCount - 1);
    if (this.__serviceRequestCount > 0) return;
    // any delay becomes a second in a hidden window, and a sync has many steps
    setTimeout(() => this.complete(), globalThis.document?.hidden ? 0 : COMPLETION_DELAY);
  }

  /** Keeps the step from completing before the work has ended, successfully or not. */
  __track<Result>(work: PromiseLike<Result>): Outcome<Result> {
    this.__serviceRequestCount++;
    return KLOR.Deferred.of(work)
      .always(() => this._complete())
      .promise();
  }

  /**
   * Lets the step work after its end, which isn't reported again. Resolves when nothing is outstanding any more. As an `async`
   * method it would count itself, and wait for ever.
   */
  __workAgain(work: () => Promise<unknown>): Promise<unknown> {
    this._cleanUp();
    const end = new Promise<void>((done) => {
      this.__onCompleted = done;
    });
    return Promise.all([this.__track(work()).done(() => this.complete()), end]);
  }

  /** Ends the run on its last step. */
  async cleanUp(): Promise<void> {
    await endRun(this);
  }

  /**
   * Downloads these records, and returns the ids of those that the server has sent. Steps that do something else with what the
   * server names replace this, as those of a purge do.
   */
  async _commonSyncObjectRecords(
    requests: readonly ObjectRequest[],
    action: DownloadAction,
    handling?: Handling,
  ): Promise<string[]> {
    return downloadRecords(this, requests, action, handling);
  }

  /** Called when the answer to a request got lost. The same request may be sent again. */
  __onUnheard(_request: ServerRequest): void {}

  /** Counts a file that is about to be transferred, in steps that report this. */
  incrementProgress(): void {}

  stop(): void {
    this.__stopped = true;
  }

  pause(): void {
    this.__resumeHandlers ??= [];
  }

  /** Ends a pause. If the step wasn't paused, its whole group runs once more. */
  resume(): void {
    if (!this.__resumeHandlers) {
      if (this.getSyncManager().repeatGroup()) this._complete();
      return;
    }
    for (let handler = this.__resumeHandlers.shift(); handler; handler = this.__resumeHandlers.shift()) {
      handler.call(this);
    }
    this.__resumeHandlers = undefined;
  }

  _addResumeHandler(handler: () => void): void {
    if (this.__resumeHandlers) this.__resumeHandlers.push(handler);
    else handler.call(this);
  }

  /** Pauses everything that belongs to the step's run. */
  _pauseSync(): void {
    const { sideRun } = this.__parent;
    if (sideRun) sideRun.pause();
    else this.getSyncManager().pauseSync();
  }

  /** Makes the run end as failed. */
  _fail(): void {
    this._setState("FAILED", true);
  }

  /**
   * Makes the run end as failed, but lets a data sync do its work before, and a first sync fill the device. Other runs leave the
   * device as it was.
   */
  __failInTheEnd(error: unknown, name = this.__name): void {
    this.#report(error);
    this._setState("FAILURE_OF_OTHERS", name);
    if (!this._isDataSync() && !this._isInitialSync()) this._fail();
  }

  /** Lets the step run, and complete, once more. */
  _cleanUp(): void {
    this.__finallyComplete = false;
  }

  getName(): string {
    return this.__name;
  }

  getDescription(): string {
    const [tag, text] = this.__description ?? ["", this.__name];
    return translate(tag, text);
  }

  getSyncManager(): SyncManager {
    return KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!;
  }

  /** The type of the main run, if the step belongs to it. */
  getSyncType(): SyncType | undefined {
    return this.__parent.sideRun ? undefined : this.getSyncManager().getSyncType();
  }

  _isInitialSync(): boolean {
    return this.getSyncManager().isInitialSync(this.getSyncType());
  }

  /** Also true for an initial sync, which brings the configuration as well. */
  _isConfigSync(): boolean {
    return this.getSyncManager().isConfigSync(this.getSyncType());
  }

  _isDataSync(): boolean {
    return this.getSyncManager().isDataSync(this.getSyncType());
  }

  __isPurge(): boolean {
    return this.getSyncManager().isDataPurge(this.getSyncType());
  }

  isEnableLogging(): boolean {
    return !this.__parent.sideRun && this.getSyncManager().isEnableLogging();
  }

  /** Undefined once the step has been stopped: its results no longer count. */
  getSyncThread(): unknown {
    return this.__stopped ? undefined : this;
  }

  _getState(): RunState;
  _getState<Key extends keyof RunState>(key: Key): RunState[Key];
  _getState(key?: keyof RunState): unknown {
    const state: RunState = this.__parent.getState?.() ?? {};
    return key ? state[key] : state;
  }

  _setState<Key extends keyof RunState>(key: Key, value: RunState[Key]): void {
    this.__parent.setState?.(key, value);
  }

  /** Returns the value that all steps of the run share under a key, for a step that adds to it. */
  __shared<Key extends keyof RunState>(key: Key, empty: NonNullable<RunState[Key]>): NonNullable<RunState[Key]> {
    const shared = this._getState(key) ?? empty;
    this._setState(key, shared);
    return shared;
  }

  _getClientId(): string | undefined {
    return this.__requestId;
  }

  _hasClientId(): boolean {
    return Boolean(this.__requestId);
  }

  _getClientUuid(): string {
    return String(KLOR.getClient().getApplicationParameter("client-uuid") ?? "");
  }

  /** The technician's id, or an empty text if nobody is known yet. */
  _getUserId(): string {
    const console = KLOR.getCurrentApplication() as { getUserInfo?(): UserInfo } | undefined;
    const id = console?.getUserInfo?.()?.UserId || this._getState("USER_INFO")?.UserId;
    if (!id) this.__onInfo("Neither the application nor the run knows the id of the user");
    return id || "";
  }

  #giveUp(error: unknown): void {
    this.#report(error);
    this._fail();
  }

  #report(error: unknown): void {
    this.__logger.error(error);
    this.__onError(`${this.__name} failed: ${error}`);
  }
}

takeCallbacks(SyncStep, ["cleanUp", "_commonSyncObjectRecords"]);
nameForOffices(SyncStep);

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncEvent", SyncStep);
