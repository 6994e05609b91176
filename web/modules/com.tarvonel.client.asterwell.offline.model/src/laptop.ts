/** The application that a laptop runs beside an explorer of its own. It keeps records itself; most devices have none. */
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

const APPLICATION = "Ferrodesk";

/** Changes its data. It need not hear of it: whoever calls goes on, and waits for nothing. */
export async function changeAtLaptop(changes: readonly DataAccess[]): Promise<void> {
  try {
    if (changes.length > 0 && (await isLaptopApplicationThere())) await accessData(...changes);
  } catch (reason) {
    KLOR.getLoggingService().getLogger().info(`${APPLICATION} has not heard of a change: ${reason}`);
  }
}

/** What gives one of its records these values. */
export function updateOf(objectName: string, { Id, ...values }: Values & { Id: string }): DataAccess {
  const fields = Object.entries(values).map(([name, value]) => ({ name, value: value ?? "" }));
  return { method: "UPDATE", objectName, fields, criteria: [{ name: "Id", operator: "=", value: Id }] };
}

/** Its records that have a value in a field. None on a device without it; fails when it can't be asked. */
export async function readFromLaptop(
  objectName: string,
  names: string[],
  filled: string,
): Promise<Record<string, string>[]> {
  if (!(await isInstalled(APPLICATION))) return [];
  const [reply = ""] = await accessData({
    method: "SELECT",
    objectName,
    fields: names.map((name) => ({ name, type: "text" })),
    criteria: [{ name: filled, operator: "!=", value: "" }],
  });
  if (!isWholeReply(reply)) throw new Error(`${APPLICATION} has not told all: ${reply.slice(0, 200)}`);
  return readDataAccessReply(reply);
}

export async function isLaptopApplicationThere(): Promise<boolean> {
  try {
    return await isInstalled(APPLICATION);
  } catch {
    return false;
  }
}
