import { hasConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { EventSink, RunState, StepGroup } from "../api.ts";
import { SyncEventCollection } from "../sync-step/sync-event-collection.ts";

export interface SideRunParameters {
  group: StepGroup;
  state?: RunState;
  /** The only one that receives the run's events. */
  listener: EventSink;
  onCompleted(): void;
}

/** A group of steps beside the main run. Its state, its pauses and its listeners are its own. */
export class SideRun {
  readonly #runner: SyncEventCollection;
  #phase: "running" | "paused" | "over" = "running";

  constructor({ group, state = {}, listener, onCompleted }: SideRunParameters) {
    this.#runner = new SyncEventCollection(listener, {
      eventGroup: group,
      state,
      sideRun: this,
      onCompleted: () => {
        if (this.#phase === "over") return;
        this.#phase = "over";
        onCompleted();
      },
    });
  }

  start(): void {
    this.#runner.triggerAll();
  }

  stop(): void {
    this.#phase = "over";
    this.#runner.stopAll();
  }

  /** Pauses the run until there is a connection again. */
  pause(): void {
    if (this.#phase !== "running") return;
    this.#phase = "paused";
    this.#runner.pauseAll();
    void this.#resumeWhenConnected();
  }

  resume(): void {
    if (this.#phase !== "paused") return;
    this.#phase = "running";
    this.#runner.resumeAll();
  }

  async #resumeWhenConnected(): Promise<void> {
    while (this.#phase === "paused") {
      if (await hasConnection()) this.resume();
    }
  }
}
