/*
 * Tells listeners how far a longer job has come. The job calls start, then finishStep after each
 * step, then finish; each call triggers an event that is given the monitor, whose counters hold
 * the state. The package registration at the end makes both classes known to KLOR.
 */
import { EventDispatcher, News } from "#lib/api/event";
import { KLOR } from "#lib/utils";

export interface StepParameters {
  stepTitle: string;
}

/** "LOAD_STARTED", "STEP_FINISHED" or "LOAD_FINISHED". */
export class LoadProgressEvent extends News<StepParameters | undefined> {}

/** Tells its listeners about the progress of longer work. */
export class LoadProgressMonitor extends EventDispatcher {
  totalSteps = 0;
  currentStep = 0;

  start({ totalSteps = 0, params }: { totalSteps?: number; params?: StepParameters }): void {
    this.totalSteps = totalSteps;
    this.currentStep = 1;
    this.#fire("LOAD_STARTED", params);
  }

  finishStep(params?: StepParameters): void {
    this.#fire("STEP_FINISHED", params);
    // Raised after the event is triggered, so the event for the first step goes out while
    // currentStep is still 1.
    this.currentStep++;
  }

  finish(): void {
    this.#fire("LOAD_FINISHED");
  }

  #fire(type: string, params?: StepParameters): void {
    this.triggerEvent(new LoadProgressEvent(type, this, params));
  }
}

const core = KLOR.Package("com.tarvonel.client.lib.core");
core.Class("LoadProgressEvent", LoadProgressEvent);
core.Class("LoadProgressMonitor", LoadProgressMonitor);
