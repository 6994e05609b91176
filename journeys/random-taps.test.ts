import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { textOf } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/stored-records";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import { signIn } from "#org/testing/visitor";
import { FilledDevice } from "./filled-device.ts";
import { HurriedTechnician } from "./hurried-technician.ts";

/** `TAPS_SEED` and `TAPS_STEPS` choose another hour of work. */
const SEED = Number(process.env["TAPS_SEED"] ?? 1);
const STEPS = Number(process.env["TAPS_STEPS"] ?? 80);
/** Would lead out of the day's work. */
const AWAY = "Sign Out|Reset.*|Process Now|Purge Data Now";
/** What changes a record at once, as everybody expects. */
const CHANGING =
  "Save|Quick Save|Submit|Edit line|Check entitlement|Send to billing|Customer page|Order in the CRM|Checklists|Delete|Apply|OK|Open record";

const RECORDS = ["Account", "Contact", "Event", "Task", "ZAVAZ__Service_Order__c", "ZAVAZ__Service_Order_Line__c"];
const LOGS = ["ClientSyncLog", "ClientSuccSyncLog", "ClientWriteIntent"];

let filled: FilledDevice;

describe.each(["tablet", "phone"] as const)("a %s", (form) => {
  beforeAll(async () => {
    filled = await FilledDevice.start(form);
  });
  afterAll(() => filled.throwAway());

  it("leaves every record as it was, however one taps without saving", async () => {
    const hurried = new HurriedTechnician(filled.device, new Chance(SEED), new RegExp(`^(${AWAY}|${CHANGING})$`));
    const before = await stored();
    await hurried.work(STEPS);
    const after = await stored();
    const changed = [...after].filter((row) => !before.has(row));
    const gone = [...before].filter((row) => !after.has(row));
    expect([...hurried.faults, ...changed, ...gone], hurried.diary.join("\n")).toEqual([]);
  });

  it("brings what was saved to the org, and holds what the org has", async () => {
    const { device, org } = filled;
    const hurried = new HurriedTechnician(device, new Chance(SEED), new RegExp(`^(${AWAY})$`));
    await hurried.work(STEPS);
    await device.sync();
    await execute("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
    await device.sync();
    // an order without a customer waits until the technician completes it
    const refused = (await execute("SELECT Id FROM ClientSyncConflict WHERE error_type = 'error'")).map(({ Id }) => Id);
    const waiting = (await Promise.all([...LOGS, "ClientSyncConflict"].map(read))).flat();

    const office = await signIn(org);
    const differing = [];
    for (const object of RECORDS) {
      const here = await execute(`SELECT * FROM ${object}`);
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
    const faults = [...waiting, ...differing].filter((fault) => !refused.some((id) => fault.includes(String(id))));
    expect([...hurried.faults, ...faults], hurried.diary.join("\n")).toEqual([]);
  });
});

type Row = Record<string, unknown>;

function execute(query: string): Promise<Row[]> {
  return filled.device.page.evaluate(
    async (query) => com.tarvonel.client.offline.sal.model.utils.execQuery<Row>({ query }),
    query,
  );
}

/** A text for each row. */
async function read(table: string): Promise<string[]> {
  return (await execute(`SELECT * FROM ${table}`)).map((row) => `${table} ${JSON.stringify(row)}`);
}

/** Everything that records consist of, and what waits for the next sync. */
async function stored(): Promise<Set<string>> {
  return new Set((await Promise.all([...RECORDS, ...LOGS].map(read))).flat());
}
