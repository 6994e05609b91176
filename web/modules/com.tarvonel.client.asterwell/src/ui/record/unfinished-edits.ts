import { leaveToNextPage, takeFromLastPage } from "../next-page.ts";
import { EditedRecord, recordsBeingSaved } from "./edited-record.ts";

const KEY = "explorer.unfinished-edits";

/** Beside what is being saved, the record on the screen may hold an edit that waits for a correction. */
export function leaveUnfinished(shown?: EditedRecord): void {
  leaveToNextPage(KEY, [...new Set([...recordsBeingSaved(), ...(shown && !shown.isStored ? [shown] : [])])]);
}

export function takeUnfinished(): EditedRecord[] {
  return takeFromLastPage<ConstructorParameters<typeof EditedRecord>>(KEY).map((record) => new EditedRecord(...record));
}
