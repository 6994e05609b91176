import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { startContainer } from "#container/container";
import { ScriptedOrg } from "#container/testing/scripted-org";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import { openBrowser } from "../journeys/stage.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";

const RECORDS = 1000;

/** How scripts of the page find the data layer. */
declare const com: {
  tarvonel: {
    client: {
      offline: { sal: { model: { utils: typeof import("#modules/com.tarvonel.client.offline.sal.model/src/utils") } } };
    };
  };
};

/** Work orders saved with their change log and read with their references, against plain statements of the same page. */
export async function measureRecords(): Promise<Measurement[]> {
  const dataFolder = await mkdtemp(join(tmpdir(), "records-"));
  const org = await ScriptedOrg.start();
  const browser = await openBrowser();
  const container = await startContainer({
    org: { address: org.address, clientId: "bench" },
    dataFolder,
    webFolder: resolve("dist/web"),
  });
  try {
    const page = await browser.newPage();
    const isRunning = () => page.waitForFunction(() => globalThis.KLOR?.getCurrentApplication?.() !== undefined);
    await page.goto(container.entrance);
    await isRunning();
    await page.evaluate(
      (queryArray) => com.tarvonel.client.offline.sal.model.utils.execQuery({ queryArray }),
      emptyDevice(),
    );
    await page.reload();
    await isRunning();

    const against = (work: Work, plain: Work) =>
      median(5, async () => (await page.evaluate(work, RECORDS)) / (await page.evaluate(plain, RECORDS)));
    const name = `${RECORDS.toLocaleString("en")} records`;
    return [
      { name: `${name} written with their change log`, ratio: await against(save, insertPlainly), goal: 3 },
      { name: `${name} read with their references`, ratio: await against(readWithReferences, selectPlainly), goal: 2 },
    ];
  } finally {
    await browser.close();
    await container.stop();
    org.stop();
    await rm(dataFolder, { recursive: true });
  }
}

/** Runs in the page and answers how long it took. */
type Work = (records: number) => Promise<number>;

async function save(records: number): Promise<number> {
  const { Data } = com.tarvonel.client.offline.sal.model.utils;
  const start = performance.now();
  const changes = [];
  for (let count = 0; count < records; count++) {
    const data = { Name: `WO-${count}`, ZAVAZ__City__c: "Oslo", ZAVAZ__Company__c: "001000000000001AAA" };
    const { change } = await Data.writeRecord({ data, type: "ZAVAZ__Service_Order__c" });
    changes.push(change!);
  }
  await Data.writeSyncRecords(changes);
  return performance.now() - start;
}

async function insertPlainly(records: number): Promise<number> {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const start = performance.now();
  for (let count = 0; count < records; count++) {
    await execQuery({
      query: "INSERT INTO ZAVAZ__Service_Order__c (Id, Name, ZAVAZ__City__c, ZAVAZ__Company__c) VALUES (?, ?, ?, ?)",
      queryBinds: [`a0W${start}.${count}`, `WO-${count}`, "Oslo", "001000000000001AAA"],
    });
  }
  return performance.now() - start;
}

async function readWithReferences(records: number): Promise<number> {
  const { Data, execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const ids = await execQuery<{ Id: string }>({ query: `SELECT Id FROM ZAVAZ__Service_Order__c LIMIT ${records}` });
  const start = performance.now();
  for (const { Id } of ids) await Data.getRecord({ Id });
  return performance.now() - start;
}

async function selectPlainly(records: number): Promise<number> {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const ids = await execQuery<{ Id: string }>({ query: `SELECT Id FROM ZAVAZ__Service_Order__c LIMIT ${records}` });
  const start = performance.now();
  for (const { Id } of ids) {
    await execQuery({ query: "SELECT * FROM ZAVAZ__Service_Order__c WHERE Id = ?", queryBinds: [Id] });
  }
  return performance.now() - start;
}
