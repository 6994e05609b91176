/** A technician for random days, on a tablet or a phone, with the explorer in the application's window. */
import { KLOR } from "#lib/utils";
import {
  type Person,
  RandomWork,
  type Surroundings,
} from "#modules/com.tarvonel.client.dpxdelivery/src/testing/random-work";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import "#modules/com.tarvonel.client.sync/src/purge";
import { workWithFiles } from "./random-files.ts";
import { workInTree } from "./random-tree.ts";

/**
 * The global parent and the mobile parameter are set before the work starts, so that whatever
 * starts there already finds both.
 */
export async function startApplication(around: Surroundings, person: Person): Promise<RandomWork> {
  Object.assign(globalThis, { parent: { KLOR } });
  KLOR.getClient().addApplicationParameter("klor-mobile", "true");
  const work = await RandomWork.start(around, person);
  const { device } = work.technician;
  const access = {
    read: device.read.bind(device) as never,
    nameOf: work.nameOf,
    note: (text: string) => work.note(text),
  };
  // Both kinds of work draw from this one source, so the order in which they are called decides
  // which numbers each gets.
  const chance = new Chance(person.seed);
  const [workOnTree, workOnFiles] = [workInTree(access, around.book, chance), workWithFiles(work, around.book, chance)];
  // About seven of ten calls go to the tree and three to the files; each call does one piece of
  // work.
  work.besides = () => (chance.happens(0.7) ? workOnTree() : workOnFiles());
  return work;
}
