import { expect, it } from "vitest";
import type { SyncManager } from "#modules/com.tarvonel.client.sync/src/api";
import { signIn } from "#org/testing/visitor";
import { browser, org } from "./demonstration.ts";
import { Device } from "./device.ts";

const ORDER = "a0W000000000001EAA";

/** How many files of the order are on the device, and how many it knows of. */
async function filesOn({ page }: Device): Promise<[there: number, known: number]> {
  return page.evaluate(async (order) => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const query = `SELECT downloaded FROM SFAttachments WHERE parent_id = '${order}'`;
    const rows = await execQuery<{ downloaded: string }>({ query });
    return [rows.filter(({ downloaded }) => downloaded === "true").length, rows.length];
  }, ORDER);
}

/** Adds a photo to the order, which waits to be uploaded. */
function photographCellar({ page }: Device): Promise<void> {
  return page.evaluate(async (parent_id) => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const { Facade } = com.tarvonel.client.offline.sal.model.nativeservice;
    const file = "{UploadDirectory}/cellar.jpg";
    await Facade.createFileRequest().execute({ operation: "WRITE", file, data: btoa("photo"), isBase64Encoded: true });
    await execQuery({
      queryArray: [
        `INSERT INTO SFAttachments (Id, parent_id, name, file_path, downloaded)
         VALUES ('attach_local_1', '${parent_id}', 'cellar.jpg', '${file}', 'true')`,
        `INSERT INTO ClientSyncLog (Id, parent_id, record_type, operation)
         VALUES ('attach_local_1', '${parent_id}', 'attachment', 'insert')`,
      ],
    });
  }, ORDER);
}

it("a laptop takes files by itself, and brings the photos of a cellar to the org", async () => {
  const laptop = new Device(browser, "laptop", org.address);
  await laptop.start();
  await laptop.signIn();
  await laptop.waitUntilSynced();
  await expect.poll(() => filesOn(laptop), { timeout: 40_000 }).toEqual([5, 5]);

  await photographCellar(laptop);
  await laptop.stop();
  await laptop.start(); // the photo is still there after a restart
  await laptop.waitUntilSynced();
  org.switches.mishaps.push({ kind: "forbidden", on: '"ParentId"' });
  await laptop.sync();
  await laptop.page.locator(".tools-conflict-row", { hasText: "WO-00001" }).click(); // the list has opened by itself
  await laptop.page.getByLabel("Remove file permanently").waitFor(); // the choice is about the file, not about the order
  await laptop.page.getByRole("button", { name: "Cancel" }).click();
  org.switches.mishaps = [];
  await laptop.sync();
  const technician = await signIn(org);
  const onServer = () => technician.query("SELECT Name, BodyLength FROM Attachment WHERE Name = 'cellar.jpg'");
  await expect.poll(onServer, { timeout: 40_000 }).toMatchObject([{ BodyLength: 5 }]);
  await laptop.throwAway();
});

it("a tablet knows all files, fetches the one that somebody taps, and tells of one that the office refuses", async () => {
  const tablet = new Device(browser, "tablet", org.address);
  await tablet.start();
  await tablet.signIn();
  await tablet.waitUntilSynced();
  await expect.poll(async () => (await filesOn(tablet))[1], { timeout: 40_000 }).toBe(6);
  expect((await filesOn(tablet))[0]).toBe(0);
  await tablet.page.evaluate(async () => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const [row] = await execQuery<{ Id: string }>({ query: "SELECT Id FROM SFAttachments WHERE downloaded = ''" });
    const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager;
    manager.downloadAttachmentOnDemand(row!.Id);
  });
  await expect.poll(async () => (await filesOn(tablet))[0]).toBe(1);

  await photographCellar(tablet);
  await tablet.editOrder("WO-00003", "Priority", "High");
  org.happen("somebody else changes WO-00003");
  org.switches.mishaps.push({ kind: "forbidden", on: '"ParentId"', times: 1 });
  await tablet.sync();
  tablet.container.switches.networkDelay = 3000; // so that the list opens because of the order before the photo is refused
  await tablet.page.locator(".tools-conflict-row", { hasText: "WO-00003" }).waitFor();
  const refused = tablet.page.locator(".tools-conflict-row", { hasText: "WO-00001" });
  await refused.tap();
  await tablet.page.getByLabel("Remove file permanently").tap();
  await tablet.page.getByRole("button", { name: "Apply" }).tap();
  await tablet.page.getByRole("button", { name: "OK" }).tap();
  await refused.getByText("Item will be deleted").waitFor();
  await tablet.throwAway();
});
