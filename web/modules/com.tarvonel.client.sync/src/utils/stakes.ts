/*
 * Works out what a technician would give up in a sync conflict. The disputed fields stored with
 * the conflict name the places to compare; the record supplies the technician's value at each of
 * them, and both lists are put into words side by side. The logged changes then add what was
 * edited outside those places, and for a deleted record the lines and files under it are counted
 * by kind.
 */
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { notesInChecklists } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { isFollowingTime } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/event-fields";
import { storedPart } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import {
  type FieldValues,
  type LoggedChange,
  parseSyncRecord,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { readComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import {
  changedIn,
  type Place,
  placesIn,
  valueAt,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/disputed-fields";
import { editIn } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/edits";
import { readLoggedRows } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { isSame } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { DELETED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { translateWords } from "#toolkit/core/texts";
import { inWords } from "./in-words.ts";

/** What is at stake in a conflict, in the technician's words. */
export interface Stakes {
  /** What both sides have changed. An empty value is an empty text. */
  differences: { label: string; mine: string; theirs: string }[];
  /**
   * What else is lost if the technician uses the server's version: the names of fields, questions and readings, and how many lines
   * and files of a deleted record.
   */
  others: string[];
}

export async function readStakes(
  { Id, disputed, error_message }: Pick<Row<"ClientSyncConflict">, "Id" | "disputed" | "error_message">,
  objectName: string,
  record: FieldValues,
): Promise<Stakes> {
  // Changes to the record itself and to what hangs below it arrive in one list; the two filters
  // below tell them apart by Id and parentId.
  const logged = (await readLoggedRows([Id], [Id])).map(parseSyncRecord);
  const changes = logged.filter((change) => change.Id === Id && change.newValues);
  const lines = error_message === DELETED ? logged.filter(({ parentId }) => parentId === Id) : [];
  const theirs = placesIn(disputed ? JSON.parse(disputed) : {});
  // Mapped from theirs, so both lists have the same length and order. The comparison further down
  // matches them by index alone.
  const mine = theirs.map((place): Place => ({ ...place, value: storedPart(valueAt(place, record)) }));
  const unseen = await filledByThemselves(Id, objectName);
  // Field and part must both match: if one part of a field is disputed, an edit to another part of
  // the same field still counts as lost.
  const isElsewhere = (place: Place) => !theirs.some((each) => each.field === place.field && each.part === place.part);
  const others = changes
    .flatMap((change) => placesIn(changedIn(editIn(change))))
    .filter((place) => isElsewhere(place) && !unseen(place.field));
  const [here, there, lost] = await Promise.all(
    [mine, theirs, others].map((places) => inWords(places, Id, objectName)),
  );
  // If the first of two disputed places is equal on both sides, it yields nothing, and the second
  // still reads index 1 of each list. Places without a label are dropped too. Among the others,
  // the Set keeps a name once, however many logged changes touched it.
  return {
    differences: theirs.flatMap(({ value }, at) => {
      const { label, text } = here![at]!;
      return isSame(value, mine[at]!.value) || !label ? [] : [{ label, mine: text, theirs: there![at]!.text }];
    }),
    others: [...new Set([...lost!.map(({ label }) => label), ...(await countLines(lines))])].filter(Boolean),
  };
}

async function countLines(lines: readonly LoggedChange[]): Promise<string[]> {
  // Ids that lead to no table share one group, which is labelled as files. Three lines of one
  // object and two files give two entries, ending in "(3)" and "(2)".
  const byObject = groupsOf(lines, ({ Id }) => getTableForId(Id));
  return Promise.all(
    Array.from(byObject, async ([objectName, { length }]) => {
      const label = objectName ? (await shareDescribe(objectName)).label : translateWords("Files");
      return `${label} (${length})`;
    }),
  );
}

/** Nobody misses what formulas, checklists and appointments fill in by themselves. */
async function filledByThemselves(Id: string, objectName: string): Promise<(field: string) => boolean> {
  // Read once before the check is returned, so that the filter can ask about each field without
  // waiting. Since "in" looks at keys, a computed field counts even if its value is null.
  const computed = (await readComputedFields()).find(({ recordId }) => recordId === Id)?.values ?? {};
  const notes = notesInChecklists();
  return (field) => field in computed || notes.includes(field) || isFollowingTime(objectName, field);
}
