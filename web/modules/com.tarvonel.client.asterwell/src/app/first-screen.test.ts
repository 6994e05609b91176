/*
 * Checks how openFirstScreen chooses between the first sync and the tree. The same root mock
 * records both openings, so a single call of each handler proves that the second opening started
 * no further initial sync.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { ExplorerDevice } from "#modules/com.tarvonel.client.asterwell.sync/src/testing/explorer-device";
import { startOrg } from "#org/org";
import type { Application } from "./application.ts";
import { openFirstScreen } from "./first-screen.ts";

it("begins anew on an empty device, and not on one that can't be read for a moment", async () => {
  const org = await startOrg();
  const device = await ExplorerDevice.start(org);
  onTestFinished(() => {
    device.stop();
    return org.stop();
  });
  const root = { handleFindAndGet: vi.fn(), handleHome: vi.fn(), meta: { refresh: vi.fn() } };
  const application = { isAppEmbedded: () => false, getRootContainer: () => root } as unknown as Application;
  await openFirstScreen(application);
  await device.sync({ type: "initial", IBs: [] });
  // The read now fails for another reason than NeverFilled, so the device still counts as filled.
  device.refused = "LastConfigSyncTime";
  await openFirstScreen(application);
  expect(root.handleFindAndGet.mock.calls).toEqual([[{ syncType: "initial" }]]);
  expect(root.handleHome).toHaveBeenCalledOnce();
});
