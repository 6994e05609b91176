// takes a minute or more
import { expect, it, type TestContext, vi } from "vitest";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { Happening } from "#org/switches/happenings";
import { Device } from "./device.ts";
import { FilledDevice } from "./filled-device.ts";
import { HurriedTechnician } from "./hurried-technician.ts";
import { compare, LOGS, read } from "./synced-records.ts";

vi.setConfig({ testTimeout: 600_000 }); // each test is an hour of work

/** `TAPS_SEED` and `TAPS_STEPS` vary the hour of work. */
const SEED = Number(process.env["TAPS_SEED"] ?? 1);
/**
 * The test with two technicians works in rounds of ten, so there 25 steps become 30 for each of
 * them.
 */
const STEPS = Number(process.env["TAPS_STEPS"] ?? 30);
/** Buttons that would end the day's work. */
const AWAY = "Sign Out|Reset.*|Process Now|Purge Data.*|Sync Config.*";
/** Buttons that save, delete or confirm, that lead to screens which save by themselves, or that lead to the org's own pages. */
const CHANGING =
  "Open tree view|Save|Quick Save|Submit|Edit line|Check entitlement|Send to billing|Customer page|Order in the CRM|Checklists|Delete|Apply|OK|Open record";

const RECORDS = [
  "Account",
  "Contact",
  "Event",
  "Task",
  ...["Service_Order", "Service_Order_Line", "Installed_Product", "Site"].map((name) => `ZAVAZ__${name}__c`),
];

/**
 * Used to sign in and again for the comparison, which must look at the org as this user.
 */
const COLLEAGUE = "de@demo.example";

/** Things that the office does in the meantime. */
const NEWS: Happening[] = [
  "somebody else changes WO-00003",
  "a customer gets a new name",
  "a machine gets another number",
  "a part of a machine is scrapped",
  "a task gets other words",
  "an appointment goes to a colleague",
  "the configuration changes",
  "access tokens expire",
];

/**
 * The tools are a separate app for each kind of screen, and the laptop shares the tablet's. A new
 * form needs its app here and a place in FORMS to be tested.
 */
const TOOLS = { tablet: "toolspages-largemodern", phone: "toolspages-phone", laptop: "toolspages-largemodern" };
type Form = keyof typeof TOOLS;
const FORMS: Form[] = ["tablet", "phone", "laptop"];

// Avoids the saving buttons as well, so any difference in the stored rows comes from tapping
// alone.
it.concurrent.for(FORMS)("a %s keeps every record as it was, however one taps without saving", async (form, test) => {
  const { filled, hurried } = await begin(form, `${AWAY}|${CHANGING}`, test);
  const before = await stored(filled.device);
  await hurried.work(STEPS);
  const after = await stored(filled.device);
  // A row that was altered shows up twice, with its new content here and its old content among
  // those that are gone. Waiting changes are compared too, so an unwanted entry for the sync also
  // fails the test.
  const changed = [...after].filter((row) => !before.has(row));
  const gone = [...before].filter((row) => !after.has(row));
  expect([...hurried.faults, ...changed, ...gone]).toEqual([]);
});

// Saving is allowed here, so the device may differ from how it began, but it has to agree with the
// org in the end.
it.concurrent.for(FORMS)("a %s brings what was saved to the org, and holds what the org has", async (form, test) => {
  const { filled, hurried } = await begin(form, AWAY, test);
  await hurried.work(STEPS);
  const differing = await compare(filled, RECORDS);
  expect([...hurried.faults, ...differing]).toEqual([]);
});

it.concurrent("two technicians and the office work on the same records", async (test) => {
  // The same button in English and in German. Buttons that the other tests avoid may be tapped
  // here.
  const avoided = "Sign Out|Abmelden";
  const { filled, hurried } = await begin("laptop", avoided, test);
  const colleague = new Device(filled.browser, "phone", filled.org.address);
  // Registered before the start, so the device is thrown away even if signing in fails.
  test.onTestFinished(() => colleague.throwAway());
  await colleague.start();
  await colleague.signIn(COLLEAGUE);
  await colleague.waitUntilReady();
  // Another seed than the first technician's, or both would draw the same choices. The news comes
  // from this chance, too.
  const chance = new Chance(SEED + 1);
  const other = new HurriedTechnician(colleague, chance, new RegExp(`^(${avoided})$`));
  test.onTestFailed(() => console.error(`The colleague:\n${other.diary.join("\n")}`));
  // With 30 steps there are three rounds, each beginning with one piece of news from the office.
  for (let step = 0; step < STEPS; step += 10) {
    const news = chance.one(NEWS);
    filled.org.happen(news);
    for (const { diary } of [hurried, other]) diary.push(news);
    // Both tap at the same time, so their changes can meet on the same record.
    await Promise.all([hurried.work(10), other.work(10)]);
  }
  // Nobody may still be at work when the records are compared, as a change on its way would look
  // like a difference.
  await Promise.all([hurried.comeToRest(), other.comeToRest()]);
  await colleague.sync();
  const differing = [
    ...(await compare(filled, RECORDS)),
    ...(await compare({ device: colleague, org: filled.org }, RECORDS, COLLEAGUE)),
  ];
  expect([...hurried.faults, ...other.faults, ...differing]).toEqual([]);
});

it.concurrent.for(FORMS)("a %s is ready for work after whatever was tapped in its tools", async (form, test) => {
  const { filled, hurried } = await begin(form, "Sign Out", test);
  // The function runs in the page and can't see this file's constants, so the app is handed over
  // as an argument.
  await filled.device.page.evaluate((app) => {
    KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!.pushState({ app, view: "synchome" });
  }, TOOLS[form]);
  await hurried.work(STEPS);
  await hurried.comeToRest();
  const differing = await compare(filled, RECORDS);
  expect([...hurried.faults, ...differing]).toEqual([]);
});

/** Starts a device with an org of its own. */
async function begin(form: Form, avoided: string, { onTestFailed, onTestFinished }: TestContext) {
  const filled = await FilledDevice.start(form);
  // The tests run at the same time, so the hooks must come from the context of the test that
  // called, to be tied to the right one.
  onTestFinished(() => filled.throwAway());
  // The pattern has to match the whole label. "Save" doesn't rule out "Save all", but "Reset.*"
  // covers whatever begins with "Reset".
  const hurried = new HurriedTechnician(filled.device, new Chance(SEED), new RegExp(`^(${avoided})$`));
  onTestFailed(() => console.error(hurried.diary.join("\n")));
  return { filled, hurried };
}

/** All records with their parts, and the changes that wait for the next sync. */
async function stored(device: Device): Promise<Set<string>> {
  // Rows are kept as texts in a set, which makes them comparable by content whatever their order.
  return new Set((await Promise.all([...RECORDS, ...LOGS].map((table) => read(device, table)))).flat());
}
