import { translate, translateWizard } from "#toolkit/core/texts";
import { getConsole } from "../utils/colleagues.ts";

/** Why a step failed, in the form that message boxes take. */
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

/** For documents, which need a record that the server knows. */
export function notSynced(): StepFailure {
  return failure(translateWizard("TAG0027", "You can not generate a document until this record has synced"));
}

/** Shows the failure of a step that no caller waits for. */
export function tell({ text: message }: StepFailure): void {
  getConsole()?.getApplicationErrorHandler().notifyApplicationError({ message });
}
