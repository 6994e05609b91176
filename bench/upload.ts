import type { Page } from "playwright-core";
import { type HttpRequest, Network } from "#container/network";
import type { Event } from "#lib/api";
import type { SyncManager } from "#modules/com.tarvonel.client.sync/src/api";
import type { SyncStep } from "#modules/com.tarvonel.client.sync/src/sync-step";
import { startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import { openBrowser } from "../journeys/browser.ts";
import { Device } from "../journeys/device.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";

const RECORDS = 5000;
/** The size at which the demonstration org has that many work orders for one technician. */
const SCALE = 250;

/**
 * Uploads changed work orders until the org has confirmed them, compared with a plain request of the same size. The rest is reading
 * the changes, noting that they are on their way, and clearing the log afterwards.
 */
export async function measureUpload(): Promise<Measurement[]> {
  const org = await startOrg({ scale: SCALE });
  org.switches.pageSize = RECORDS; // then they are uploaded in a single request, like the plain one
  const browser = await openBrowser();
  const device = new Device(browser, "tablet", org.address);
  try {
    await device.start();
    await device.tapSignIn();
    await device.page.getByLabel("Username").fill("tech@demo.example");
    await device.page.getByLabel("Password").fill("demo");
    await device.tapSignIn();
    await device.waitUntilSynced();

    let sent: HttpRequest | undefined;
    const { request } = Network.prototype;
    Network.prototype.request = function (wanted, read) {
      if (wanted.body?.includes('"PUT_UPDATE"')) sent ??= wanted;
      return request.call(this, wanted, read) as ReturnType<typeof read>;
    };
    const upload = await median(3, () => uploadFrom(device.page));
    Network.prototype.request = request;
    const technician = await signIn(org);
    const plain = await median(3, async () => {
      const start = performance.now();
      await technician.post(new URL(sent!.url).pathname, sent!.body!);
      return performance.now() - start;
    });
    return [{ name: `${RECORDS.toLocaleString("en")} changed records uploaded`, ratio: upload / plain, goal: 4 }];
  } finally {
    await device.throwAway();
    await browser.close();
    await org.stop();
  }
}

/** Uploads all changes, and returns how long it took until the change log was empty. */
function uploadFrom(page: Page): Promise<number> {
  return page.evaluate(async (records) => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const city = `City of ${Date.now()}`;
    const orders = "ZAVAZ__Service_Order__c";
    const json = (value: string) => `'{"Id":"' || Id || '","ZAVAZ__City__c":"' || ${value} || '"}'`;
    await execQuery({
      queryArray: [
        `INSERT INTO ClientSyncLog (Id, parent_id, record_type, operation, old_values, new_values)
         SELECT Id, '', 'master', 'update', ${json("ZAVAZ__City__c")}, ${json(`'${city}'`)} FROM ${orders} LIMIT ${records}`,
        `UPDATE ${orders} SET ZAVAZ__City__c = '${city}' WHERE Id IN (SELECT Id FROM ClientSyncLog)`,
      ],
    });

    const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager;
    const start = performance.now();
    const run = manager.startSync({ type: "ONECALLSYNC" })!;
    const ended = new Promise((resolve) => run.bind("SYNC_STOPPED", resolve));
    let confirmed = 0;
    run.bind("SYNC_EVENT_COMPLETED", ({ data }: Event<SyncStep>) => {
      // fires when the request is sent, and again when it is answered
      if (data?.getName() === "SyncPutUpdate") confirmed = performance.now();
    });
    await ended;
    const [left] = await execQuery({ query: "SELECT COUNT(*) AS count FROM ClientSyncLog" });
    if (Number(left!["count"]) > 0) throw new Error(`${left!["count"]} changes were not taken`);
    return confirmed - start;
  }, RECORDS);
}
