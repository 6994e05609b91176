import type { SyncStep } from "./sync-step.ts";

declare module "../api.ts" {
  interface RunState {
    /** How many records the run has downloaded, by object. */
    RECORD_COUNTS?: Record<string, number>;
  }
}

/** Counts records that the run has stored, and reports how many there are by now. */
export function countRecords(step: SyncStep, { length }: readonly unknown[], objectName?: string): void {
  if (length === 0) return;
  const recordCount = (step._getState("RECORD_COUNTS_TOTAL") ?? 0) + length;
  step._setState("RECORD_COUNTS_TOTAL", recordCount);
  if (objectName) {
    const counts = step.__shared("RECORD_COUNTS", {});
    counts[objectName] = (counts[objectName] ?? 0) + length;
  }
  step.__onProgress({ recordCount });
}
