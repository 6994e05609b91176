import { alert } from "#modules/com.tarvonel.client.asterwell.ui.components/src/questions";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import type { RunningSaves } from "./running-saves.ts";
import { application } from "./screen.ts";

/** Shows what has been saved. The screen stands still until then; when nothing could be saved, the technician hears of it. */
export async function saving<Answer>(request: PromiseLike<Answer>, show: (answer: Answer) => unknown): Promise<void> {
  const explorer = application();
  const tell = () => explorer.showQuickMessage("error", "This could not be saved. Please try again.");
  explorer.blockUI();
  try {
    await Promise.resolve(request).then(show, tell);
  } finally {
    explorer.unblockUI();
  }
}

/** How long typing pauses before it is saved, in milliseconds. */
const PAUSE = 500;

/** Saves what is typed also while the cursor stays in its field: the battery may be empty before somebody leaves it. */
export function saveWhileTyping(element: HTMLElement, save: () => void, signal: AbortSignal): void {
  let waiting: ReturnType<typeof setTimeout>;
  const wait = () => {
    clearTimeout(waiting);
    waiting = setTimeout(() => signal.aborted || save(), PAUSE);
  };
  element.addEventListener("input", wait, { signal });
}

/** Says that a record, or some fields of it, could not be saved. */
export function unsaved(record: string, fields: readonly string[] = []): string {
  const name = fields.length > 0 ? `${record}: ${fields.join(", ")}` : record;
  return translateWords("{{name}} could not be saved.", { name });
}

/** Says which fields hold something that can't be stored, and ends when the technician has read it. */
export function tellOfLoss(fields: readonly string[], name: string): Promise<void> {
  return alert({ title: translate("GRLENS001_TAG057"), message: unsaved(name, fields) });
}

/** Comes before another window takes the place of this one. The device waits for `saved`. */
type Interruption = Event & { waitUntil?(saved: Promise<void>): void };

/**
 * Saves what was typed last when the page goes out of sight: nobody knows whether it comes back. What it has no time for
 * is left to the next page.
 */
export function saveOutOfSight(save: () => Promise<void>, saves: RunningSaves<object>, signal: AbortSignal): void {
  document.addEventListener("visibilitychange", save, { signal });
  globalThis.addEventListener("pagehide", save, { signal });
  globalThis.addEventListener("pagehide", () => saves.leaveToNextPage(), { signal });
  globalThis.addEventListener("interrupt", (event: Interruption) => event.waitUntil?.(save()), { signal });
}
