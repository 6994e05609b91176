/*
 * Runs steps as offices' modules write them, plain scripts that derive from a class of the sync by
 * its name, against a device with a database. Most tests hand a function to `run`, which registers
 * it as the class Own, starts a sync of that step alone and returns the event that ended it; then
 * they compare rows of the tables. The tests share one device, whose content is put back before
 * each of them. SQLSchema isn't part of that content, so a test that adds a table there removes it
 * again.
 */
import { beforeAll, beforeEach, expect, it } from "vitest";
import { KLOR, type Outcome } from "#lib/utils";
import type { SyncType } from "../api.ts";
import { SQLSchema } from "../sqlschema.ts";
import { startDevice } from "../testing/start-device.ts";

/** A step as an office's module writes it, which is a plain script. */
type Plain = Record<string, (...values: unknown[]) => unknown>;

/**
 * A task with this id has an insert in the sync log, which marks it as not sent yet. Steps that
 * replace the tasks have to leave it alone.
 */
const NEW = "00T_local_1_1";
const [FIRST, SECOND] = [{ Id: "500000000000998AAA" }, { Id: "500000000000999AAA" }];
const SOMEBODY = { Id: "001000000000999AAA", Name: "Somebody" };

const { device } = await startDevice();
let filled: Buffer;

beforeAll(async () => {
  await device.open();
  device.run(`INSERT INTO Task (Id, Subject) VALUES ('${NEW}', 'Not sent yet')`);
  device.run(`INSERT INTO ClientSyncLog (Id, operation, record_type) VALUES ('${NEW}', 'insert', 'master')`);
  filled = device.copy();
});

// Each test starts from the same copy, so what an earlier one has deleted or replaced doesn't
// reach it.
beforeEach(async () => {
  device.takeOver(filled);
  await device.readMetadata();
});

/**
 * Makes one text of each row, with commas between the columns and nothing for null: an Id "b"
 * without a Subject gives "b,". Sorting makes comparisons independent of the order in which the
 * database returns the rows.
 */
const rows = (select: string) =>
  device
    .read(select)
    .map((row) => Object.values(row).join())
    .sort();

/** Runs a sync that consists of an office's own step, and returns how it has ended. */
async function run(
  type: SyncType,
  work: (step: Plain) => unknown,
  more: object = {},
  base = "SyncEvent",
): Promise<string> {
  const api = KLOR.Package("com.tarvonel.client.sync.api");
  // The class is defined anew for each run. `more` adds members to it, and the trigger replaces
  // the one of the base class, so that nothing but `work` begins.
  api.Class("Own", api[base] as never, {
    ...more,
    trigger(this: Plain) {
      // The result of the work isn't returned, so the runner can't wait for it. The step stays
      // open only while something is counted in it.
      work(this);
    },
  });
  // Listening begins before the sync does, so that no event is missed. Whichever of the two comes
  // first is the outcome.
  const end = Promise.race(["SYNC_COMPLETED", "SYNC_FAILED"].map((name) => device.hears(name).then(() => name)));
  const stopped = device.hears("SYNC_STOPPED");
  device.manager.startSync({ type, eventConfig: [["Own"]] });
  // The outcome alone isn't enough: the tables are read only once the run has stopped as well.
  await stopped;
  return end;
}

const TASKS = "SELECT Id FROM Task";
const CUSTOMERS = "SELECT Id FROM Account";
const DESCRIBES = "SELECT object_name FROM SFObjectDescribe";
const LOG = "SELECT Id, operation FROM ClientSyncLog";
/**
 * Temporary tables such as TEMP__Case may come and go without counting as a change.
 */
const TABLES = "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'TEMP%'";
const ignore = () => {};

/** What a step does, the tables that have to remain as they are, the rows that are added to the first one, and how the run ends. */
it.each<[string, SyncType, (step: Plain) => unknown, remaining: string[], added?: string[], end?: string]>([
  ["upgrades a table", "ONECALLSYNC", (step) => step["_upgradeSchemaTable"]!("Task", ignore), [TASKS, LOG]],
  [
    "upgrades a table, and puts it in place at once",
    "ONECALLSYNC",
    (step) => step["_upgradeSchemaTable"]!("Task", () => step["_convertTempTables"]!(ignore)),
    [TASKS, LOG],
  ],
  [
    "adds a record to the live table",
    "ONECALLSYNC",
    (step) => step["_insertReplaceRecord"]!("Account", [SOMEBODY], true, true, ignore),
    [CUSTOMERS, DESCRIBES],
    [SOMEBODY.Id],
  ],
  [
    "logs a change of a new record",
    "ONECALLSYNC",
    (step) => step["_insertUpdateSyncRecord"]!({ Id: NEW, record_type: "master", operation: "update" }),
    [LOG],
  ],
  [
    "fails while it replaces an object's records",
    "ONECALLSYNC",
    (step) =>
      step["_insertRecord"]!("Account", [SOMEBODY], true, () => {
        // The error comes from the office's callback. The run has to fail, and Account has to keep
        // its rows without gaining SOMEBODY.
        throw new Error("The office's code fails");
      }),
    [CUSTOMERS, TASKS, LOG],
    [],
    "SYNC_FAILED",
  ],
  [
    "fills a table of its own in a first sync",
    "INITIAL",
    (step) => step["_insertMetadata"]!("RecentItems", [{ RecordId: "1" }]),
    [TABLES, TASKS, CUSTOMERS, DESCRIBES, LOG],
  ],
  [
    "replaces an object's records in a first sync",
    "INITIAL",
    (step) => step["_insertRecord"]!("Case", [FIRST], true, ignore),
    [TABLES, TASKS, CUSTOMERS, DESCRIBES, "SELECT object_api_name, api_name FROM SFObjectField"],
  ],
])(
  "leaves everything else on the device when an office's step %s",
  async (_, type, work, remaining, added = [], end = "SYNC_COMPLETED") => {
    // Read before the run. Only the first select may gain rows; the others have to give exactly
    // the same again.
    const [first, ...others] = remaining.map(rows);
    expect(await run(type, work)).toBe(end);
    // The added rows go to the end of a sorted list, so it is sorted again to match what `rows`
    // returns.
    expect(remaining.map(rows)).toEqual([[...first!, ...added].sort(), ...others]);
  },
);

it("replaces an object's records by those in a map, but keeps what isn't sent yet", async () => {
  // The records are the values of the map; its names a and b appear nowhere in the table.
  await run("ONECALLSYNC", (step) => step["_insertRecord"]!("Case", { a: FIRST, b: SECOND }, true));
  expect(rows("SELECT Id FROM `Case`")).toEqual([FIRST.Id, SECOND.Id]);
  // A single record is accepted without a list. It replaces the other tasks, but the one with a
  // logged insert stays beside it.
  await run("ONECALLSYNC", (step) => step["_insertRecord"]!("Task", { Id: "00T000000000999AAA" }));
  expect(rows(TASKS)).toEqual(["00T000000000999AAA", NEW]);
});

it("still describes an object whose table an office's step has upgraded in a first sync", async () => {
  await run("INITIAL", (step) => {
    // No other step belongs to this run, so this one sets the state itself.
    step["_setState"]!("KNOWS_OBJECTS", true);
    step["_upgradeSchemaTable"]!("Account", () => step["_ensureSObjectTempTableExists"]!("Account", ignore));
  });
  expect(rows(DESCRIBES)).toEqual(["Account"]);
});

it("lets an office fill a table of its own, run after run", async () => {
  SQLSchema.tables["Mine"] = { table: "Mine", fields: { name: { type: "VARCHAR" } } };
  const fill = (step: Plain) => step["_insertMetadata"]!("Mine", [{ name: "a" }]);
  // Both runs write the same row, and it has to be there once at the end: the second run replaces
  // what the first one wrote.
  for (const type of ["ONECALLSYNC", "INITIAL"] as const) expect(await run(type, fill)).toBe("SYNC_COMPLETED");
  expect(rows("SELECT name FROM Mine")).toEqual(["a"]);
  delete SQLSchema.tables["Mine"];
});

it("ends a run once the clean-up of an office's step has called back", async () => {
  const cleanUp = function (this: Plain, callback: () => void) {
    // The delay is longer than the 10 ms that a step waits before it completes. A run that didn't
    // wait for the callback would end with the row still there.
    setTimeout(() => {
      device.run("DELETE FROM RecentItems");
      callback();
    }, 50);
  };
  device.run("INSERT INTO RecentItems (RecordId) VALUES ('1')");
  expect(await run("ONECALLSYNC", ignore, { cleanUp })).toBe("SYNC_COMPLETED");
  expect(rows("SELECT * FROM RecentItems")).toEqual([]);
});

it("lets an office write single rows of a table of its own, whatever waits for the record of the same id", async () => {
  SQLSchema.tables["Mine"] = {
    table: "Mine",
    fields: { Id: { type: "VARCHAR", primary: true }, Subject: { type: "VARCHAR" } },
  };
  // The id of the unsent task must not protect a row of another table. The first call writes NEW
  // with "a", and b. The second leaves NEW at "a", since that row exists, and adds c, whose
  // Subject the third one fills.
  const write = async (step: Plain) => {
    await step["_insertReplaceRecordIncremental"]!("Mine", [{ Id: NEW, Subject: "a" }, { Id: "b" }], true);
    await step["_insertRecordIncremental"]!("Mine", [{ Id: NEW, Subject: "b" }, { Id: "c" }]);
    await step["_updateRecord"]!("Mine", { Id: "c", Subject: "c" });
  };
  expect(await run("ONECALLSYNC", write)).toBe("SYNC_COMPLETED");
  expect(rows("SELECT Id, Subject FROM Mine")).toEqual([`${NEW},a`, "b,", "c,c"]);
  // Unlike the incremental calls, this one replaces the whole table: b and c are gone, and NEW now
  // has "d".
  await run("ONECALLSYNC", (step) => step["_insertRecord"]!("Mine", { Id: NEW, Subject: "d" }));
  expect(rows("SELECT Id, Subject FROM Mine")).toEqual([`${NEW},d`]);
  delete SQLSchema.tables["Mine"];
});

it("lets an office's step take records in its own way, and ours as well", async () => {
  const taken: unknown[] = [];
  const api = KLOR.Package("com.tarvonel.client.sync.api");
  // This class keeps the trigger of SyncGetEvents, so `run`, which replaces it, can't be used
  // here.
  api.Class("Own", api["SyncGetEvents"] as never, {
    _commonSyncObjectRecords(this: { __base(...values: unknown[]): unknown }, ...values: unknown[]) {
      // The second argument is the action. One "insert" in the list shows that the replaced method
      // was called exactly once.
      taken.push(values[1]);
      return this.__base(...values);
    },
  });
  // Emptied first, so that rows found afterwards prove that the call of __base has downloaded
  // them.
  device.run("DELETE FROM `ZAVAZ__KLOR_Event__c`");
  const stopped = device.hears("SYNC_STOPPED");
  device.manager.startSync({ type: "INITIAL", eventConfig: [["Own"]] });
  await stopped;
  expect(taken).toEqual(["insert"]);
  expect(rows("SELECT Id FROM `ZAVAZ__KLOR_Event__c`")).not.toEqual([]);
});

it("still brings others' changes after an office's step has asked for the calendar", async () => {
  const times = "SELECT key, value FROM ClientCache WHERE key LIKE 'LAST_SYNC_TIME%' AND key NOT LIKE '%.%'";
  const before = rows(times);
  // Two empty lists would be equal as well, and the comparison at the end would prove nothing.
  expect(before).not.toEqual([]);
  const ask = (step: Plain) => step["_syncGetEvents"]!({ eventName: "EVENT_SYNC" });
  for (const base of ["SyncGetEvents", "SyncGetEventsPurge"]) {
    expect(await run("ONECALLSYNC", ask, {}, base)).toBe("SYNC_COMPLETED");
  }
  expect(rows(times)).toEqual(before);
});

/** The class that the step derives from, what it does, and what it hears. */
it.each<[string, (step: Plain, hear: (...told: unknown[]) => void) => unknown, heard: unknown[]]>([
  [
    "SyncEvent",
    (step, hear) => {
      let known: unknown;
      step["setUserInfo"]!({ UserId: "U1" });
      step["getUserInfo"]!((user: unknown) => {
        known = user;
      });
      // The callback has to be called before getUserInfo returns; otherwise undefined would be
      // heard here.
      hear(known);
    },
    [{ UserId: "U1" }],
  ],
  ["SyncEvent", (step, hear) => hear((step["_getRecords"]!("Account") as Outcome).state()), ["pending"]],
  [
    "SyncEvent",
    (step, hear) =>
      step["_ensureSObjectTempTableExists"]!("Case", (table: string, describe: { name: string }) => {
        hear(table, describe.name);
      }),
    ["TEMP__Case", "Case"],
  ],
  [
    "SyncEvent",
    (step, hear) => {
      const missing = { Id: "00P000000000999AAA", ParentId: "", Name: "gone.pdf", BodyLength: 5 };
      // The first callback is for success and the second for failure. A file that can't be had is
      // told to the office's code, and the run still completes.
      step["_processDownloadAttachmentFile"]!(
        missing,
        () => hear("arrived"),
        () => hear("failed"),
      );
    },
    ["failed"],
  ],
  [
    "SyncEvent",
    (step, hear) => {
      // Something other than a list of queries gives an empty result instead of an error; the
      // single query after it gives its one row.
      step["_initSQLServiceRequest"]!({ queryArray: "no list" }, { handler: (rows: unknown[]) => hear(rows.length) });
      step["_initSQLServiceRequest"]!({ query: "SELECT 1" }, { handler: (rows: unknown[]) => hear(rows.length) });
    },
    [0, 1],
  ],
  [
    "SyncGetDownloadCriteria",
    (step, hear) => {
      // Own replaces the trigger of the base class, so the list is put in place by hand before the
      // call.
      step["__processedIds"] = [] as never;
      const handler = (found: { value: string }[]) => hear(...found.map(({ value }) => value));
      const place = { lastIndex: "0", objectNames: ["Account", "Product2"] };
      step["_syncGetDownloadCriteria"]!({ eventName: "DOWNLOAD_CREITERIA_SYNC", ...place, handler });
    },
    ["Account", "Product2"],
  ],
  [
    "SyncLocalMetadata",
    (step, hear) => {
      const { ClientCache } = step["_getAlwaysPresentMetaTables"]!() as Record<string, { table: string }>;
      hear(ClientCache?.table, step["_isMetadataValid"]!());
      step["_isSchemaValid"]!(ClientCache, hear);
      step["_isTableDataValid"]!(hear);
      step["validateSchema"]!(hear);
    },
    ["ClientCache", true, true, "ClientCache", true, true],
  ],
])("answers a step that derives from %s, and calls its members as offices do (%#)", async (base, work, expected) => {
  // The values of all calls land in one flat list, in the order of the calls. A callback that is
  // called twice, too early or not at all changes it.
  const heard: unknown[] = [];
  const outcome = await run("ONECALLSYNC", (step) => work(step, (...told) => heard.push(...told)), {}, base);
  expect([outcome, heard]).toEqual(["SYNC_COMPLETED", expected]);
});

/** What an office's code does with a call that fails, or in its callback, and how a sync ends that does nothing else. */
it.each<[string, (step: Plain) => unknown, outcome: string]>([
  ["catches it", (step) => refused(step).catch(ignore), "SYNC_COMPLETED"],
  ["catches it further on", (step) => refused(step).then(ignore).catch(ignore), "SYNC_COMPLETED"],
  ["goes on only if it succeeds", (step) => refused(step).then(ignore), "SYNC_FAILED"],
  ["fails in a callback that takes time", (step) => step["_getCache"]!("x", failLater), "SYNC_FAILED"],
])("fails a purge only over what nobody has taken care of: an office's step %s", async (_, work, outcome) => {
  expect(await run("PURGE", work)).toBe(outcome);
});

/**
 * The table is in no schema, so the call is refused. The rows above call this only when their test
 * runs, so it may stand below them.
 */
const refused = (step: Plain) => step["_upgradeSchemaTable"]!("NoSuchTable") as Promise<unknown>;

async function failLater(): Promise<void> {
  // Longer than the 10 ms before a step completes, so the run fails only if it waits for the
  // promise that the callback returns.
  await new Promise((go) => setTimeout(go, 30));
  throw new Error("The office's code fails");
}
