/*
 * Times work on a thousand work orders through the application's data layer, and divides it by the
 * time of bare statements for the same number of records. Each pair of functions runs inside the
 * tablet's page, where module constants don't exist, so the number of records is passed in.
 * Writing comes first because its runs leave behind the orders that reading and editing then
 * select. The functions time themselves, which keeps the trip between test and page out of the
 * result.
 */
import type { Measurement } from "./bench.ts";
import { onTablet } from "./device.ts";
import { median } from "./median.ts";

const RECORDS = 1000;

/** Saves and edits work orders with their change log, and reads them with their references, compared with plain statements. */
export function measureRecords(): Promise<Measurement[]> {
  return onTablet(async (page) => {
    const name = `${RECORDS.toLocaleString("en")} records`;
    const against = async (what: string, work: Work, plain: Work, goal: number): Promise<Measurement> => {
      // Both sides run right after each other within one ratio, so a slow spell of the machine
      // tends to hit both. The median of five such ratios is the third in order.
      const run = async () => (await page.evaluate(work, RECORDS)) / (await page.evaluate(plain, RECORDS));
      return { name: `${name} ${what}`, ratio: await median(5, run), goal };
    };
    // Each `await` finishes before the next element starts, so the three measurements never
    // disturb one another.
    return [
      await against("written with their change log", save, insertPlainly, 3),
      await against("read with their references", readWithReferences, selectPlainly, 2),
      await against("edited one after the other", edit, editPlainly, 3),
    ];
  });
}

/** Runs in the page, and returns how long it took. */
type Work = (records: number) => Promise<number>;

/**
 * Collects the change of each record and logs them together in one call at the end, unlike `edit`,
 * which logs after each record. The time covers both the writing and the logging.
 */
export async function save(records: number): Promise<number> {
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
    // The start time in the id keeps the runs apart: with a start of 5321.4, record 17 gets
    // `a0W5321.4.17`, and the next run begins at a later time. The count alone would repeat its
    // ids in the second run.
    await execQuery({
      query: "INSERT INTO ZAVAZ__Service_Order__c (Id, Name, ZAVAZ__City__c, ZAVAZ__Company__c) VALUES (?, ?, ?, ?)",
      queryBinds: [`a0W${start}.${count}`, `WO-${count}`, "Oslo", "001000000000001AAA"],
    });
  }
  return performance.now() - start;
}

async function readWithReferences(records: number): Promise<number> {
  const { Data, execQuery } = com.tarvonel.client.offline.sal.model.utils;
  // The ids are fetched before the clock starts. With fewer orders than asked for, the loop is
  // shorter, and equally so in `selectPlainly`.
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
    // Reads the columns of this one table, so the difference to `readWithReferences` includes the
    // cost of following the references.
    await execQuery({ query: "SELECT * FROM ZAVAZ__Service_Order__c WHERE Id = ?", queryBinds: [Id] });
  }
  return performance.now() - start;
}

/** Edits records as screens do: read, change, write, and add to the change log. */
async function edit(records: number): Promise<number> {
  const { Data, SyncData, execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const ids = await execQuery<{ Id: string }>({ query: `SELECT Id FROM ZAVAZ__Service_Order__c LIMIT ${records}` });
  const start = performance.now();
  for (const { Id } of ids) {
    const order = await Data.getRecord({ Id });
    // The start time makes the city a new value in each run, so no edit writes what is already
    // there.
    order.setValue("City", `Oslo ${start}`);
    const { change } = await order.writeRecord();
    // Has to follow the write, which returns the change to be logged.
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
  }
  return performance.now() - start;
}

/** What has to happen for each edit at least: it reads the record, writes it, and logs the change. */
async function editPlainly(records: number): Promise<number> {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const ids = await execQuery<{ Id: string }>({ query: `SELECT Id FROM ZAVAZ__Service_Order__c LIMIT ${records}` });
  const start = performance.now();
  for (const { Id } of ids) {
    await execQuery({ query: "SELECT * FROM ZAVAZ__Service_Order__c WHERE Id = ?", queryBinds: [Id] });
    // Writes another city than `edit` does, so the two sides, which take turns on the same table,
    // don't find their own value in place.
    await execQuery({
      query: "UPDATE ZAVAZ__Service_Order__c SET ZAVAZ__City__c = ? WHERE Id = ?",
      queryBinds: [`Rome ${start}`, Id],
    });
    await execQuery({
      query: "UPDATE ClientSyncLog SET new_values = json_object('ZAVAZ__City__c', ?) WHERE Id = ?",
      queryBinds: [`Rome ${start}`, Id],
    });
  }
  return performance.now() - start;
}
