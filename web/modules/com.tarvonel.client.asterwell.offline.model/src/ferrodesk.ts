/**
 * Ferrodesk: the application with the work orders, as a laptop runs it beside an explorer that is a page of its own. It has a
 * database of its own. Some names shorten it to FD or QDL. Tablets and phones have none: there the explorer stands in the
 * application's window (`host.ts`).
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

/** By this name the container knows it. */
export const FERRODESK = "Ferrodesk";

/** Changes records in its database. A failure is only logged, since nothing here depends on it. */
export async function changeInFerrodesk(changes: readonly DataAccess[]): Promise<void> {
  try {
    if (changes.length > 0 && (await isFerrodeskThere())) await accessData(...changes);
  } catch (reason) {
    KLOR.getLoggingService().getLogger().info(`${FERRODESK} has not heard of a change: ${reason}`);
  }
}

/** The change that gives one of its records these values. */
export function updateOf(objectName: string, { Id, ...values }: Values & { Id: string }): DataAccess {
  const fields = Object.entries(values).map(([name, value]) => ({ name, value: value ?? "" }));
  return { method: "UPDATE", objectName, fields, criteria: [{ name: "Id", operator: "=", value: Id }] };
}

/**
 * Reads those of its records in which the field `filled` has a value. None on a device without Ferrodesk; fails when it
 * can't be asked.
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
