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
  isInstalled,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/other-application";
import type { Values } from "./requests.ts";

/** The container's name for it. */
export const FERRODESK = "Ferrodesk";

/** Changes records in Ferrodesk's database. A failure is only logged, since nothing here depends on it. */
export async function changeInFerrodesk(changes: readonly DataAccess[]): Promise<void> {
  try {
    if (changes.length > 0 && (await isFerrodeskThere())) await accessData(...changes);
  } catch (reason) {
    KLOR.getLoggingService().getLogger().info(`${FERRODESK} has not heard of a change: ${reason}`);
  }
}

/** The change that sets these values in one of Ferrodesk's records. */
export function updateOf(objectName: string, { Id, ...values }: Values & { Id: string }): DataAccess {
  const fields = Object.entries(values).map(([name, value]) => ({ name, value: value ?? "" }));
  return { method: "UPDATE", objectName, fields, criteria: [{ name: "Id", operator: "=", value: Id }] };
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

export async function isFerrodeskThere(): Promise<boolean> {
  try {
    return await isInstalled(FERRODESK);
  } catch {
    return false;
  }
}
