import type { RequestState } from "../api.ts";

export interface FailedRun {
  errorMessage?: string;
  allFailures?: RequestState[];
}

/** What the technician reads of a failed run: the server's words, and the details behind them. */
export function messagesOf({ errorMessage, allFailures = [] }: FailedRun = {}) {
  const errorMessages: string[] = [];
  const errorDetails: string[] = [];
  for (const { errorData = [], errorMessage: detail } of allFailures) {
    const messages = errorData
      .map(({ errorMsg }) => errorMsg)
      .filter((message) => message !== undefined && message !== "");
    errorMessages.push(...(messages as string[]));
    if (!detail) continue;
    errorDetails.push(detail);
    if (messages.length === 0) errorMessages.push(detail);
  }
  if (errorMessage) errorMessages.push(errorMessage);
  return { errorMessages, errorDetails };
}
