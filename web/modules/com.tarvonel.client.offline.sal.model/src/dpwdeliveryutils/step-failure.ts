import { translate, translateWizard } from "#toolkit/core/texts";
import { getConsole } from "../utils/colleagues.ts";

/** Why a step did not work, as message boxes take it. */
export interface StepFailure {
  /** Markup. */
  text: string;
  type: "ERROR" | "INFO";
}

export function failure(text: string, type: StepFailure["type"] = "ERROR"): StepFailure {
  return { text, type };
}

export function processNotFound(): StepFailure {
  return failure(translate("IPAD023_TAG006", "Process not found; check your configuration"));
}

/** A document needs a record that is known by an id. */
export function notSynced(): StepFailure {
  return failure(translateWizard("TAG0027", "You can not generate a document until this record has synced"));
}

/** For steps that nobody waits for. */
export function tell({ text: message }: StepFailure): void {
  getConsole()?.getApplicationErrorHandler().notifyApplicationError({ message });
}
