/*
 * Hands the edits whose saves are still under way to the next page under one key, which turns them
 * back into records there.
 */
import { leaveToNextPage, takeFromLastPage } from "../next-page.ts";
import { EditedRecord, recordsBeingSaved } from "./edited-record.ts";

const KEY = "explorer.unfinished-edits";

export function leaveUnfinished(): void {
  leaveToNextPage(KEY, recordsBeingSaved());
}

export function takeUnfinished(): EditedRecord[] {
  return takeFromLastPage<ConstructorParameters<typeof EditedRecord>>(KEY).map((record) => new EditedRecord(...record));
}
