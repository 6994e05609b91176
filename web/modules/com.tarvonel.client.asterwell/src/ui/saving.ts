import { TypingPause } from "#lib/utils/typing-pause";
import { tellUnsaved } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer";
import { alert } from "#modules/com.tarvonel.client.asterwell.ui.components/src/questions";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import type { RunningSaves } from "./running-saves.ts";
import { application } from "./screen.ts";

/**
 * Blocks the screen until the request has ended, and then shows its result. If nothing could be saved, the technician is told.
 */
export async function saving<Answer>(request: PromiseLike<Answer>, show: (answer: Answer) => unknown): Promise<void> {
  const explorer = application();
  explorer.blockUI();
  try {
    await Promise.resolve(request).then(show, tellUnsaved);
  } finally {
    explorer.unblockUI();
  }
}

/** Also saves while the cursor is still in the field, since the battery may run out before the technician leaves it. */
export function saveWhileTyping(element: HTMLElement, save: () => void, signal: AbortSignal): void {
  const pause = new TypingPause(500);
  element.addEventListener("input", () => pause.wait(save), { signal });
  signal.addEventListener("abort", () => pause.cancel());
}

/** The message that a record, or some of its fields, could not be saved. */
export function unsaved(record: string, fields: readonly string[] = []): string {
  const name = fields.length > 0 ? `${record}: ${fields.join(", ")}` : record;
  return translateWords("{{name}} could not be saved.", { name });
}

/** Tells the technician which fields hold text that can't be stored. Resolves when they have closed the message. */
export function tellOfLoss(fields: readonly string[], name: string): Promise<void> {
  return alert({ title: translate("GRLENS001_TAG057"), message: unsaved(name, fields) });
}

/** Fired before another window replaces this one. The device waits for `saved`. */
type Interruption = Event & { waitUntil?(saved: Promise<void>): void };

/**
 * Saves the last edits when the page is hidden, since it may never be shown again. Saves that don't finish in time are left to
 * the next page.
 */
export function saveOutOfSight(save: () => Promise<void>, saves: RunningSaves<object>, signal: AbortSignal): void {
  document.addEventListener("visibilitychange", save, { signal });
  globalThis.addEventListener("pagehide", save, { signal });
  globalThis.addEventListener("pagehide", () => saves.leaveToNextPage(), { signal });
  globalThis.addEventListener("interrupt", (event: Interruption) => event.waitUntil?.(save()), { signal });
}
