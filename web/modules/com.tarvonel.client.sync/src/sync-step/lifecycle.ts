import { BaseObject } from "#lib/api";
import type { Logger } from "#lib/services/logging";
import { isOutcome, KLOR, type Outcome } from "#lib/utils";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { translate } from "#toolkit/core/texts";
import type { RunState, StepHandlers, StepParameters, StepParent, SyncManager, SyncType } from "../api.ts";
import type { SyncStep } from "./sync-step.ts";

/** How long a step waits after an answer for further requests that the answer leads to. */
const COMPLETION_DELAY = 10;

type Report<Name extends keyof StepHandlers> = (
  ...values: Parameters<StepHandlers[Name]> extends [...infer Own, SyncStep] ? Own : []
) => void;

/**
 * A step from its start to its end: it reports to its runner, counts what it is still waiting for, and can be paused.
 *
 * A step is complete when nothing that it has counted is outstanding. Its own work counts, and so does every request that it
 * sends. Other work that takes time has to be passed to `_track`.
 */
export class StepLifecycle extends BaseObject {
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
  readonly #onCompleted: () => void;

  __serviceRequestCount = 0;
  __stopped = false;
  __finallyComplete = false;
  /** Called at the end of a pause. Undefined while the step isn't paused. */
  __resumeHandlers?: (() => void)[];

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
    this.#onCompleted = reportTo(parameters.onCompleted);
    reportTo(parameters.onStarted)();
  }

  /** Starts the step's work, and completes the step when that is done. Steps of other modules may replace this. */
  trigger(): void {
    if (!this.__stopped) this._guard(() => this.perform())?.always(() => this.complete());
  }

  /**
   * Runs work of the step. If it fails, at once or later, the run ends as failed. If the run didn't end, it would hold up all
   * others.
   */
  _guard(work: () => unknown, fail = (error: unknown) => this.#giveUp(error)): Outcome | undefined {
    try {
      const outcome = work();
      return isOutcome(outcome) ? this._track(outcome).fail(fail) : undefined;
    } catch (error) {
      return void fail(error);
    }
  }

  /** The same for code of other modules. When it fails, this doesn't hold up the technician's own work. */
  _guardOthers(work: () => unknown): Outcome | undefined {
    return this._guard(work, (error) => this._failInTheEnd(error));
  }

  /** The step's own work. */
  protected perform(): void | PromiseLike<void> {}

  /** Reports the end of the step, unless something is still outstanding. */
  complete(): void {
    if (this.__serviceRequestCount > 0 || this.__finallyComplete || this.__stopped) return;
    this.__finallyComplete = true;
    this.#onCompleted();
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
  _track<Result>(work: PromiseLike<Result>): Outcome<Result> {
    this.__serviceRequestCount++;
    return KLOR.Deferred.of(work)
      .always(() => this._complete())
      .promise();
  }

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
  _failInTheEnd(error: unknown, name = this.__name): void {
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

  _isPurge(): boolean {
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
  _shared<Key extends keyof RunState>(key: Key, empty: NonNullable<RunState[Key]>): NonNullable<RunState[Key]> {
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
