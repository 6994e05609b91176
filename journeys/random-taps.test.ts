import { expect, it, type TestContext } from "vitest";
import { textOf } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/stored-records";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import { signIn } from "#org/testing/visitor";
import type { Device } from "./device.ts";
import { FilledDevice } from "./filled-device.ts";
import { HurriedTechnician } from "./hurried-technician.ts";

/** `TAPS_SEED` and `TAPS_STEPS` choose another hour of work. */
const SEED = Number(process.env["TAPS_SEED"] ?? 1);
const STEPS = Number(process.env["TAPS_STEPS"] ?? 30);
/** Would lead out of the day's work. */
const AWAY = "Sign Out|Reset.*|Process Now|Purge Data.*|Sync Config.*";
/** What changes a record at once, as everybody expects. */
const CHANGING =
  "Save|Quick Save|Submit|Edit line|Check entitlement|Send to billing|Customer page|Order in the CRM|Checklists|Delete|Apply|OK|Open record";

const RECORDS = ["Account", "Contact", "Event", "Task", "ZAVAZ__Service_Order__c", "ZAVAZ__Service_Order_Line__c"];
const LOGS = ["ClientSyncLog", "ClientSuccSyncLog", "ClientWriteIntent"];

const TOOLS = { tablet: "toolspages-largemodern", phone: "toolspages-phone" };
type Form = keyof typeof TOOLS;
const FORMS: Form[] = ["tablet", "phone"];

it.concurrent.for(FORMS)("a %s keeps every record as it was, however one taps without saving", async (form, test) => {
  const { filled, hurried } = await begin(form, `${AWAY}|${CHANGING}`, test);
  const before = await stored(filled.device);
  await hurried.work(STEPS);
  const after = await stored(filled.device);
  const changed = [...after].filter((row) => !before.has(row));
  const gone = [...before].filter((row) => !after.has(row));
  expect([...hurried.faults, ...changed, ...gone]).toEqual([]);
});

it.concurrent.for(FORMS)("a %s brings what was saved to the org, and holds what the org has", async (form, test) => {
  const { filled, hurried } = await begin(form, AWAY, test);
  await hurried.work(STEPS);
  const differing = await compare(filled);
  expect([...hurried.faults, ...differing]).toEqual([]);
});

it.concurrent.for(FORMS)("a %s is ready for work after whatever was tapped in its tools", async (form, test) => {
  const { filled, hurried } = await begin(form, "Sign Out", test);
  await filled.device.page.evaluate((app) => {
    KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!.pushState({ app, view: "synchome" });
  }, TOOLS[form]);
  await hurried.work(STEPS);
  await hurried.comeToRest();
  const differing = await compare(filled);
  expect([...hurried.faults, ...differing]).toEqual([]);
});

/** Each technician has a device and an org of their own. */
async function begin(form: Form, avoided: string, { onTestFailed, onTestFinished }: TestContext) {
  const filled = await FilledDevice.start(form);
  onTestFinished(() => filled.throwAway());
  const hurried = new HurriedTechnician(filled.device, new Chance(SEED), new RegExp(`^(${avoided})$`));
  onTestFailed(() => console.error(hurried.diary.join("\n")));
  return { filled, hurried };
}

/** What still waits, or isn't the same on the device and at the org, once everything has been sent. */
async function compare({ device, org }: FilledDevice): Promise<string[]> {
  await device.sync();
  await execute(device, "UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  await device.sync();
  // an order without a customer waits until the technician completes it
  const errors = await execute(device, "SELECT Id FROM ClientSyncConflict WHERE error_type = 'error'");
  const refused = errors.map(({ Id }) => String(Id));
  const waiting = await Promise.all([...LOGS, "ClientSyncConflict"].map((table) => read(device, table)));

  const office = await signIn(org);
  const differing = [];
  for (const object of RECORDS) {
    const here = await execute(device, `SELECT * FROM ${object}`);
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

type Row = Record<string, unknown>;

function execute({ page }: Device, query: string): Promise<Row[]> {
  return page.evaluate(async (query) => com.tarvonel.client.offline.sal.model.utils.execQuery<Row>({ query }), query);
}

/** A text for each row. */
async function read(device: Device, table: string): Promise<string[]> {
  return (await execute(device, `SELECT * FROM ${table}`)).map((row) => `${table} ${JSON.stringify(row)}`);
}

/** Everything that records consist of, and what waits for the next sync. */
async function stored(device: Device): Promise<Set<string>> {
  return new Set((await Promise.all([...RECORDS, ...LOGS].map((table) => read(device, table)))).flat());
}
