/*
 * Times first syncs of 10,000 and of 50,000 records in a tablet's page. One ratio compares the
 * large sync with fetching and storing the same records plainly, the other shows whether the time
 * per record grows with their number. The org is a child process that takes a number of machines
 * as a message and replies with its address, so the same device can sync with an empty org and a
 * full one in turn.
 */
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { resolve } from "node:path";
import type { EventDispatcher } from "#lib/api";
import type { SyncManager } from "#modules/com.tarvonel.client.sync/src/api";
import { openBrowser, openPage } from "../journeys/browser.ts";
import { Device } from "../journeys/device.ts";
import type { Measurement } from "./bench.ts";
import { machine, OBJECT } from "./machines.ts";
import { median } from "./median.ts";
import { fetchPlainly, storePlainly } from "./plainly.ts";

const RECORDS = 50_000;
const FEW = RECORDS / 5;

/** Compares a first sync in a real page with fetching and storing the same records alone. */
export async function measureInitialSync(): Promise<Measurement[]> {
  const org = fork(resolve("dist/platform/machine-org.js"));
  // Empty at first, so that signing in brings no machines yet.
  const address = await giveMachines(org, 0);
  const browser = await openBrowser();
  const device = new Device(browser, "tablet", address);
  try {
    await device.start();
    await device.tapSignIn();
    await device.waitUntilSynced();
    // Syncs twice and returns only the second time. The first sync, with an org that has no
    // machines, puts the device back to its start.
    const download = async (records: number) => {
      await giveMachines(org, 0);
      await device.page.evaluate(sync); // a device is empty before its first sync
      await giveMachines(org, records);
      return device.page.evaluate(sync);
    };
    const few = await median(3, () => download(FEW));
    const all = await median(3, () => download(RECORDS));
    const machines = Array.from({ length: RECORDS }, (_, number) => machine(number));
    const ids = machines.map(({ Id }) => Id!);
    const alone = await openPage(browser);
    await alone.goto(address);
    // Uses the same machines as the org, made here by the same function, and adds the time of
    // fetching to that of storing.
    const plain = await median(
      3,
      async () => (await fetchPlainly(alone, "access-1", OBJECT, ids)) + storePlainly(machines),
    );
    const name = `${RECORDS.toLocaleString("en")} records`;
    // The second ratio divides by 5, as there are five times as many records: 11 s for all and 2 s
    // for few give 1.1, so each record took a tenth longer.
    return [
      { name: `${name} of a first sync`, ratio: all / plain, goal: 2 },
      { name: `${name} of a first sync, each as fast as one of few`, ratio: all / few / (RECORDS / FEW), goal: 1.1 },
    ];
  } finally {
    await device.throwAway();
    await browser.close();
    org.kill();
  }
}

/** Returns the address of the org. */
async function giveMachines(org: ChildProcess, count: number): Promise<string> {
  org.send(count);
  // The org replies after it has prepared its answers, so whoever awaits this can count on the new
  // number.
  const [address] = await once(org, "message");
  return address;
}

/** Runs in the page, and returns how long it took. */
function sync(): Promise<number> {
  const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager;
  const start = performance.now();
  return new Promise((resolve, reject) => {
    const run = manager.startSync({ type: "INITIAL" }) as EventDispatcher;
    // Makes the evaluation in the page throw, so that a failed sync ends the measurement. A stop
    // that follows can't resolve the promise any more.
    run.bind("SYNC_FAILED", ({ data }) => reject(new Error(JSON.stringify(data))));
    run.bind("SYNC_STOPPED", () => resolve(performance.now() - start));
  });
}
