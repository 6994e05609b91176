import type { StatementResult } from "#container/page/bridge-types";
import { ask, reasonOf } from "./bridge.ts";

export interface Query {
  query?: string;
  /** For the "?" of the query, in order. */
  queryArgs?: (string | number | null)[];
  /** Statements that run in one transaction, in place of the query. */
  queryArray?: string[];
  /** Whether the first failure undoes the whole list. Else the others stay, and the last statement decides. */
  doRollBack?: boolean;
  /** The database's count of writes at an earlier moment: the list fails if anybody has written since. */
  writesBefore?: number;
}

/**
 * The encrypted database of the device. The bridge carries calls in their order, and the container runs each as a whole
 * before the next: so later reads see earlier writes without anybody waiting.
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

  async query(asked: Query): Promise<StatementResult> {
    const { query = "", queryArgs = [], queryArray = [], doRollBack = false, writesBefore } = asked;
    const statements =
      queryArray.length > 0 ? queryArray.map((text) => ({ text })) : [{ text: query, values: queryArgs }];
    try {
      return await ask("Database", "transaction", { statements, rollBack: doRollBack, writesBefore });
    } catch (failure) {
      throw new Error(reasonOf(failure) || "unknown DB error.");
    }
  },
};
