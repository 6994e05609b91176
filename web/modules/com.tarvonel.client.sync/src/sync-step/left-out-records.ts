import { KLOR } from "#lib/utils";
import type { ObjectRequest } from "./record-downloads.ts";
import type { SyncStep } from "./sync-step.ts";

/** The object of each record, by the record's id. */
type LeftOut = Record<string, string>;

declare module "../api.ts" {
  interface RunState {
    /** The records that the org couldn't send in this run. */
    LEFT_OUT?: LeftOut;
  }
}

/** The cache key of the records that runs have left out, because the explorer had locked them or the org couldn't send them. */
const LEFT_OUT = "LEFT_OUT_RECORDS";

/** Lets the next data sync download these records, whether they have changed or not. */
export async function fetchNextTime(step: SyncStep, requests: readonly ObjectRequest[]): Promise<void> {
  if (requests.length === 0) return;
  const ids = requests.flatMap(({ value, values }) => values.map((id) => [id, value]));
  // a first sync replaces the cache, and brings everything that earlier runs have left out
  const earlier = step._isInitialSync() ? {} : await readLeftOut(step);
  await storeLeftOut(step, { ...earlier, ...Object.fromEntries(ids) });
}

export async function readLeftOut(step: SyncStep): Promise<LeftOut> {
  return KLOR.toObject<LeftOut>((await step._getCache(LEFT_OUT)) || "{}");
}

/** Stores these records in place of all earlier ones, together with those that the org couldn't send in this run. */
export function storeLeftOut(step: SyncStep, records: LeftOut): Promise<void> {
  return step._setTempCache(LEFT_OUT, JSON.stringify({ ...records, ...step._getState("LEFT_OUT") }));
}
