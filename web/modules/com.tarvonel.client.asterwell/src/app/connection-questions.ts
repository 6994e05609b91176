/*
 * Gathers requests that failed around the same time into one yes-or-no dialog. The first failure
 * opens the dialog and later ones only join the list. The answer then runs onRetry or onCancel of
 * each request in it.
 */
import type { RequestChoice } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer";
import { confirm } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";

const retry = () => translateWords("Retry");

const QUESTIONS = {
  // Functions, so that the texts are translated when the question is asked and not when the module
  // loads.
  weak: () => ({
    title: translate("GRLENS001_TAG108"),
    message: translate("GRLENS001_TAG109"),
    yes: translate("GRLENS001_TAG107"),
  }),
  lost: () => ({ title: translate("GRLENS001_TAG110"), message: translate("GRLENS001_TAG111"), yes: retry() }),
  refused: () => ({ title: translate("GRLENS001_TAG114"), message: translate("GRLENS001_TAG113"), yes: retry() }),
};

/** Asks what to do about failed requests. The answer also applies to requests that fail while the question is open. */
export class ConnectionQuestions {
  #waiting: RequestChoice[] = [];

  constructor(private readonly workEnds: () => Promise<void>) {}

  async ask(about: keyof typeof QUESTIONS, choice: RequestChoice): Promise<void> {
    this.#waiting.push(choice);
    if (this.#waiting.length > 1) return;
    await this.workEnds();
    const question = QUESTIONS[about]();
    const message = choice.errorMessage ? translateWords(choice.errorMessage) : question.message;
    // Read after the wait, so it comes from the newest request by then, while the texts come from
    // the first.
    const { decided } = this.#waiting.at(-1)!;
    const isRetry = await confirm({ ...question, message, no: translate("GRLENS001_TAG098"), decided });
    const choices = this.#waiting;
    // Emptied before the callbacks run, so that a retry which fails again opens a new question.
    this.#waiting = [];
    for (const { onRetry, onCancel } of choices) (isRetry ? onRetry : onCancel)?.();
  }
}
