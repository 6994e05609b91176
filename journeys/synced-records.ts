import { textOf } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/stored-records";
import { signIn } from "#org/testing/visitor";
import type { Device } from "./device.ts";
import type { FilledDevice } from "./filled-device.ts";

type Row = Record<string, unknown>;

/** The tables of changes that wait for the next sync. */
export const LOGS = ["ClientSyncLog", "ClientSuccSyncLog", "ClientWriteIntent"];

/** Finds what is left after everything was sent: changes that still wait, and records that differ between device and org. */
export async function compare(
  { device, org }: Pick<FilledDevice, "device" | "org">,
  objects: string[],
  username?: string,
): Promise<string[]> {
  await device.sync();
  await execute(device, "UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  await device.sync();
  // an order without a customer waits until the technician completes it; so does a machine without a name, with its parts
  const incomplete = `SELECT Id FROM ClientSyncConflict WHERE error_type = 'error'
    UNION SELECT Id FROM ClientSyncLogTransient UNION SELECT Id FROM ClientSyncLog WHERE Id IN (
      WITH RECURSIVE family(Id) AS (SELECT Id FROM ClientSyncLogTransient
        UNION SELECT part.Id FROM family JOIN ZAVAZ__Installed_Product__c AS part ON part.ZAVAZ__Parent__c = family.Id)
      SELECT Id FROM family)`;
  const refused = (await execute(device, incomplete)).map(({ Id }) => String(Id));
  const waiting = await Promise.all([...LOGS, "ClientSyncConflict"].map((table) => read(device, table)));

  const office = await signIn(org, username);
  const differing = [];
  for (const object of objects) {
    const here = await execute(device, `SELECT * FROM ${object}`);
    if (here.length === 0) continue; // a colleague may have no records here
    const records = await office.query<Row>(`SELECT ${Object.keys(here[0]!)} FROM ${object}`);
    const there = new Map(records.map((record) => [record["Id"], record]));
    for (const record of here) {
      const known = there.get(record["Id"]);
      const fields = Object.keys(record).filter((field) => textOf(record[field]) !== textOf(known?.[field]));
      differing.push(
        ...fields.map(
          (field) => `${object} ${record["Id"]} ${field}: "${record[field]}" is here, "${known?.[field]}" at the org`,
        ),
      );
    }
  }
  return [...waiting.flat(), ...differing].filter((fault) => !refused.some((id) => fault.includes(id)));
}

function execute({ page }: Device, query: string): Promise<Row[]> {
  return page.evaluate(async (query) => com.tarvonel.client.offline.sal.model.utils.execQuery<Row>({ query }), query);
}

/** The rows of a table, each as a text. */
export async function read(device: Device, table: string): Promise<string[]> {
  return (await execute(device, `SELECT * FROM ${table}`)).map((row) => `${table} ${JSON.stringify(row)}`);
}
