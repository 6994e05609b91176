/*
 * Runs record downloads against one test org and one SQL device that the whole suite shares, and
 * judges them by three traces: rows in the tables, the names of the requests that were started,
 * and the run state. Before a test the device gets empty tables and the run a new state, while the
 * org itself stays. Steps created within a test share that state, so what one download notes there
 * is seen by the next. Tests with an "insert" action look into the TEMP__ copies, those with an
 * incremental one into the live tables.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { ErrorRecord, RequestState, RunState, StepParent } from "../api.ts";
import { startDevice } from "../testing/start-device.ts";
import { IntegrationService } from "../wearable/integration-service.ts";
import { downloadPersistently, downloadRecords } from "./record-downloads.ts";
import { askServer, tryServer } from "./server-requests.ts";
import { serviceDataToObject } from "./service-data.ts";
import { SyncStep } from "./sync-step.ts";

// With spy, the real functions still run; a test can replace a single answer and leave the rest
// alone.
vi.mock(import("./server-requests.ts"), { spy: true });

const PRODUCT = "Product2";
const CLINIC = "001000000000002AAA";

let state: RunState;
let requests: string[];

const { org, device } = await startDevice();

beforeEach(() => {
  org.switches.mishaps = [];
  // Downloads create tables of their own, such as TEMP__Product2, so whatever exists is dropped.
  // SQLite refuses to drop its internal tables, hence the exception.
  for (const { name } of device.read(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite%'",
  )) {
    device.run(`DROP TABLE \`${name}\``);
  }
  for (const statement of emptyDevice()) device.run(statement);
  [state, requests] = [{}, []];
});

/** Creates a step in a run of its own. */
function createStep(): SyncStep {
  const runner = {
    getState: (key?: keyof RunState) => (key ? state[key] : state),
    // Reads the variable when called, so a step works on whatever object `state` holds at that
    // moment.
    setState: (key: keyof RunState, value: unknown) => void Object.assign(state, { [key]: value }),
  } as StepParent;
  const onRequestStarted = ({ requestEventName }: RequestState) => void requests.push(requestEventName);
  return new SyncStep({ requestId: "Sync_1_1", onRequestStarted }, "Downloads", runner);
}

async function productIds(): Promise<string[]> {
  const step = createStep();
  const data = {
    eventType: "SYNC",
    eventName: "DOWNLOAD_CREITERIA_SYNC",
    valueMap: [{ key: "LAST_INDEX", value: "0" }],
  };
  const reply = await askServer(step, { methodName: "DataSyncRequest", data });
  const { Fields } = serviceDataToObject(reply)[PRODUCT] as { Fields: string };
  // Forgets the request made here, so that tests count only those of their downloads.
  requests = [];
  return JSON.parse(Fields).map(({ Id }: { Id: string }) => Id);
}

const stored = (table: string) =>
  device.read<{ Id: string }>(`SELECT Id FROM ${table} ORDER BY Id`).map(({ Id }) => Id);

it("fetches each record once, in batches, and leaves out what the technician has locked", async () => {
  const [locked, ...ids] = await productIds();
  state["IGNORE_OBJECTS"] = { [locked!]: "Product2" };
  const step = createStep();
  const wanted = [{ value: PRODUCT, values: [locked!, ...ids] }];
  expect(await downloadRecords(step, wanted, "insert")).toHaveLength(ids.length);
  // The first download has noted each id in TX_FETCH_RECORD_IDS, and inserts skip those. A
  // repeated request would also show up in the batches below.
  expect(await downloadRecords(step, wanted, "insert")).toEqual([]);
  expect(stored("TEMP__Product2")).toEqual(ids.toSorted());
  const batches = requests.filter((name) => name.startsWith("TX_FETCH"));
  // Holds only while the org has 301 to 450 unlocked products: 320, for example, would make
  // batches of 150, 150 and 20.
  expect(batches).toEqual([150, 150, ids.length - 300].map((count) => `TX_FETCH (${PRODUCT} x${count})`));
  expect(state.RECORD_COUNTS_TOTAL).toBe(ids.length);
});

it("fetches fewer at a time if the server's memory is small", async () => {
  const ids = await productIds();
  org.switches.memory = 50_000;
  const received = await downloadRecords(createStep(), [{ value: PRODUCT, values: ids }], "update.incremental");
  // The hook before each test resets mishaps but not memory, so this must be undone here, ahead of
  // an assertion that may throw.
  org.switches.memory = Number.POSITIVE_INFINITY;
  // Sorted, because batches are fetched side by side and stored as they arrive. FAILED stays unset
  // since a refusal of a larger part only leads to smaller ones: after one of 150, the limit for
  // the object falls to 75.
  expect([received.toSorted(), state.FAILED]).toEqual([ids.toSorted(), undefined]);
});

it("ends a run, and names the record, if the server can't send one even alone", async () => {
  const ids = await productIds();
  // Each request that contains this id fails, however small, until the record is asked for alone
  // and that refusal ends the run.
  org.switches.mishaps = [{ kind: "trigger fails", on: new RegExp(`TX_FETCH.*${ids[1]}`) }];
  await downloadRecords(createStep(), [{ value: PRODUCT, values: ids }], "insert");
  const [complaint, reason] = state.ERROR_DATA as ErrorRecord[];
  expect([state.FAILED, complaint?.errorMsg, reason?.errorMsg]).toEqual([
    true,
    expect.stringContaining(`${PRODUCT} ${ids[1]}`),
    "A trigger has failed",
  ]);
  // Asking for the products one by one would take over 300 requests.
  expect(requests.length).toBeLessThan(60);
});

it("asks for no record for ever that the server does not have", async () => {
  const [known] = await productIds();
  const values = [known!, "01t000000009999EAA"];
  const received = await downloadPersistently(createStep(), [{ value: PRODUCT, values }], "update.incremental");
  expect([received, stored(PRODUCT)]).toEqual([[known], [known]]);
  // A single request shows that the unknown id was settled by the server's report in
  // SAFE_TO_DELETE. Merely left out, it would be asked for in a second pass, since the first had
  // stored something.
  expect(requests.filter((name) => name.startsWith("TX_FETCH"))).toHaveLength(1);
});

it("fails if it can't read an answer, since nobody could sync any more if it waited for ever", async () => {
  const step = createStep();
  vi.mocked(tryServer).mockResolvedValueOnce({ answer: { valueMap: [null] } as never });
  const download = downloadRecords(step, [{ value: PRODUCT, values: ["01t1"] }], "update.incremental");
  // The worker hands the error to the job's `fail`; otherwise the promise that the download awaits
  // would stay pending.
  await expect(download).rejects.toThrow(TypeError);
});

it("leaves a record in its place when it comes again: lines that nobody sorts are listed so", async () => {
  const [first, second] = await productIds();
  const fetch = (ids: string[]) =>
    downloadRecords(createStep(), [{ value: PRODUCT, values: ids }], "update.incremental");
  await fetch([first!, second!]);
  const inTable = () => device.read(`SELECT Id, Name FROM ${PRODUCT} ORDER BY rowid`);
  const before = inTable();
  // Proves that the later downloads really write: if they skipped known rows, this name would
  // remain.
  device.run(`UPDATE ${PRODUCT} SET Name = 'Outdated'`);
  // The reverse order matters. A replacement that deletes and inserts would give each row a new
  // rowid and leave second before first; fetched in the old order, they would look untouched.
  await fetch([second!]);
  await fetch([first!]);
  expect(inTable()).toEqual(before);
});

it("goes on without an object that the technician may not see", async () => {
  // Only the description is refused. Without it there is no table for Account, so its rows are
  // dropped with a logged error and the other object goes on.
  org.switches.mishaps = [{ kind: "forbidden", on: "/sobjects/Account/describe" }];
  const wanted = [
    { value: "Account", values: [CLINIC] },
    { value: PRODUCT, values: (await productIds()).slice(0, 1) },
  ];
  await downloadRecords(createStep(), wanted, "insert");
  expect([stored("TEMP__Product2").length, state.FAILED]).toEqual([1, undefined]);
  expect(device.read("SELECT name FROM sqlite_master WHERE name = 'TEMP__Account'")).toEqual([]);
});

it.each(["insert.incremental", "update.incremental"] as const)(
  "tells a device that the technician wears once when new work begins, with the zone of that time: %s",
  async (action) => {
    const notifyNewWorkOrder = vi.fn();
    vi.stubGlobal("KLORGlassInterface", { notifyNewWorkOrder });
    // Taken before the spy is set, since the replacement would otherwise call itself for other
    // services.
    const find = KLOR.getClient().getServiceInstance;
    const finding = vi.spyOn(KLOR.getClient(), "getServiceInstance").mockImplementation((id) => {
      return id === "com.tarvonel.client.integration" ? new IntegrationService() : find.call(KLOR.getClient(), id);
    });
    const wanted = [{ value: "Event", values: ["00U000000000001EAA"] }];
    // The second round is silent for different reasons: an insert doesn't ask for the id again,
    // while an update fetches the record but finds it in the table.
    for (let times = 0; times < 2; times++) await downloadRecords(createStep(), wanted, action);
    finding.mockRestore();
    vi.unstubAllGlobals();
    // Storing removes the zone from times, so one at the end shows that the notice went out before
    // that.
    const notice = { type: "event", woStartDateTime: expect.stringMatching(/T.+(Z|\+0000)$/) };
    expect(notifyNewWorkOrder.mock.calls).toEqual([["WO-00001", expect.objectContaining(notice)]]);
  },
);

describe("below what waits for upload", () => {
  const wanted = [{ value: "Account", values: [CLINIC] }];
  const clinic = () => device.read("SELECT Name, Phone FROM Account");
  // Only logs an edit, with the old and new value of one field, and leaves the row in Account as
  // it is.
  const edit = (field: string, old: string, value: string) => {
    const [old_values, new_values] = [old, value].map((text) => JSON.stringify({ Id: CLINIC, [field]: text }));
    const change = { Id: CLINIC, operation: "update", old_values, new_values } as const;
    device.run(insertInto("ClientSuccSyncLog", { ...change, change_type: "client" }));
  };

  // Runs after the outer hook has emptied the device, so each test starts with the clinic as the
  // server has it.
  beforeEach(() => downloadRecords(createStep(), wanted, "update.incremental"));

  it("the server's version takes its place", async () => {
    edit("Phone", "", "2");
    org.happen("a customer gets a new name");
    await downloadRecords(createStep(), wanted, "update.incremental");
    // The row never held this phone number: it comes from the log, whose edits are put on top in
    // the transaction that writes the server's record.
    expect(clinic()).toEqual([{ Name: "Harbour Clinic North", Phone: "2" }]);
    expect(device.read("SELECT Id FROM ClientSyncConflict")).toEqual([]);
  });

  it("another value for the same field makes a conflict, about which the technician decides", async () => {
    // Three values meet here: the edit leads from "Harbour Clinic" to "Clinic", and the server
    // brings another one. The table keeps the edit while the conflict is open.
    edit("Name", "Harbour Clinic", "Clinic");
    org.happen("a customer gets a new name");
    await downloadRecords(createStep(), wanted, "update.incremental");
    expect(clinic()).toMatchObject([{ Name: "Clinic" }]);
    expect(device.read("SELECT Id, error_type FROM ClientSyncConflict")).toEqual([
      { Id: CLINIC, error_type: "conflict" },
    ]);
  });

  it("nothing changes in a record that the explorer beside the application has changed meanwhile", async () => {
    device.run(`UPDATE Account SET Name = 'Clinic' WHERE Id = '${CLINIC}'`);
    // No edit is logged for this change, so the lock alone keeps the server's name out.
    device.run(insertInto("InstallBaseLock", { Id: CLINIC, Object_Name: "Account" }));
    await downloadRecords(createStep(), wanted, "update.incremental");
    expect(clinic()).toMatchObject([{ Name: "Clinic" }]);
  });

  it("nothing changes in a record that is being saved, until that is done", async () => {
    device.run(`UPDATE Account SET Name = 'Clinic' WHERE Id = '${CLINIC}'`);
    device.run(insertInto("ClientWriteIntent", { Id: CLINIC, object_name: "Account", operation: "update" }));
    // Not awaited yet, because the download can't finish while the intent is there.
    const download = downloadRecords(createStep(), wanted, "update.incremental");
    await new Promise((pass) => setTimeout(pass, 100));
    expect(clinic()).toMatchObject([{ Name: "Clinic" }]);
    // Logged before the intent goes, so that the waiting write finds the edit and puts it over the
    // server's name.
    edit("Name", "Harbour Clinic", "Clinic");
    device.run("DELETE FROM ClientWriteIntent");
    await download;
    expect(clinic()).toMatchObject([{ Name: "Clinic" }]);
  });
});
