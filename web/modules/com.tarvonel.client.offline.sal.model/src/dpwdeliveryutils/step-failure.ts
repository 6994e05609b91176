import { getConsole, getTranslations } from "../utils/colleagues.ts";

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
  const texts = getTranslations().getDictionary("IPAD");
  return failure(texts.T("IPAD023_TAG006", "Process not found; check your configuration"));
}

/** For steps that nobody waits for. */
export function tell({ text: message }: StepFailure): void {
  getConsole()?.getApplicationErrorHandler().notifyApplicationError({ message });
}
