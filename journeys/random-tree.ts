/*
 * Lets a technician make one random change in the tree and keeps the day's book in step with it.
 * Changes to fields pass through the witness while they happen, whereas added and deleted records
 * are found afterwards by comparing the names on the device before and after. That comparison also
 * works when a change is cut off halfway.
 */
import {
  MACHINE,
  PLACE,
  type Row,
  SITE,
  TOP,
  TreeWork,
  type Witness,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/testing/tree-work";
import { textOf } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/stored-records";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import { objectOf } from "#org/crm/objects";

interface DeviceAccess {
  read(select: string): Row[];
  nameOf(id: string): string;
  note(text: string): void;
}

/** Has a technician do something in the explorer's tree, and notes the result, even after a power cut. */
export function workInTree(access: DeviceAccess, book: DayBook, chance: Chance): () => Promise<void> {
  const { read, nameOf } = access;
  const witness: Witness = {
    read,
    // Nothing to do, as new records are found by the comparison after the work.
    made: () => {},
    async change(id, field, text, work) {
      // the screen doesn't let technicians change it
      if (!hasRight("updateable", currentIdOf(id), await shareDescribe(objectOf(id)!.name))) return;
      // Searched by name, because a record's id on the device can differ from the one given. The
      // row is read before the work, so it holds the old text.
      const [row] = [MACHINE, PLACE].flatMap((object) =>
        read(`SELECT * FROM ${object}`).filter(({ Id }) => nameOf(Id) === nameOf(id)),
      );
      book.typed.replace(nameOf(id), field, nameOf(textOf(row?.[field])), nameOf(text));
      if ((await work()) === false) return; // the org has received it in the meantime
      // Entering the text that was already there is no change, so the book gets no note of it.
      if (textOf(row?.[field]) !== text) book.typed.note(nameOf(id), field, nameOf(text));
      access.note(`${field} of ${id} becomes "${text}" in the tree`);
    },
  };
  const tree = new TreeWork(witness, chance);
  const idsByName = () =>
    new Map([MACHINE, PLACE].flatMap((object) => read(`SELECT Id FROM ${object}`)).map(({ Id }) => [nameOf(Id), Id]));
  return async () => {
    const kind = chance.one(Object.keys(tree.changes));
    const before = idsByName();
    // A failure becomes part of the note instead of ending the visit, since what was stored before
    // it still has to be entered in the book.
    const failure = await tree.changes[kind]!().then(
      () => "",
      (reason) => `: ${reason}`,
    );
    const after = idsByName();
    // Records that a sync has brought in are new here as well, but have no local name and don't
    // count as made by the technician.
    const added = [...after.keys()].filter((name) => !before.has(name) && isLocalId(name));
    // records that the org knows may be gone because of a purge
    const isGone = ([name, id]: [string, string]) => isLocalId(id) && !after.has(name);
    const gone = kind === "delete" ? [...before].filter(isGone).map(([name]) => name) : [];
    for (const name of added) book.make(name);
    for (const name of gone) book.made.delete(name);
    // everything below it moves, too
    if (kind === "move") for (const name of after.keys()) book.typed.forget(name, [SITE, TOP]);
    access.note([`Tree: ${kind}${failure}`, ...added, ...gone].join(" "));
  };
}
