/*
 * Takes a group of steps from their creation to their common end, and passes what they report on
 * to the manager as events. Each step reports its start while it is constructed, which raises a
 * counter, and its end, which lowers it; at zero the group is complete and the owner's callback
 * gets the step that ended last. The steps reach the run's state through this object, their
 * parent.
 */
import { BaseObject } from "#lib/api";
import type { Logger } from "#lib/services/logging";
import { guardOthers, KLOR } from "#lib/utils";
import type {
  EventSink,
  GroupParameters,
  PausableRun,
  RequestState,
  RunState,
  SharesRunState,
  StepHandlers,
  StepProgress,
} from "../api.ts";
import type { SyncStep } from "../sync-step.ts";

/**
 * Steps are found by their name in this package, so a class that an office's module registers here
 * can be named in a group.
 */
const STEPS = "com.tarvonel.client.sync.api";

/** Runs the steps of one group side by side, and tells the sync manager what happens in them. */
export class SyncEventCollection extends BaseObject implements SharesRunState {
  readonly #logger = KLOR.getLoggingService().getLogger("SYNC-API");
  readonly #state: RunState;
  #steps: SyncStep[] = [];
  /** Steps that have started and not completed. */
  #running = 0;

  constructor(
    private readonly manager: EventSink,
    private readonly params: GroupParameters = {},
  ) {
    super();
    // The object is kept and not copied: what the steps set in it is seen by whoever passed it in.
    this.#state = params.state ?? {};
  }

  get sideRun(): PausableRun | undefined {
    return this.params.sideRun;
  }

  triggerAll(): void {
    // A stopped step doesn't report its end any more, so a late one from an earlier call can't
    // lower the new count.
    this.stopAll();
    this.#running = 0;
    const names = (this.params.eventGroup ?? []).filter(Boolean);
    // An empty group doesn't announce a start, but its end is still reported below, so the run
    // goes on.
    if (names.length > 0) this.manager.dispatchEvent("SYNC_GROUP_STARTED", this);
    // all steps exist before the first one begins, so that none can end the group early
    this.#steps = this.#createSteps(names);
    if (this.#steps.length === 0) this.#complete();
    for (const step of [...this.#steps]) {
      step[guardOthers](() => step.trigger()); // our own steps see to their failures themselves
      // Ends a step that has begun nothing to wait for. While something is outstanding this does
      // nothing, and the step completes by itself later.
      step.complete();
    }
  }

  stopAll(): void {
    for (const step of this.#steps) step.stop();
  }

  pauseAll(): void {
    for (const step of this.#steps) step.pause();
  }

  resumeAll(): void {
    for (const step of [...this.#steps]) step.resume();
    this.setState("CONNECTION_WARNED", false);
  }

  getState(): RunState;
  getState<Key extends keyof RunState>(key: Key): RunState[Key];
  getState(key?: keyof RunState): unknown {
    return key ? this.#state[key] : this.#state;
  }

  setState<Key extends keyof RunState>(key: Key, value: RunState[Key]): void {
    if (key) Object.assign(this.#state, { [key]: value });
  }

  getLogger(): Logger {
    return this.#logger;
  }

  __onEventInfo(message: string, syncEvent: SyncStep): void {
    this.#logger.info(message);
    this.manager.dispatchEvent("SYNC_INFO", { message, syncEvent });
  }

  __onEventError(message: string): void {
    this.#logger.error(message);
    this.manager.dispatchEvent("SYNC_ERROR", message);
  }

  /**
   * Called from the constructor of the step, before it is in the list or triggered. With two steps
   * the counter is at 2 when the first one begins, so its end leaves 1 and the group stays open.
   */
  __onEventStarted(step: SyncStep): void {
    this.#running++;
    this.manager.dispatchEvent("SYNC_EVENT_STARTED", step);
  }

  __onEventProgress(progress: StepProgress): void {
    this.manager.dispatchEvent("SYNC_EVENT_PROGRESS", progress);
  }

  __onEventCompleted(step: SyncStep): void {
    this.#running--;
    // Sent before the check, so that the end of the last step is heard before the end of the
    // group.
    this.manager.dispatchEvent("SYNC_EVENT_COMPLETED", step);
    if (this.#running === 0) this.#complete(step);
  }

  __onEventRequestStarted(request: RequestState): void {
    this.manager.dispatchEvent("SYNC_EVENT_REQUEST_STARTED", request);
  }

  __onEventRequestCompleted(request: RequestState): void {
    this.manager.dispatchEvent("SYNC_EVENT_REQUEST_COMPLETED", request);
  }

  /** Reported once, and again only after the run has been resumed. */
  __onEventConnectionWarning(step: SyncStep): void {
    if (this.getState("CONNECTION_WARNED")) return;
    this.setState("CONNECTION_WARNED", true);
    this.manager.dispatchEvent("SYNC_EVENT_CONNECTION_WARNING", step);
  }

  __onConnectionLoss(message: string): void {
    this.#logger.info(message);
    this.manager.dispatchEvent("SYNC_CONNECTION_LOSS");
  }

  /** Creates all steps or none: a run that lacks a step would leave the device with half of what it needs. */
  #createSteps(names: string[]): SyncStep[] {
    // Looked up before any step is created, since creating one reports its start. If B and C are
    // missing from A, B and C, the message names both and A never starts.
    const missing = names.filter((name) => !KLOR.getClass(`${STEPS}.${name}`, true));
    try {
      if (missing.length > 0) throw `Sync event not found: ${missing.join(", ")}`;
      return names.map((name) => this.#createStep(name));
    } catch (error) {
      this.#logger.error(error);
      // The failure is left in the run's state instead of being thrown. The empty list then makes
      // triggerAll complete the group at once, so nobody waits for steps that don't exist.
      this.setState("FAILED", true);
      this.setState("ERROR_MESSAGE", String(error));
      return [];
    }
  }

  #createStep(name: string): SyncStep {
    // HANDLERS takes its methods from the prototype, so it is defined below the class. It is read
    // only here, when a step is created.
    const parameters = { requestId: this.params.requestId, ...HANDLERS };
    // The last argument becomes the parent of the step, on which the handlers are called.
    return KLOR.create<SyncStep>(`${STEPS}.${name}`, parameters, name, this);
  }

  #complete(lastStep?: SyncStep): void {
    this.manager.dispatchEvent("SYNC_GROUP_COMPLETED", this);
    // Comes after the event, so listeners hear of the end before the owner can begin anything
    // else. There is no last step if none was created.
    this.params.onCompleted?.(lastStep);
  }
}

/** Steps call these with their runner as `this`. */
const HANDLERS: StepHandlers = {
  onInfo: SyncEventCollection.prototype.__onEventInfo,
  onError: SyncEventCollection.prototype.__onEventError,
  onStarted: SyncEventCollection.prototype.__onEventStarted,
  onProgress: SyncEventCollection.prototype.__onEventProgress,
  onCompleted: SyncEventCollection.prototype.__onEventCompleted,
  onRequestStarted: SyncEventCollection.prototype.__onEventRequestStarted,
  onRequestCompleted: SyncEventCollection.prototype.__onEventRequestCompleted,
  onConnectionWarning: SyncEventCollection.prototype.__onEventConnectionWarning,
  onConnectionLoss: SyncEventCollection.prototype.__onConnectionLoss,
};

KLOR.Package(STEPS).Class("SyncEventCollection", SyncEventCollection);
