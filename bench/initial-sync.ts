import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Database } from "#container/database";
import { json, type ScriptedOrg, type SeenRequest } from "#container/testing/scripted-org";
import type { EventDispatcher } from "#lib/api";
import type { SyncManager } from "#modules/com.tarvonel.client.sync/src/api";
import { Device, openOrg, SERVICE } from "../journeys/device.ts";
import { openBrowser } from "../journeys/stage.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";

const RECORDS = 50_000;
const FEW = RECORDS / 5;
const OBJECT = "Machine__c";
const PAGE = 2000;
const FIELDS = Array.from({ length: 39 }, (_, number) => `Field_${number}__c`);
const VALUES = ["2026-01-05 09:00:00", "Bearing worn, to be replaced", "", "a0W000000000001EAA"];

/** A first sync of a real page, against the same rows written straight into such a database. */
export async function measureInitialSync(): Promise<Measurement[]> {
  const org = await openOrg();
  const browser = await openBrowser();
  const device = new Device(browser, "tablet", org.address);
  try {
    const download = async (records: number) => {
      answerWith(org, 0);
      await device.page.evaluate(sync); // a device is empty before its first sync
      answerWith(org, records);
      return device.page.evaluate(sync);
    };
    answerWith(org, 0);
    await device.start();
    await device.tapSignIn();
    await device.isRunning();
    await device.page.waitForFunction(hasOpened);
    const few = await median(3, () => download(FEW));
    const all = await median(3, () => download(RECORDS));
    const plain = await median(3, async () => insertPlainly());
    const name = `${RECORDS.toLocaleString("en")} records`;
    return [
      { name: `${name} of a first sync`, ratio: all / plain, goal: 2 },
      { name: `${name} of a first sync, each as fast as one of few`, ratio: all / few / (RECORDS / FEW), goal: 1.1 },
    ];
  } finally {
    await device.throwAway();
    await browser.close();
    org.stop();
  }
}

function hasOpened(): boolean {
  const console = KLOR.getCurrentApplication() as { getUserInfo?(): { UserId?: string } } | undefined;
  const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager | undefined;
  return Boolean(console?.getUserInfo?.().UserId) && !manager?.getIsRunning();
}

/** Runs in the page and answers how long it took. */
function sync(): Promise<number> {
  const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager;
  const start = performance.now();
  return new Promise((resolve, reject) => {
    const run = manager.startSync({ type: "INITIAL" }) as EventDispatcher;
    run.bind("SYNC_FAILED", ({ data }) => reject(new Error(JSON.stringify(data))));
    run.bind("SYNC_STOPPED", () => resolve(performance.now() - start));
  });
}

function insertPlainly(): number {
  const folder = mkdtempSync(join(tmpdir(), "plain-"));
  const database = new Database(join(folder, "klor.db"), Buffer.alloc(32, 1), () => {});
  const columns = FIELDS.map((field) => `${field} VARCHAR COLLATE NOCASE`);
  database.run([{ text: `CREATE TABLE ${OBJECT} (Id VARCHAR PRIMARY KEY COLLATE NOCASE, ${columns})` }], true);
  const start = performance.now();
  for (let first = 0; first < RECORDS; first += 100) {
    const rows = Array.from(
      { length: 100 },
      (_, at) => `(${Object.values(recordOf(first + at)).map((v) => `'${v}'`)})`,
    );
    database.run([{ text: `INSERT INTO ${OBJECT} VALUES ${rows}` }], true);
  }
  const time = performance.now() - start;
  database.close();
  rmSync(folder, { recursive: true });
  return time;
}

function recordOf(number: number): Record<string, string> {
  const fields = FIELDS.map((field, at) => [field, VALUES[at % VALUES.length]!]);
  return { Id: idOf(number), ...Object.fromEntries(fields) };
}

const RECORD = JSON.stringify({ attributes: { type: OBJECT }, ...recordOf(0), Id: "{Id}" });

function idOf(number: number): string {
  return `a0M${String(number).padStart(12, "0")}EAA`;
}

/** Lets the org answer without any work of its own. */
function answerWith(org: ScriptedOrg, records: number): void {
  const user = { UserId: "0051", UserLogin: "tech@demo.example", KlorProfileId: "a1G1", UserSessionId: "access-1" };
  org.answers.set(`${SERVICE}/getUserInfo`, json(200, user));
  org.answers.set(`/services/data/v24.0/sobjects/${OBJECT}/describe`, json(200, describe()));
  org.answers.set(`${SERVICE}/MetaSyncRequest`, (response, { body }) => {
    const { value } = JSON.parse(body) as { value?: string };
    const objects = value === "CONFIGURATION" ? [{ key: "OBJECTS", values: [OBJECT] }] : [];
    json(200, {
      values: ["a1G1"],
      valueMap: [{ key: "TABLES", values: [] }, ...objects, { key: "CALL_BACK", value: "false" }],
    })(response, never);
  });
  org.answers.set(`${SERVICE}/DataSyncRequest`, (response, { body }) => {
    json(200, { valueMap: entriesFor(JSON.parse(body), records) })(response, never);
  });
}

const never = undefined as unknown as SeenRequest;

interface Asked {
  eventName: string;
  valueMap: { key: string; value?: string; values?: string[] }[];
}

function entriesFor({ eventName, valueMap }: Asked, records: number): object[] {
  if (eventName === "TX_FETCH") return [{ values: valueMap[0]!.values!.map((Id) => RECORD.replace("{Id}", Id)) }];
  if (eventName !== "DOWNLOAD_CREITERIA_SYNC") return [{ key: "LAST_SYNC", value: "2026-01-05 09:00:00" }];

  const place = valueMap.find(({ key }) => key === "LAST_INDEX")?.value;
  const first = Number(place ?? 0);
  const next = place === undefined ? 0 : first + PAGE;
  const ids = Array.from({ length: Math.min(PAGE, records - first) }, (_, at) => ({ Id: idOf(first + at) }));
  const listed = { key: "Object_Name", value: OBJECT, valueMap: [{ key: "Fields", value: JSON.stringify(ids) }] };
  return [
    place === undefined ? { key: "DOWNLOAD_CRITERIA_OBJECTS", values: [OBJECT] } : listed,
    { key: "CALL_BACK", value: String(next < records) },
    { key: "LAST_INDEX", value: String(next) },
  ];
}

function describe(): object {
  const fields = ["Id", ...FIELDS].map((name) => ({ name, label: name, type: name === "Id" ? "id" : "string" }));
  return { name: OBJECT, label: "Machine", keyPrefix: "a0M", fields, recordTypeInfos: [] };
}
