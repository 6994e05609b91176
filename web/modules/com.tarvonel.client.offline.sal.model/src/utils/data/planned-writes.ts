import type { Change } from "../sync-data/change.ts";
import { type PlannedWrite, runWithIntents, type Stored } from "./write-intent.ts";

export interface Written {
  isInsert: boolean;
  /** For the change log; none when the record was like this already. */
  change: Change | null;
}

/** A write that can go alone or with others. */
export interface Plan {
  write: PlannedWrite;
  /** Tells what has come of it. */
  finish(stored: Stored): Written;
  /** Undoes what is remembered of a write that didn't happen. */
  takeBack?(): void;
}

/** Runs all of them or none. Answers in the same order; nothing for an update whose record isn't there. */
export async function runPlans(plans: readonly Plan[], also?: readonly string[]): Promise<(Written | undefined)[]> {
  const writes = plans.map(({ write }) => write);
  const stored = await runWithIntents(writes, also).catch((reason) => {
    for (const plan of plans) plan.takeBack?.();
    throw reason;
  });
  return plans.map((plan, index) => {
    if (stored[index]) return plan.finish(stored[index]);
    plan.takeBack?.();
    return undefined;
  });
}
