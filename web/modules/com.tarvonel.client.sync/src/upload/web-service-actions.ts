import { KLOR, type Outcome } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { deleteFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { GONE } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { UNSENT_IDS_OF_APPLICATION } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/unsent-work";
import { readConflicts, storeRefusals } from "../sync-step/change-log.ts";
import { readIds } from "../sync-step/described-records.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { askServer, tryServer } from "../sync-step/server-requests.ts";
import type { UploadStep } from "./upload-step.ts";

export type Action = Row<"DpxWebServiceActionsLog">;
export type ActionKind = "BeforeUpdate" | "AfterUpdate" | "AfterInsert";

const EVENT_TYPES: Record<ActionKind, Action["event_type"]> = {
  BeforeUpdate: "Before Save/Update",
  AfterUpdate: "After Save/Update",
  AfterInsert: "After Save/Insert",
};

/** The beginning of errors with which the org refuses every call, whatever it is about. */
const ORGS_OWN_FAULT = /^[A-Z]+(_[A-Z]+)+:/;

/**
 * Calls the web services that saves have asked for. If the server doesn't have a record as it is on the device, its calls wait
 * for a later sync. So does a call that fails, which also ends the run as failed. If the service itself refuses, the
 * technician decides about the record. Returns the ids of the records for which a service was called.
 */
export async function callWebServices(step: UploadStep, kinds: ActionKind[]): Promise<string[]> {
  // if an order was created and completed, a service such as billing is called only once the org has it as completed
  const begun = kinds.includes("AfterUpdate") ? [] : await ordersWithStatusToCome(step);
  const isTooEarly = ({ Id, event_type }: Action) => event_type === EVENT_TYPES.AfterInsert && begun.includes(Id);
  const actions = (await readActions(step, kinds)).filter((action) => !isTooEarly(action));
  if (actions.length === 0) return [];
  const excludeIds = await unsentRecords(step, kinds);
  if (step._getState("FAILED")) return []; // nobody knows for certain which records have to wait
  let haveAllWorked = true;
  const areCalled = await Promise.all(
    actions.map((action) =>
      callWebService(step, action, excludeIds).catch(async (error: unknown) => {
        haveAllWorked = false;
        step.__logger.error(`Error in executing webservice actions. ${error}`);
        // calls in earlier rounds may fail: the saved changes go up all the same
        if (kinds.includes("AfterUpdate") && !excludeIds.includes(action.Id)) await tellOfLostProcess(step, action);
        return false;
      }),
    ),
  );
  if (haveAllWorked) step.__logger.info("Finished executing webservice actions.");
  return actions.filter((_, at) => areCalled[at]).map(({ Id }) => Id);
}

/** Without any of the three kinds, every call counts. */
export function readActions<Found extends object = Action>(
  step: UploadStep,
  kinds?: ActionKind[] | null,
  columns = sql`*`,
): Outcome<Found[]> {
  const types = (kinds ?? []).flatMap((kind) => EVENT_TYPES[kind] ?? []);
  const isMeant = types.length > 0 ? sql`event_type IN (${types})` : sql`TRUE`;
  // what was saved during this sync belongs to the next one
  const query = sql`SELECT ${columns} FROM DpxWebServiceActionsLog
    WHERE coalesce(sync_type, '') <> 'successive' AND ${isMeant}`;
  return runSql<Found>(step, query);
}

async function ordersWithStatusToCome(step: UploadStep): Promise<string[]> {
  const query = sql`SELECT Id FROM ClientSyncLog WHERE operation = 'update'
    AND instr(new_values, ${JSON.stringify(KLOR.getCustomObjectName("Order_Status"))}) > 0`;
  return readIds(step, query);
}

async function unsentRecords(step: UploadStep, kinds: ActionKind[]): Promise<string[]> {
  const areUpdatesToCome = kinds.includes("BeforeUpdate") && !kinds.includes("AfterUpdate");
  const unsent = areUpdatesToCome
    ? sql`SELECT Id FROM ClientSyncLog WHERE operation <> 'update'`
    : UNSENT_IDS_OF_APPLICATION;
  const retried = sql`operation = 'update' AND error_type = 'error'
    AND coalesce(override_flag, '') = 'CLIENT_OVERRIDE'`;
  const query = sql`${unsent} UNION SELECT Id FROM ClientSyncConflict WHERE NOT (${retried})`;
  return readIds(step, query);
}

/** Returns whether there was anything for the org to do. */
async function callWebService(step: UploadStep, action: Action, excludeIds: string[]): Promise<boolean> {
  const { Id, dpx_process_id, event_type, method_name } = action;
  const request = { recordId: Id, processId: dpx_process_id, eventType: event_type, requesterId: "SYNC", excludeIds };
  const { triggerable, targetRecord } = await SyncData.getSyncWebServiceData(request);
  if (!triggerable) return false;
  const soapData = KLOR.toXML(targetRecord);
  const [endPoint = "", methodName = ""] = method_name.split(".");
  const call = { protocol: "WSSOAP", method: "POST", endPoint, methodName, soapData } as const;
  const { answer, refusal } = await tryServer(step, call);
  if (refusal && !ORGS_OWN_FAULT.test(refusal) && !isInUse(refusal)) {
    const stays = update("ClientSyncLog", { sent: "" }, { Id });
    const refused = update(
      "DpxWebServiceActionsLog",
      { sync_type: "refused" },
      { Id, dpx_process_id, event_type, method_name },
    );
    await trySql(step, { queryArray: [stays, refused] });
    await storeRefusals(step, { [refusal]: [Id] }, "update");
    return true;
  }
  if (!(answer ?? (refusal && (await askServer(step, call))))) return true;
  await forgetCall(step, action);
  return true;
}

/** If the process of a call is gone, nobody can ever make the call. The technician is told once, and then it is forgotten. */
async function tellOfLostProcess(step: UploadStep, action: Action): Promise<void> {
  const { Id, dpx_process_id } = action;
  const isGone = sql`SELECT 1 WHERE ${dpx_process_id} NOT IN (SELECT process_unique_id FROM SFProcess)`;
  if ((await runSql(step, isGone)).length === 0) return;
  const told = (await readConflicts(step, "update"))[Id];
  if (told?.error_message === GONE) await forgetCall(step, action);
  else await storeRefusals(step, { [GONE]: [Id] }, "update");
}

/**
 * Forgets the calls for records whose changes the technician gives up. Calls that follow the creation of a record stay, since
 * they don't depend on later changes, unless the service has refused the record, or the process is gone.
 */
export function forgettingCalls(ids: readonly string[]): Sql {
  return sql`DELETE FROM DpxWebServiceActionsLog WHERE Id IN (${ids})
    AND (event_type <> 'After Save/Insert' OR sync_type = 'refused'
      OR dpx_process_id NOT IN (SELECT process_unique_id FROM SFProcess))`;
}

async function forgetCall(step: UploadStep, action: Action): Promise<void> {
  const { Id, dpx_process_id, event_type, method_name, action_time } = action;
  // a save since then has changed the time, and wants a call of its own
  const isAsCalled = sql`action_time IS ${action_time}`;
  const done = deleteFrom("DpxWebServiceActionsLog", { Id, dpx_process_id, event_type, method_name }, isAsCalled);
  const retried = { Id, operation: "update", error_type: "error", override_flag: "CLIENT_OVERRIDE" } as const;
  await trySql(step, { queryArray: [done, deleteFrom("ClientSyncConflict", retried)] });
}
