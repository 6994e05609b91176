import type { EventDispatcher } from "#lib/api";
import type { EventSink, StepGroup, StepProgress } from "../api.ts";
import type { SyncStep } from "../sync-step.ts";
import type { SyncEvent } from "./events.ts";

/** What comes after the last step: the clean-up and the finish. */
const AFTER_STEPS = 2;

/** Turns the events of a run into "SYNC_PROGRESS". Steps that are added later may exceed the total. */
export function trackProgress(manager: EventSink, run: EventDispatcher, groups: readonly StepGroup[]): void {
  const totalCount = groups.flat().length + AFTER_STEPS;
  let currentStep = 0;
  const report = (progress: object) => manager.dispatchEvent("SYNC_PROGRESS", progress);
  run.bind("SYNC_EVENT_COMPLETED", ({ data: step }: SyncEvent<SyncStep>) => {
    report({ currentStep, totalCount, description: step!.getDescription(), eventName: step!.getName() });
    currentStep++;
  });
  run.bind("SYNC_EVENT_PROGRESS", ({ data }: SyncEvent<StepProgress>) => report({ recordCount: data?.recordCount }));
  run.bind("SYNC_COMPLETED", () => report({ currentStep: totalCount, totalCount }));
}
