import { EventDispatcher, News } from "#lib/api";
import { KLOR } from "#lib/utils";

/** What is on screen: the app, the view, and the contents of the title bar. */
export interface NavigationState {
  index?: number;
  app?: string;
  /** Absent for the app's default view. */
  view?: string;
  options?: Record<string, unknown>;
  consoleInstanceId?: number;
  viewInstanceId?: string;
  /** The view has finished: going back skips this state. */
  isFinished?: boolean;
  windowTitle?: string;
  windowTitleTap?: () => void;
  subTitle?: string;
  /** Whether the title is markup. Phones otherwise show it as plain text. */
  overrideHtmlEncode?: boolean;
  /** The text of the next state's back button; false hides that button. */
  backText?: string | false | null;
  hideMenuBar?: boolean;
  hideBackButton?: boolean;
  leftItem?: unknown;
  leftHeader?: unknown;
  centerItem?: unknown;
  rightItem?: unknown;
  rightHeader?: unknown;
  disableActionMenu?: boolean | null;
  hideContextMenu?: boolean;
  disableNavMenu?: boolean;
  /** For one call only: with `noEvent`, listeners aren't told of the change. */
  stateParameters?: { noEvent?: boolean };
}

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.statemanager": StateService;
  }
}

/**
 * The console's history: a stack of states with a current one. After going back, the states above stay until they are
 * overwritten.
 */
export class StateService extends EventDispatcher {
  #states: (NavigationState | undefined)[] = [];
  #index = 0;

  pushState(given: NavigationState): NavigationState {
    const { stateParameters, state } = prepared(given);
    if (this.getState()) this.#index++;
    const overwritten = this.getState();
    this.#store(state);
    if (overwritten && !stateParameters?.noEvent) this.triggerStateDestroyed(overwritten);
    this.triggerStateChange();
    return this.getState()!;
  }

  replaceState(given: NavigationState): NavigationState {
    const { stateParameters, state } = prepared(given);
    const replaced = this.getState();
    this.#store(state);
    if (!stateParameters?.noEvent) {
      if (replaced) this.triggerStateDestroyed(replaced);
      this.triggerStateChange();
    }
    return this.getState()!;
  }

  /** Changes the current state in place. */
  modifyState({ stateParameters, ...changes }: NavigationState): NavigationState | undefined {
    const state = this.getState();
    if (!state) return undefined;
    Object.assign(state, changes);
    if (!stateParameters?.noEvent) this.triggerStateChange("STATE_MODIFIED");
    return state;
  }

  #store(state: NavigationState): void {
    this.#states[this.#index] = Object.assign(state, { index: this.#index });
  }

  getState(position = this.#index): NavigationState | undefined {
    return this.#states[position];
  }

  getPriorState(): NavigationState | undefined {
    return this.#index > 0 ? this.#states[this.#index - 1] : undefined;
  }

  getIndex(): number {
    return this.#index;
  }

  back(): void {
    this.go(-1);
  }

  forward(): void {
    this.go(1);
  }

  /** Does nothing if there is no state that many steps away. */
  go(steps: number): void {
    if (!this.getState(this.#index + steps)) return;
    this.#index += steps;
    this.triggerStateChange();
  }

  /** Empties the history. The caller decides what comes on screen next. */
  reset(): void {
    const states = this.#states;
    this.#index = 0;
    this.#states = [];
    for (const state of states) if (state) this.triggerStateDestroyed(state);
  }

  /** The topmost state with that value, even above the current one. A number and its text count as equal. */
  findByField<Field extends keyof NavigationState>(field: Field, value: unknown): NavigationState | false {
    const isMeant = (state?: NavigationState) => state?.[field] !== undefined && String(state[field]) === String(value);
    return this.#states.findLast(isMeant) ?? false;
  }

  triggerStateChange(type = "STATE_CHANGE"): void {
    this.triggerEvent(new News(type, this, this.getState()));
  }

  triggerStateDestroyed(state: NavigationState): void {
    this.triggerEvent(new News("STATE_DESTROYED", this, state));
  }
}

/** Returns the caller's own object, so that the caller sees later changes of the state. */
function prepared(state: NavigationState) {
  const { stateParameters } = state;
  delete state.stateParameters;
  return { stateParameters, state };
}

KLOR.Package("com.tarvonel.client.dpxconsole.utils").Class("StateService", StateService);
