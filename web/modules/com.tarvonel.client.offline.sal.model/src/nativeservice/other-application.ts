/**
 * A laptop runs two applications side by side: Ferrodesk with the work orders, and the explorer of machines. Each may
 * ask whether the other is there, and for its data.
 */
import { createQueue, KLOR } from "#lib/utils";
import { Facade } from "../nativeservice.ts";
import type { FieldValues } from "../utils/sync-data/change.ts";
import type { Edit } from "../utils/sync-data/merge.ts";
import { isWholeReply, readDataAccessReply } from "./data-access-reply.ts";
import type { DataAccess } from "./laptop-requests.ts";

/** Fails on devices that can't check it. */
export async function isInstalled(appName: string): Promise<boolean> {
  return (await check(appName))?.Installed === "true";
}

/** Whether the other application has a window. If it has none, a message to it opens one. */
export async function isOpen(appName: string): Promise<boolean> {
  return (await check(appName))?.Running === "true";
}

async function check(appName: string): Promise<{ Installed?: string; Running?: string } | undefined> {
  const { data } = await Facade.createCheckExternalRequest().execute({ appName });
  return [KLOR.toObject<{ Installed?: string; Running?: string }[] | undefined>(data)].flat()[0];
}

/**
 * Reads and changes the other application's data, one step after the other, on behalf of the technician who is logged
 * in. Returns the reply to each step.
 */
export async function accessData(...steps: DataAccess[]): Promise<string[]> {
  const { data: login } = await Facade.createLoginInfoRequest().execute(undefined);
  const replies: string[] = [];
  for (const step of steps) {
    const { data } = await Facade.createDataAccessAPIRequest().execute({ ...step, userName: login.UserName });
    replies.push(data);
  }
  return replies;
}

/** Reads the other application's records. Returns none if it isn't installed, and fails if it can't be asked. */
export async function readThere(
  appName: string,
  question: Omit<DataAccess, "method">,
): Promise<Record<string, string>[]> {
  if (!(await isInstalled(appName))) return [];
  const [reply = ""] = await accessData({ method: "SELECT", ...question });
  if (!isWholeReply(reply)) throw new Error(`${appName} has not told all: ${reply.slice(0, 200)}`);
  return readDataAccessReply(reply);
}

const inTurn = createQueue();

/**
 * Changes the other application's records, in the order of the calls. A failure is only logged, since nothing here depends on it.
 */
export async function changeThere(appName: string, changes: readonly DataAccess[]): Promise<void> {
  if (changes.length === 0) return;
  try {
    await inTurn(async () => (await isInstalled(appName)) && accessData(...changes));
  } catch (reason) {
    KLOR.getLoggingService().getLogger().info(`${appName} has not heard of a change: ${reason}`);
  }
}

/** The change that sets these values in one of the other application's records. */
export function updateOf(objectName: string, { Id, ...values }: FieldValues): DataAccess {
  const fields = Object.entries(values).map(([name, value]) => ({ name, value: value ?? "" }));
  return { method: "UPDATE", objectName, fields, criteria: [{ name: "Id", operator: "=", value: Id }] };
}

/** Tells the other application which of the technician's values the org has got, so that it doesn't take them for others'. */
export function rebaseOn(objectName: string, Id: string, { base, mine }: Edit): DataAccess {
  const changed = Object.entries(mine).filter(([name]) => name !== "Id");
  const fields = changed.map(([name, value]) => ({ name, value: value ?? "", before: base[name] ?? "" }));
  return { method: "REBASE", objectName, recordIds: [Id], fields };
}
