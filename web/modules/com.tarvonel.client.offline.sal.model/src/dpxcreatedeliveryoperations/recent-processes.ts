/** The recently chosen processes, latest first. */
import { createQueue, KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { readObjectFromDBCache, writeObjectToDBCache } from "../utils/cache/table-cache.ts";

export interface RecentProcess {
  /**
   * Decides what counts as the same process: two items with equal ids are one entry, whatever
   * their other details.
   */
  id: string;
  [detail: string]: unknown;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXCREATEDELIVERY.GET_RECENTS_INFO": { ask: object; answer: RecentProcess[] };
    "DPXCREATEDELIVERY.ADD_TO_RECENTS": { ask: { item: RecentProcess }; answer: object };
  }
}

const KEY = "CREATE_RECENT_ITEMS";

export class GetRecentsInfo extends Operation<"DPXCREATEDELIVERY.GET_RECENTS_INFO"> {
  /**
   * Doesn't wait for queued additions, so it may return the list as it was before them.
   */
  protected override perform(): Promise<RecentProcess[]> {
    return read();
  }
}

/** Additions run one after another, as they would overwrite each other otherwise. */
const inTurn = createQueue();

type Add = "DPXCREATEDELIVERY.ADD_TO_RECENTS";

export class AddToRecents extends Operation<Add> {
  protected override async perform({ item }: Ask<Add>): Promise<object> {
    // The read belongs in the queued step as much as the write does, since the new list is built
    // from what was read.
    await inTurn(() => addFirst(item));
    return {};
  }
}

async function addFirst(item: RecentProcess): Promise<void> {
  // Dropping the earlier entry moves a repeated choice to the front: adding two to three, two, one
  // gives two, three, one.
  const others = (await read()).filter(({ id }) => id !== item.id);
  await writeObjectToDBCache(KEY, [item, ...others]);
}

async function read(): Promise<RecentProcess[]> {
  // Nothing is stored before the first addition, which counts as an empty list.
  return (await readObjectFromDBCache<RecentProcess[]>(KEY)) || [];
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxcreatedelivery.operations");
operations.Class("GetRecentsInfo", GetRecentsInfo);
operations.Class("AddToRecents", AddToRecents);
