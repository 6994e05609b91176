import { writeRecordNames } from "./record-names.ts";
import { askServer } from "./server-requests.ts";
import type { SyncStep } from "./sync-step.ts";
import { keepingServerTimes, noteEndOfRun } from "./sync-times.ts";
import { swapTables } from "./tables.ts";

/** How long the last request may take, in milliseconds. */
const FAREWELL_LIMIT = 5000;

/** Ends the run on its last step: the copies replace their tables. */
export async function endRun(step: SyncStep): Promise<void> {
  await writeRecordNames(step);
  if (step._getState("FAILED")) return;
  // a step of another module may have left a copy half-filled. In a first sync, there is nothing to lose
  const keepsTables = step._isDataSync() && step._getState("FAILURE_OF_OTHERS");
  // the server's times become valid together with the records
  if (!keepsTables) await swapTables(step, step._isInitialSync() ? keepingServerTimes(step) : []);
  await noteEndOfRun(step);
  if (!step._hasClientId()) return;
  const data = { eventType: "SYNC", eventName: "CLEAN_UP", value: step._getClientId(), valueMap: [] };
  // the device already has everything: the server's answer changes nothing, so the wait for it is short
  const farewell = { canFail: true, isFarewell: true, mayBeSilent: true, lastCall: true };
  const answer = askServer(step, { methodName: "DataSyncRequest", data, ...farewell });
  await Promise.race([answer, new Promise((goOn) => setTimeout(goOn, FAREWELL_LIMIT))]);
}
