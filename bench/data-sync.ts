/*
 * Runs an org in a process of its own, fills it with 50,000 work orders and lets a tablet sync
 * them all. Each round then changes the same 500 orders in the office, times one data sync in the
 * tablet's page, and divides this by the time of fetching and storing just these orders. The first
 * sync has to be over before the rounds start, or they would time the download of everything.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { resolve } from "node:path";
import type { SyncManager } from "#modules/com.tarvonel.client.sync/src/api";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { takeDevice } from "#org/testing/device";
import { signIn } from "#org/testing/visitor";
import { openBrowser, openPage } from "../journeys/browser.ts";
import { Device } from "../journeys/device.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";
import { fetchPlainly, storePlainly } from "./plainly.ts";

const ORDERS = "ZAVAZ__Service_Order__c";
const ALL = 50_000;
const CHANGED = 500;
const AT_ONCE = 2000;

/**
 * Has the office change some of many work orders, and compares the next data sync with fetching and storing these alone. The rest
 * is some twenty other questions to the org, most of which have to wait for the answer to the one before.
 */
export async function measureDataSync(): Promise<Measurement[]> {
  const org = spawn(process.execPath, [resolve("dist/platform/org.js"), "--port", "0"]);
  const [greeting] = await once(org.stdout, "data");
  // With port 0 the system picks a free port, so the address is known only from what the org
  // prints first.
  const [address] = /http:\S+/.exec(String(greeting))!;
  const office = await Office.open({ address });
  const browser = await openBrowser();
  const device = new Device(browser, "tablet", address);
  try {
    const { token, ...technician } = await signIn({ address });
    const [example] = await technician.query(`SELECT OwnerId, ZAVAZ__Company__c, ZAVAZ__Site__c FROM ${ORDERS}`);
    // The answer's `attributes` describe the record and are not a field of it, so the copies are
    // made without them.
    const { attributes: _, ...order } = example!;
    // Makes 25 calls of 2,000 copies each. They are there before the device starts, so its first
    // sync brings them.
    for (let count = 0; count < ALL; count += AT_ONCE) await office.add(ORDERS, ...Array(AT_ONCE).fill(order));
    await device.start();
    await device.signIn();
    await device.waitUntilReady();

    const newest = await technician.query<{ Id: string }>(
      `SELECT Id FROM ${ORDERS} ORDER BY Name DESC LIMIT ${CHANGED}`,
    );
    const ids = newest.map(({ Id }) => Id);
    const alone = await openPage(browser);
    await alone.goto(address);
    // Fetched once, ahead of the rounds, so that storePlainly has its records at hand.
    const records = await (await takeDevice({ address })).fetch(ORDERS, ids);
    const ratio = await median(9, async () => {
      // A new value in each round, so that there is a real change to sync every time.
      const city = `City of ${Date.now()}`;
      await office.change(ORDERS, ...ids.map((Id) => ({ Id, ZAVAZ__City__c: city })));
      const synced = await device.page.evaluate(sync);
      // A sync of 2,000 ms against 60 ms of fetching and 40 ms of storing gives 20. The office's
      // change is not in it, since the clock starts in the page afterwards.
      return synced / ((await fetchPlainly(alone, token, ORDERS, ids)) + storePlainly(records));
    });
    return [{ name: `a data sync after ${CHANGED} of 50,000 work orders have changed`, ratio, goal: 25 }];
  } finally {
    await device.throwAway();
    await browser.close();
    org.kill();
  }
}

/** Runs in the page, and returns how long it took. */
function sync(): Promise<number> {
  const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager;
  const start = performance.now();
  const run = manager.startSync({ type: "ONECALLSYNC" })!;
  // Bound in the same turn as the start, so an event that comes from later asynchronous work is
  // not missed.
  return new Promise((resolve) => run.bind("SYNC_STOPPED", () => resolve(performance.now() - start)));
}
