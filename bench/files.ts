import { mkdtemp, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { flushFolder } from "#container/durable-files";
import type { SyncManager } from "#modules/com.tarvonel.client.sync/src/api";
import { startOrg } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";
import { openBrowser } from "../journeys/browser.ts";
import { Device } from "../journeys/device.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";

const FILES = 200;
const SIZE = 1_000_000;
const AT_ONCE = 3;
const OBJECTS = "/services/data/v60.0/sobjects";

/**
 * Downloads files of records to a laptop, compared with plain requests that store the same files, as many at a time. The rest is that
 * the page asks the container for each file, and notes it in the database.
 */
export async function measureFiles(): Promise<Measurement[]> {
  const org = await startOrg();
  const browser = await openBrowser();
  const device = new Device(browser, "laptop", org.address);
  try {
    const technician = await signIn(org);
    const ids = await attach(technician);
    await device.start();
    await device.signIn();
    await device.waitUntilSynced();
    await device.page.waitForFunction(hasAllFiles, FILES, { timeout: 120_000 }); // the first sync downloads them too
    const carried = await median(3, () => carry(device, ids));
    const plain = await median(3, () => fetchPlainly(org.address, technician.token, ids));
    return [{ name: `${FILES} files of 1 MB downloaded`, ratio: carried / plain, goal: 2 }];
  } finally {
    await device.throwAway();
    await browser.close();
    await org.stop();
  }
}

async function attach(technician: Visitor): Promise<string[]> {
  const Body = Buffer.alloc(SIZE, 1).toString("base64");
  const ids: string[] = [];
  for (let number = 0; number < FILES; number++) {
    const file = { ParentId: "a0W000000000001EAA", Name: `photo ${number}.jpg`, Body };
    ids.push((await technician.post<{ id: string }>(`${OBJECTS}/Attachment`, file)).body.id);
  }
  return ids;
}

async function hasAllFiles(count: number): Promise<boolean> {
  const query = "SELECT Id FROM SFAttachments WHERE downloaded = 'true'";
  return (await com.tarvonel.client.offline.sal.model.utils.execQuery({ query })).length >= count;
}

/** Has the device forget the files, and returns how long it took to download them again. */
function carry(device: Device, ids: string[]): Promise<number> {
  return device.page.evaluate(async (ids) => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const rows = ids.map((id, number) => `('${id}', 'photo ${number}.jpg', '2026-01-01 00:00:00')`);
    await execQuery({
      queryArray: [
        "DELETE FROM SFAttachments",
        `INSERT OR REPLACE INTO Attachment (Id, Name, LastModifiedDate) VALUES ${rows}`,
      ],
    });
    const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager;
    manager.stopAttachmentSync(); // a download may be left over from the first sync
    const start = performance.now();
    const run = manager.startAttachmentSync()!;
    await new Promise((resolve) => run.bind("SYNC_ATTACHMENTS_STOPPED", resolve));
    const time = performance.now() - start;
    const [left] = await execQuery({
      query: `SELECT count(*) AS count FROM SFAttachments WHERE downloaded <> 'true'`,
    });
    if (Number(left!["count"]) > 0) throw new Error(`${left!["count"]} files have not come`);
    return time;
  }, ids);
}

async function fetchPlainly(address: string, token: string, ids: string[]): Promise<number> {
  const start = performance.now();
  const folder = await mkdtemp(join(tmpdir(), "plain-"));
  const waiting = [...ids];
  const lane = async () => {
    for (let id = waiting.shift(); id; id = waiting.shift()) {
      const headers = { Authorization: `OAuth ${token}` };
      const answer = await fetch(`${address}${OBJECTS}/Attachment/${id}/Body`, { headers });
      // so that a file is either whole or not there, even after a power cut
      await writeFile(join(folder, `${id}.new`), answer.body!, { flush: true });
      await rename(join(folder, `${id}.new`), join(folder, id));
      await flushFolder(folder);
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, lane));
  const time = performance.now() - start;
  await rm(folder, { recursive: true });
  return time;
}
