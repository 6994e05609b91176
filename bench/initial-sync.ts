import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { Database } from "#container/database";
import type { EventDispatcher } from "#lib/api";
import type { SyncManager } from "#modules/com.tarvonel.client.sync/src/api";
import { openBrowser, openPage } from "../journeys/browser.ts";
import { Device, SERVICE } from "../journeys/device.ts";
import type { Measurement } from "./bench.ts";
import { FIELDS, idOf, machine, OBJECT } from "./machines.ts";
import { median } from "./median.ts";

const RECORDS = 50_000;
const FEW = RECORDS / 5;
const AT_ONCE = 500;

/**
 * Compares a first sync in a real page with the bare minimum: a page that only sends the requests, and a database that only
 * stores the data.
 */
export async function measureInitialSync(): Promise<Measurement[]> {
  const org = fork(resolve("dist/platform/machine-org.js"));
  const address = await giveMachines(org, 0);
  const browser = await openBrowser();
  const device = new Device(browser, "tablet", address);
  try {
    await device.start();
    await device.tapSignIn();
    await device.waitUntilRunning();
    await device.page.waitForFunction(hasOpened);
    const download = async (records: number) => {
      await giveMachines(org, 0);
      await device.page.evaluate(sync); // a device is empty before its first sync
      await giveMachines(org, records);
      return device.page.evaluate(sync);
    };
    const few = await median(3, () => download(FEW));
    const all = await median(3, () => download(RECORDS));
    const ids = Array.from({ length: RECORDS }, (_, number) => idOf(number));
    const questions = Array.from({ length: RECORDS / AT_ONCE }, (_, at) => ({
      eventName: "TX_FETCH",
      valueMap: [{ key: OBJECT, values: ids.slice(at * AT_ONCE, (at + 1) * AT_ONCE) }],
    }));
    const alone = await openPage(browser);
    await alone.goto(address);
    const plain = await median(
      3,
      async () =>
        (await alone.evaluate(fetchPlainly, [`${SERVICE}/DataSyncRequest`, questions] as const)) + insertPlainly(),
    );
    const name = `${RECORDS.toLocaleString("en")} records`;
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
  const [address] = await once(org, "message");
  return address;
}

function hasOpened(): boolean {
  const console = KLOR.getCurrentApplication() as { getUserInfo?(): { UserId?: string } } | undefined;
  const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager | undefined;
  return Boolean(console?.getUserInfo?.().UserId) && !manager?.getIsRunning();
}

/** Runs in the page, and returns how long it took. */
function sync(): Promise<number> {
  const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager;
  const start = performance.now();
  return new Promise((resolve, reject) => {
    const run = manager.startSync({ type: "INITIAL" }) as EventDispatcher;
    run.bind("SYNC_FAILED", ({ data }) => reject(new Error(JSON.stringify(data))));
    run.bind("SYNC_STOPPED", () => resolve(performance.now() - start));
  });
}

async function fetchPlainly([place, questions]: readonly [string, object[]]): Promise<number> {
  const headers = { Authorization: "OAuth access-1" };
  const start = performance.now();
  for (const question of questions) {
    const answer = await fetch(place, { method: "POST", headers, body: JSON.stringify(question) });
    await answer.json();
  }
  return performance.now() - start;
}

function insertPlainly(): number {
  const folder = mkdtempSync(join(tmpdir(), "plain-"));
  const database = new Database(join(folder, "klor.db"), Buffer.alloc(32, 1), () => {});
  const columns = FIELDS.map((field) => `${field} VARCHAR COLLATE NOCASE`);
  database.run([{ text: `CREATE TABLE ${OBJECT} (Id VARCHAR PRIMARY KEY COLLATE NOCASE, ${columns})` }], true);
  const start = performance.now();
  for (let first = 0; first < RECORDS; first += 100) {
    const rows = Array.from({ length: 100 }, (_, at) => `(${Object.values(machine(first + at)).map((v) => `'${v}'`)})`);
    database.run([{ text: `INSERT INTO ${OBJECT} VALUES ${rows}` }], true);
  }
  const time = performance.now() - start;
  database.close();
  rmSync(folder, { recursive: true });
  return time;
}
