import { Event, EventDispatcher } from "#lib/api";
import type { TransientState } from "#toolkit/core/floating";

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.transientstatemanager": TransientStateService;
  }
}

/** The popups that are open, the newest on top: the back key closes that one first. */
export class TransientStateService extends EventDispatcher {
  readonly #states: TransientState[] = [];

  pushState(entry?: TransientState): void {
    if (!entry?.state || !entry.handler || this.#indexOf(entry) >= 0) return;
    entry.scope ??= entry.state;
    this.#states.push(entry);
    this.triggerStateAdded(entry);
  }

  /** Removes a popup, wherever it is in the stack. */
  pullState(entry?: TransientState): boolean {
    const index = entry ? this.#indexOf(entry) : -1;
    if (!entry || index < 0) return false;
    this.#states.splice(index, 1);
    this.triggerStateRemoved(entry);
    return true;
  }

  /** Closes the newest popup. Returns false if there is none. */
  nextState(): boolean {
    const entry = this.#states.pop();
    if (entry) this.triggerHandleState(entry);
    return entry !== undefined;
  }

  triggerStateAdded(entry: TransientState): void {
    this.triggerEvent(new Event("ADDED_TRANSIENT_STATE", this, entry));
  }

  triggerStateRemoved(entry: TransientState): void {
    this.triggerEvent(new Event("REMOVED_TRANSIENT_STATE", this, entry));
  }

  /** Asks the code that shows the popup to close it. */
  triggerHandleState(entry: TransientState): void {
    this.triggerEvent(new Event("HANDLE_TRANSIENT_STATE", this, entry));
  }

  #indexOf({ state }: TransientState): number {
    return this.#states.findIndex((entry) => entry.state === state);
  }
}
