/**
 * A laptop runs two applications side by side: Ferrodesk with the work orders, and the explorer of machines. Each may
 * ask whether the other is there, and for its data.
 */
import { KLOR } from "#lib/utils";
import { Facade } from "../nativeservice.ts";
import type { DataAccess } from "./laptop-requests.ts";

/** Fails on devices that can't check it. */
export async function isInstalled(appName: string): Promise<boolean> {
  const { data } = await Facade.createCheckExternalRequest().execute({ appName });
  const [application] = [KLOR.toObject<{ Installed?: string }[] | undefined>(data)].flat();
  return application?.Installed === "true";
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
