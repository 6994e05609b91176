/*
 * Plays whole random working days on a simulated tablet and an org, then checks that both ended
 * with the same records. Each step draws one change by the technician or the office, perhaps while
 * a sync with its own mishaps is running, and a power failure may end that sync. Meanwhile
 * `typed`, `made` and `serverIds` note what has to survive. After the last step the mishaps stop,
 * three calm syncs follow, and the notes are compared with what is stored. The choices made here
 * come from one `Chance` per day, so the seed in a test's name tells which day to run again.
 */
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, it, onTestFailed, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { getOpenRecordRemoteIds } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { SYNCS } from "#modules/com.tarvonel.client.sync/src/syncs";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import "#modules/com.tarvonel.client.sync/src/purge";
import "#modules/com.tarvonel.client.sync/src/upload";
import { CUSTOMER, ORDER, WorkingDevice } from "#modules/com.tarvonel.client.sync/src/upload/testing/working-device";
import { type Org, startOrg } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";
import { MACHINE, PARENT, PLACE, type Row, SITE, TOP, TreeWork } from "../testing/tree-work.ts";

/** `TREE_DAYS=200 TREE_SEED=1000` runs many days. */
const DAYS = Number(process.env["TREE_DAYS"] ?? 2);
const SEED = Number(process.env["TREE_SEED"] ?? 1);
const STEPS = 40;

/** For each object: the field that the technician edits, the field that the office edits, and others to compare. */
const FIELDS = {
  [MACHINE]: ["Name", "ZAVAZ__Serial_Lot_Number__c", PARENT, TOP, SITE],
  [PLACE]: ["Name", "ZAVAZ__City__c"],
  [ORDER]: ["ZAVAZ__Visit_Note__c", "ZAVAZ__City__c"],
} as const;
type ObjectName = keyof typeof FIELDS;
/**
 * `Object.keys` is typed as plain strings, hence the cast. The order matters for repeating a day,
 * because `chance.one` draws from this list.
 */
const OBJECTS = Object.keys(FIELDS) as ObjectName[];

let org: Org;
let office: Office;
let technician: Visitor;
let device: WorkingDevice;
let chance: Chance;
/** The server's ids, by the device's ids. Pages forget them when the power fails. */
let serverIds: Record<string, string>;
/**
 * Everything typed, in order. An entry without a text means that the power failed during the save, so either value may be
 * stored.
 */
let typed: { Id: string; field: string; text?: string }[];
/**
 * The records created during the day and not deleted since, by the ids they had when they were
 * made. Each of them must still be there at the end.
 */
let made: Set<string>;

beforeEach(async () => {
  org = await startOrg();
  [office, technician] = [await Office.open(org), await signIn(org)];
  device = await WorkingDevice.startAtNewOrg(org, "tablet", [MACHINE, PLACE, "ZAVAZ__Sub_Location__c"]);
  device.set("IPAD018_SET016", "true"); // only changed fields are sent, so that others may change the rest
  device.set("PURGE_REC_OLDER_THAN", "30");
  vi.stubGlobal("parent", { KLOR });
  // These live outside the tests, so without a reset the second day would look for the records of
  // the first.
  [serverIds, typed, made] = [{}, [], new Set()];
});
afterEach(async () => {
  vi.unstubAllGlobals();
  device.stop();
  await org.stop();
});

/**
 * An id without a known server id stands for itself, so this takes ids of either kind, and also
 * plain text.
 */
const currentId = (id: string) => serverIds[id] ?? id;

function rowsHere(object: ObjectName): Row[] {
  // An empty field may be null here, and `rowsAtOrg` turns null into an empty string too.
  // Otherwise equal records would differ in the comparison.
  const columns = FIELDS[object].map((name) => `coalesce(${name}, '') AS ${name}`);
  return device.read<Row>(`SELECT Id, ${columns} FROM ${object} ORDER BY Id`);
}

async function rowsAtOrg(object: ObjectName): Promise<Row[]> {
  const fields = ["Id", ...FIELDS[object]];
  // The array becomes a list joined by commas, such as `Id,Name,ZAVAZ__City__c`. The order by `Id`
  // matches that of `rowsHere`, since the rows are compared by position.
  const q = `SELECT ${fields} FROM ${object} ORDER BY Id`;
  const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
  const { records } = (await technician.get<{ records: Record<string, string | null>[] }>(path)).body;
  return records.map((record) => Object.fromEntries(fields.map((name) => [name, record[name] ?? ""])) as Row);
}

const witness = {
  read: (select: string) => device.read<Row>(select),
  made: (id: string) => void made.add(id),
  async change(Id: string, field: string, text: string, work: () => PromiseLike<unknown>): Promise<void> {
    // Noted before the work starts. If the save breaks off, this entry stays the last one for its
    // field, and the final check then accepts either value. The entry with the text follows only
    // after the work has succeeded.
    typed.push({ Id, field });
    await work();
    typed.push({ Id, field, text });
  },
  save: (objectName: string, values: { Id: string }) => device.save(objectName, values),
};

function changesOf(tree: TreeWork): Record<string, () => Promise<unknown>> {
  return {
    ...tree.changes,
    order: async () => made.add(await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER })),
    // A delete may fail, or take other machines along, so its own result isn't used. The machines
    // before and after are compared instead. The test for `before` keeps orders in `made`, as they
    // are never among the machines.
    delete: async () => {
      const ids = () => new Set(rowsHere(MACHINE).map(({ Id }) => currentId(Id)));
      const before = ids();
      await tree.changes["delete"]!().then(undefined, () => {});
      const left = ids();
      for (const id of made) if (before.has(currentId(id)) && !left.has(currentId(id))) made.delete(id);
    },
    "text in an order": () => tree.type(ORDER, FIELDS[ORDER][0]),
    "text from the office": async () => {
      const object = chance.one(OBJECTS);
      const { Id } = chance.one(await rowsAtOrg(object));
      // The office writes the second field of an object and "text in an order" the first, so the
      // two don't dispute a field.
      await office.change(object, { Id, [FIELDS[object][1]]: `office ${chance.next()}` });
    },
  };
}

function startSync(): Promise<boolean> {
  const kind = chance.one(["cut", "answer lost", "busy"] as const);
  if (chance.happens(0.4)) org.switches.mishaps.push({ kind, on: "clientudid:tablet", times: 1 });
  // Lets the device lose its power after a limited number of requests: a draw of 0.5 gives 75. The
  // main loop notices when none are left.
  if (chance.happens(0.15)) device.device.requestsLeft = Math.floor(chance.next() * 150);
  const type = chance.happens(0.2) ? chance.one(["CONFIG", "PURGE"] as const) : "ONECALLSYNC";
  // The sync gets a copy of its steps, so nothing it does to them can reach the shared `SYNCS`.
  return device.sync(structuredClone([...SYNCS[type]!]), type);
}

/**
 * Merges the server ids between the failure and the restart, so those learned by the pages that
 * are about to go stay known to the test.
 */
async function restart(): Promise<void> {
  await device.device.losePower();
  Object.assign(serverIds, getOpenRecordRemoteIds());
  device.device.restart();
  await device.takeUp();
}

/**
 * One test for each day, with seeds counting up: 2 days from seed 1 run 1 and 2, and 200 days from
 * 1000 run 1000 to 1199.
 */
const seeds = Array.from({ length: DAYS }, (_, day) => SEED + day);

it.each(seeds)("both applications and the org have the same records after random day %i", async (seed) => {
  chance = new Chance(seed);
  const changes = changesOf(new TreeWork(witness, chance));
  const diary: string[] = [];
  onTestFailed(() => console.log(diary.join("\n")));
  // Records that the org has but the device doesn't at the start. They are left out when both
  // sides are compared.
  const colleagues = new Set<string>();
  for (const object of OBJECTS) {
    const own = new Set(rowsHere(object).map(({ Id }) => Id));
    for (const { Id } of await rowsAtOrg(object)) if (!own.has(Id)) colleagues.add(Id);
  }

  let sync: Promise<unknown> | undefined;
  for (let step = 0; step < STEPS; step++) {
    org.switches.delay = chance.happens(0.5) ? 20 : 0;
    if (!sync && chance.happens(0.3)) {
      const begun = startSync().finally(() => {
        // After a restart another sync may have begun. The late end of the old one must not clear
        // the new one.
        if (sync === begun) sync = undefined;
      });
      sync = begun;
    }
    const name = chance.one(Object.keys(changes));
    // A change that fails doesn't end the day. Its error goes into the diary as text, which is
    // printed only if the test fails.
    const outcome = await changes[name]!().then(() => "", String);
    Object.assign(serverIds, getOpenRecordRemoteIds());
    diary.push(`${name}${sync ? " during a sync" : ""} ${JSON.stringify(typed.at(-1))} ${outcome}`);
    if (chance.happens(0.3)) await wait(chance.next() * 30);
    // Requests remain, or there is no limit, so the day goes on. At zero the power is gone: the
    // device restarts, and the sync that was running is forgotten.
    if (device.device.requestsLeft > 0) continue;
    await restart();
    sync = undefined;
  }
  // A finite number means that a power failure is still due, so it happens now, before the calm
  // syncs. Otherwise the last sync may finish.
  if (Number.isFinite(device.device.requestsLeft)) await restart();
  else await sync;
  org.switches.delay = 0;
  org.switches.mishaps.length = 0;
  for (let round = 0; round < 3; round++) {
    expect(await device.sync()).toBe(true);
    expect(device.read("SELECT * FROM ClientSyncConflict")).toEqual([]); // nobody else has changed the same fields
  }

  Object.assign(serverIds, getOpenRecordRemoteIds());
  const all = new Map<string, Row>();
  for (const object of OBJECTS) {
    const own = rowsHere(object);
    expect(own).toEqual((await rowsAtOrg(object)).filter(({ Id }) => !colleagues.has(Id)));
    for (const row of own) all.set(row.Id, row);
  }
  // A map keeps the last entry for a key. Using the current id brings together edits of one record
  // that were typed under its device id and later under its server id.
  const last = new Map(typed.map((edit) => [`${currentId(edit.Id)} ${edit.field}`, edit]));
  // Climbs until a machine has no parent: for a seal in a pump in a line, this gives the line. A
  // parent that isn't among the rows would end it with an error.
  const topOf = (machine: Row): Row => (machine[PARENT] ? topOf(all.get(machine[PARENT]!)!) : machine);
  expect({
    overwritten: [...last.values()].filter(({ Id, field, text }) => {
      const row = all.get(currentId(Id));
      // A deleted record and an interrupted save prove nothing and are passed over. The text may
      // itself be the device's id of a parent, which is stored as the server's id after a sync, so
      // it is translated too.
      return row && text !== undefined && row[field] !== currentId(text);
    }),
    astray: [...all.values()].filter((machine) => machine[PARENT] && machine[TOP] !== topOf(machine).Id),
    lost: [...made].filter((id) => !all.has(currentId(id))),
    waiting: device.read("SELECT * FROM ClientSyncLog"),
  }).toEqual({ overwritten: [], astray: [], lost: [], waiting: [] });
});
