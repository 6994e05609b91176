/** A laptop runs two applications side by side. Each may ask whether the other is there, and for its data. */
import { KLOR } from "#lib/utils";
import { Facade } from "../nativeservice.ts";
import type { DataAccess } from "./laptop-requests.ts";

/** Fails on a device that can't tell. */
export async function isInstalled(appName: string): Promise<boolean> {
  const { data } = await Facade.createCheckExternalRequest().execute({ appName });
  const [application] = [KLOR.toObject<{ Installed?: string }[] | undefined>(data)].flat();
  return application?.Installed === "true";
}

/** Takes one step after the other in the name of who has logged in, and answers what each has brought. */
export async function accessData(...steps: DataAccess[]): Promise<string[]> {
  const { data: login } = await Facade.createLoginInfoRequest().execute(undefined);
  const replies: string[] = [];
  for (const step of steps) {
    const { data } = await Facade.createDataAccessAPIRequest().execute({ ...step, userName: login.UserName });
    replies.push(data);
  }
  return replies;
}
