/** Names the drafts of unfinished documents. */
import type { Sql } from "#lib/utils/sql";
import type { DocumentKey } from "../dpxopdocdeliveryoperations/requests.ts";
import { DRAFT } from "../utils/draft.ts";
import { deleteFrom } from "../utils/statements.ts";
import { allIdsOf } from "../utils/sync-data/open-records.ts";

/** The prefix for the keys of drafts that store a document's text as it was when opened for signing. */
export const READ_TEXT = "REPORT.";

export function keyOfReadText({ processId, recordId }: DocumentKey): string {
  return `${READ_TEXT}${recordId}.${processId}`;
}

/** The key of the draft that stores what was typed into a document. */
export function keyOfEntries({ processId, recordId }: DocumentKey): string {
  return `REPORT_INPUT.${recordId}.${processId}`;
}

/** The statement that deletes both drafts of a document. */
export function forgettingDrafts({ processId, recordId }: DocumentKey): Sql {
  const keys = allIdsOf(recordId).map((id) => ({ processId, recordId: id }));
  return deleteFrom("ClientCache", {
    key: keys.flatMap((key) => [DRAFT + keyOfReadText(key), DRAFT + keyOfEntries(key)]),
  });
}
