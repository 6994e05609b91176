/*
 * Runs `populateExtraFields` on one file that is on the device and two whose path leads nowhere.
 * The sync manager is a stub registered before the test, while the attachment itself is made
 * through the device's own operations.
 */
import { expect, it } from "vitest";
import { Service } from "#lib/core";
import { Deferred, KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { AttachFile, ListAttachments } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { File } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { TestDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/device";
import { FileUtils } from "./file-utils.ts";

/**
 * The rejected connectivity check must not make the list fail: it ends up as `connected: "false"`
 * in the entries.
 */
const syncManager = {
  checkConnectivity: () => new Deferred().reject(),
  downloadAttachmentOnDemandStatus: (id: string) => (id === "00P000000000001AAA" ? "waiting" : ""),
};
KLOR.getClient().registerService(
  new (class extends Service {
    override getInstance = () => syncManager;
  })(undefined as never, "com.tarvonel.client.syncmanager", ""),
);

it("finds files on the device, and offers only those again that the server has", async () => {
  const device = await TestDevice.start();
  // The six letters of "pixels" are the `size: 6` expected below.
  device.files.picked = { name: "pump.jpg", content: "pixels" };
  const recordId = "a0W000000000001AAA";
  await ask(AttachFile, { recordId });
  const [photo] = (await ask(ListAttachments, { recordId }))!;
  const lost = { ...photo!, file: new File("{UploadDirectory}/lost.jpg") };
  // The last two entries differ only in their id. The one with a server id becomes `downloaded:
  // "false"`, while the `attach_local_` one keeps "true".
  const listed = [photo!, { ...lost, Id: "00P000000000001AAA" }, { ...lost, Id: "attach_local_1" }];
  const completed = await new FileUtils().populateExtraFields(listed);
  device.stop();
  expect(completed).toEqual([
    expect.objectContaining({ realPath: expect.stringContaining("pump"), downloaded: "true", size: 6, status: "" }),
    expect.objectContaining({ realPath: null, downloaded: "false", status: "waiting", connected: "false" }),
    expect.objectContaining({ realPath: null, downloaded: "true" }),
  ]);
});
