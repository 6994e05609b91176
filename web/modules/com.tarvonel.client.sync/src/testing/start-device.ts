import { afterAll } from "vitest";
import { type Org, startOrg } from "#org/org";
import { SyncDevice } from "./sync-device.ts";

/** Starts an org, and a device that is signed in to it, for all tests of a file. */
export async function startDevice(): Promise<{ org: Org; device: SyncDevice }> {
  const org = await startOrg();
  const device = await SyncDevice.start(org);
  afterAll(async () => {
    device.stop();
    await org.stop();
  });
  return { org, device };
}
