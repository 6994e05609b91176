import { KLOR } from "#lib/utils";
import { translatePageWords } from "./texts.ts";

/** What an office can configure wrongly, and what the technician reads then. */
const SENTENCES = {
  conditions: "These conditions can't be checked until the office changes them: {{name}}",
  filter: "This device can't use a filter of this search, and finds nothing. Your office can help: {{name}}",
  formulas: "These fields can't be computed until the office changes their formulas: {{name}}",
  part: "This can't be shown until the office changes it: {{name}}",
  rule: "This rule can't be checked until the office changes it: {{name}}",
  search: "This search can't be used until the office changes it: {{name}}",
  step: "This step did not work. Please tell your office: {{name}}",
  syncStep: "A part that your office has added to the synchronization did not work. Please tell your office: {{name}}",
};

/**
 * Tells a mistake in what the office has configured: the technician reads the sentence that this returns, and the office finds
 * the details in the log. Callers that show markup give the name as markup.
 */
export function officeMistake(what: keyof typeof SENTENCES, name: string, details?: unknown): string {
  const sentence = SENTENCES[what];
  KLOR.getLoggingService()
    .getLogger("OFFICE")
    .error([KLOR.string.substitute(sentence, { name }), details].filter(Boolean).join(": "));
  return KLOR.string.substitute(translatePageWords(sentence), { name });
}
