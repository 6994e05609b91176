/**
 * Ferrodesk: the application with the work orders, which a laptop runs beside a stand-alone explorer. It has its own database.
 * Some names shorten it to FD or QDL. Tablets and phones have no Ferrodesk: there, the explorer runs in the application's
 * window (`host.ts`).
 */
import { KLOR } from "#lib/utils";
import {
  isWholeReply,
  readDataAccessReply,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/data-access-reply";
import type { DataAccess } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/laptop-requests";
import {
  accessData,
  changeThere,
  isInstalled,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/other-application";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";

/** The container's name for it. */
export const FERRODESK = "Ferrodesk";

/** Changes records in Ferrodesk's database. */
export function changeInFerrodesk(changes: readonly DataAccess[]): Promise<void> {
  return changeThere(FERRODESK, changes);
}

/**
 * Reads the Ferrodesk records whose field `filled` has a value. Returns none on a device without Ferrodesk, and fails if
 * Ferrodesk can't be asked.
 */
export async function readFromFerrodesk(
  objectName: string,
  names: string[],
  filled: string,
): Promise<Record<string, string>[]> {
  if (!(await isInstalled(FERRODESK))) return [];
  const [reply = ""] = await accessData({
    method: "SELECT",
    objectName,
    fields: names.map((name) => ({ name, type: "text" })),
    criteria: [{ name: filled, operator: "!=", value: "" }],
  });
  if (!isWholeReply(reply)) throw new Error(`${FERRODESK} has not told all: ${reply.slice(0, 200)}`);
  return readDataAccessReply(reply);
}

/**
 * For each record with changes that Ferrodesk hasn't sent yet, the former values of the changed fields, which the org still has.
 * Empty if Ferrodesk can't be asked.
 */
export async function readWaitingInFerrodesk(): Promise<Map<string, FieldValues>> {
  const waiting = new Map<string, FieldValues>();
  // what Ferrodesk saves during a sync is in the second log, and is later
  for (const log of ["ClientSuccSyncLog", "ClientSyncLog"]) {
    const rows = await readFromFerrodesk(log, ["Id", "old_values"], "old_values").catch(() => []);
    for (const { Id = "", old_values = "{}" } of rows) {
      waiting.set(Id, { ...waiting.get(Id), ...KLOR.toObject<FieldValues>(old_values) });
    }
  }
  return waiting;
}

export async function isFerrodeskThere(): Promise<boolean> {
  try {
    return await isInstalled(FERRODESK);
  } catch {
    return false;
  }
}
