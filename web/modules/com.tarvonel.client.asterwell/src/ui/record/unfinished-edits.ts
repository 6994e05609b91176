/** A page that goes has no time to store what was typed last. It leaves that to the next one. */
import { EditedRecord, recordsBeingSaved } from "./edited-record.ts";

const KEY = "explorer.unfinished-edits";

/** Beside what is being saved, the record on the screen may hold an edit that waits for a correction. */
export function leaveUnfinished(shown?: EditedRecord): void {
  const records = [...new Set([...recordsBeingSaved(), ...(shown && !shown.isStored ? [shown] : [])])];
  if (records.length === 0) return;
  localStorage.setItem(KEY, JSON.stringify(records));
  // a page that comes back does it by itself
  globalThis.addEventListener("pageshow", () => localStorage.removeItem(KEY), { once: true });
}

export function takeUnfinished(): EditedRecord[] {
  const left = localStorage.getItem(KEY) ?? "[]";
  localStorage.removeItem(KEY); // what can't be read must not stop every start
  const records = JSON.parse(left) as ConstructorParameters<typeof EditedRecord>[];
  return records.map((record) => new EditedRecord(...record));
}
