import type { RequestState } from "../api.ts";

export interface FailedRun {
  errorMessage?: string;
  allFailures?: RequestState[];
}

/** Codes, addresses and whole answers, which only help somebody who looks for the cause. */
const TECHNICAL = /^(Error Code|Request error):|Response data structure: invalid$|[[{]"/;

/** What the technician reads about a failed run: the server's sentences as messages, and the rest as details. */
export function messagesOf({ errorMessage = "", allFailures = [] }: FailedRun = {}) {
  const errorMessages = new Set<string>();
  const errorDetails = new Set<string>();
  const tell = (text: string) => (TECHNICAL.test(text) ? errorDetails : errorMessages).add(text);
  for (const { errorData = [], errorMessage: detail } of allFailures) {
    const told = errorData.flatMap(({ errorMsg }) => errorMsg || []);
    for (const text of told) tell(text);
    if (!detail) continue;
    if (told.length === 0) tell(detail);
    errorDetails.add(detail);
  }
  if (errorMessage) tell(errorMessage);
  return { errorMessages: [...errorMessages], errorDetails: [...errorDetails] };
}
