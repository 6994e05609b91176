import type { StatementResult } from "#container/page/bridge-types";
import { Answer, type Callbacks } from "#lib/utils/answer";
import { ask, reasonOf } from "./bridge.ts";

export interface Query extends Callbacks<[StatementResult]> {
  query?: string;
  /** Values for each "?" of the query, in order. */
  queryArgs?: (string | number | null)[];
  /** Statements to run in one transaction, instead of the query. */
  queryArray?: string[];
  /**
   * Whether the first failure undoes the whole list. If not, the other statements take effect, and the last one decides the
   * outcome.
   */
  doRollBack?: boolean;
  /** The database's count of writes at an earlier moment. The list fails if anything has been written since. */
  writesBefore?: number;
}

/**
 * The device's encrypted database. The bridge passes calls on in order, and the container finishes each before it begins the
 * next, so reads see earlier writes without waiting for them.
 */
export const DBAL = {
  async init(): Promise<void> {
    const key = await ask("Database", "key");
    if (!key) throw new Error("The container has no key for the database");
    const open = () => ask("Database", "open", { name: "klor", key, bgType: 0, location: 2 });
    try {
      await open();
    } catch {
      console.warn("FIRST FAIL");
      await open().catch((failure) => {
        console.warn("LAST FAIL");
        throw new Error(reasonOf(failure));
      });
    }
  },

  query: (asked: Query): Promise<StatementResult> => Answer.of(run(asked)).tell(asked),
};

async function run({ query, queryArgs, queryArray, doRollBack, writesBefore }: Query): Promise<StatementResult> {
  const statements = queryArray?.length
    ? queryArray.map((text) => ({ text }))
    : [{ text: query ?? "", values: queryArgs ?? [] }];
  try {
    return await ask("Database", "transaction", { statements, rollBack: doRollBack ?? false, writesBefore });
  } catch (failure) {
    throw new Error(reasonOf(failure) || "unknown DB error.");
  }
}
