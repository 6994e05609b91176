/*
 * Saves changes through SyncData on a test device, and then reads the tables to see what is left
 * to tell the server. Small builders make the changes, and log() shortens the rows of a log to
 * texts that a test can compare as one list. Changes normally go to ClientSyncLog, while those
 * made during a sync go to ClientSuccSyncLog. Most saves are awaited one by one, because each is
 * merged with what the log already says of the record.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { TestDevice } from "../../testing/device.ts";
import { type Changes, SyncData } from "../../utils.ts";
import { insertInto } from "../statements.ts";

const SERVER_ID = "a0W000000000001AAA";
const LOCAL_ID = "a0W_local_1700000000000_1";
const ORDER = "a0W_local_1700000000000_5";

let device: TestDevice;

// Every test starts a device of its own, since the expectations compare whole tables and rows of
// an earlier test would show up in them.
beforeEach(async () => {
  device = await TestDevice.start();
});

afterEach(() => device.stop());

const insert = (Id: string): Changes => ({ insertRecords: [{ Id }] });
const remove = (Id: string): Changes => ({ deleteRecords: [{ Id }] });
/**
 * The Id stands in both sets of values, as well as on the change itself. log() leaves it out
 * again.
 */
const update = (Id: string, field: string, old: unknown, value: unknown): Changes => ({
  updateRecords: [{ Id, oldValues: { Id, [field]: old }, newValues: { Id, [field]: value } }],
});

/** The log in short: "update City: Rome > Oslo". */
function log(table = "ClientSyncLog"): string[] {
  const rows = device.read<{ operation: string; old_values: string; new_values: string; change_type?: string }>(
    `SELECT * FROM ${table} ORDER BY rowid`,
  );
  return rows.map(({ change_type, operation, old_values, new_values }) => {
    // A row may have no values, as after a deletion. An empty text isn't valid JSON, so an empty
    // object takes its place.
    const [old, values] = [old_values, new_values].map((text) => JSON.parse(text || "{}"));
    // Only fields with a new value are listed. A row without any is shown by its operation alone,
    // such as "delete".
    const fields = Object.keys(values).filter((field) => field !== "Id");
    const changes = fields.map((field) => ` ${field}: ${old[field]} > ${values[field]}`);
    return `${change_type ? `${change_type} ` : ""}${operation}${changes.join(",")}`;
  });
}

describe("the change log says of each record once what the server has to hear", () => {
  // Each case has a name, the saves in their order and the whole log after them; an empty list
  // means that no row is left. A merged change keeps the first old value and the last new one:
  // Rome > Oslo and then Oslo > Bern become Rome > Bern. A field that is back at its first value
  // drops out, and with the last field the row goes too. An update without values stands for the
  // whole record, so a later change of City adds nothing to it.
  it.each<[string, Changes[], string[]]>([
    [
      "a new record that is edited twice",
      [insert(LOCAL_ID), update(LOCAL_ID, "City", "", "Rome"), update(LOCAL_ID, "City", "Rome", "Oslo")],
      ["insert City:  > Oslo"],
    ],
    [
      "a known record that is edited twice",
      [
        update(SERVER_ID, "City", "Rome", "Oslo"),
        update(SERVER_ID, "Zip", "1", "2"),
        update(SERVER_ID, "City", "Oslo", "Bern"),
      ],
      ["update City: Rome > Bern, Zip: 1 > 2"],
    ],
    [
      "a known record of which one change is taken back",
      [
        update(SERVER_ID, "City", "Rome", "Oslo"),
        update(SERVER_ID, "Zip", "1", "2"),
        update(SERVER_ID, "City", "Oslo", "Rome"),
      ],
      ["update Zip: 1 > 2"],
    ],
    [
      "a known record of which all is taken back",
      [update(SERVER_ID, "City", "Rome", "Oslo"), update(SERVER_ID, "City", "Oslo", "Rome")],
      [],
    ],
    ["a new record that is deleted", [insert(LOCAL_ID), remove(LOCAL_ID)], []],
    [
      "a known record that is edited and deleted",
      [update(SERVER_ID, "City", "Rome", "Oslo"), remove(SERVER_ID)],
      ["delete"],
    ],
    [
      "a known record that is edited as a whole, then in one field",
      [{ updateRecords: [{ Id: SERVER_ID }] }, update(SERVER_ID, "City", "Rome", "Oslo")],
      ["update"],
    ],
    [
      "a record that one save changes in two places",
      [
        {
          updateRecords: [
            ...update(SERVER_ID, "City", "Rome", "Oslo").updateRecords!,
            ...update(SERVER_ID, "Zip", "1", "2").updateRecords!,
          ],
        },
      ],
      ["update City: Rome > Oslo, Zip: 1 > 2"],
    ],
  ])("%s", async (_, saves, expected) => {
    for (const save of saves) await SyncData.writeSyncRecords(save);
    expect(log()).toEqual(expected);
  });
});

// These are the exceptions to the rule that a change which is taken back leaves the log. Each case
// brings a statement that is run between the two saves and makes the entry stay.
it.each([
  ["the office may have got what stood there in between", "UPDATE ClientSyncLog SET sent = 'true'"],
  ["the technician has to decide", insertInto("ClientSyncConflict", { Id: SERVER_ID, error_type: "conflict" })],
])("goes on saying what was typed back where %s", async (_, fact) => {
  await SyncData.writeSyncRecords(update(SERVER_ID, "City", "Rome", "Oslo"));
  device.run(fact);
  await SyncData.writeSyncRecords({ ...update(SERVER_ID, "City", "Oslo", "Rome"), isReplay: true });
  // The field keeps its first old value and gets the same text as its new one. Without the
  // statement in between, the list would be empty, as in the cases above.
  expect(log()).toEqual(["update City: Rome > Rome"]);
});

describe("while a sync is running", () => {
  const edit = (old: string, value: string) => SyncData.writeSyncRecords(update(SERVER_ID, "City", old, value));

  it("changes wait apart from those that are being uploaded, and newer ones behind them", async () => {
    await edit("Rome", "Oslo");
    device.isSyncRunning = true;
    await edit("Oslo", "Bern");
    // The end of the sync alone doesn't bring the record back to the first log. As a change of it
    // still waits in the second one, Bern > Graz joins that, and Oslo > Bern becomes Oslo > Graz.
    device.isSyncRunning = false;
    await edit("Bern", "Graz");
    expect(log()).toEqual(["update City: Rome > Oslo"]);
    expect(log("ClientSuccSyncLog")).toEqual(["client update City: Oslo > Graz"]);

    // A deletion follows the same path, and replaces the waiting update.
    await SyncData.writeSyncRecords(remove(SERVER_ID));
    expect(log("ClientSuccSyncLog")).toEqual(["client delete"]);
  });

  it("what the server has changed isn't taken for the technician's own change", async () => {
    await edit("Rome", "Oslo");
    device.isSyncRunning = true;
    await edit("Oslo", "Bern");
    // The server's value Graz must appear in neither log. The waiting change also keeps Oslo as
    // its old value and Bern as its new one.
    await SyncData.writeSyncRecords({ ...update(SERVER_ID, "City", "Rome", "Graz"), isServerUpdates: true });
    expect([log(), log("ClientSuccSyncLog")]).toEqual([
      ["update City: Rome > Oslo"],
      ["client update City: Oslo > Bern"],
    ]);
  });

  it("a replay goes where the sync wants it", async () => {
    device.isSyncRunning = true;
    await edit("Rome", "Oslo");
    // The explicit isSuccessive: false outweighs the running sync, which would otherwise send this
    // change to the second log, as it did with the edit before.
    const replay = { ...update(SERVER_ID, "City", "Rome", "Oslo"), isSuccessive: false, isReplay: true };
    await SyncData.writeSyncRecords(replay);
    expect(log()).toEqual(["update City: Rome > Oslo"]);
  });

  it("a record goes on under the id that the server gives it", async () => {
    const order = "a0W_local_1700000000000_9";
    const line = { Id: "a0L_local_1700000000000_10", parentId: order, newValues: { Order: order } };
    await SyncData.writeSyncRecords({ insertRecords: [{ Id: order }, line] });
    // From here on, the order's local id stands for the server's. The next two saves still use the
    // local one, as a screen would that was opened before.
    SyncData.addOpenRecordRemoteId(order, "a0W000000000009AAA");
    await SyncData.writeSyncRecords(update(order, "City", "Rome", "Oslo"));
    await SyncData.writeSyncRecords({ updateRecords: [{ ...line, Id: "a0L_local_1700000000000_11" }] });
    expect(device.read("SELECT Id, parent_id, record_type, operation, new_values FROM ClientSyncLog")).toEqual([
      {
        Id: "a0W000000000009AAA",
        parent_id: "",
        record_type: "master",
        operation: "update",
        new_values: '{"Id":"a0W000000000009AAA","City":"Oslo"}',
      },
      expect.objectContaining({ Id: "a0L_local_1700000000000_10", parent_id: order }),
      {
        Id: "a0L_local_1700000000000_11",
        parent_id: "a0W000000000009AAA",
        record_type: "detail",
        operation: "insert",
        new_values: '{"Order":"a0W000000000009AAA"}',
      },
    ]);
  });
});

it("keeps one row of a new record that gets its id while a change is being written down", async () => {
  await SyncData.writeSyncRecords(insert(LOCAL_ID));
  // Not awaited on purpose: the id has to arrive after the writer has begun and before it has
  // finished.
  const writing = SyncData.writeSyncRecords(update(LOCAL_ID, "City", "Rome", "Oslo"));
  await Promise.resolve(); // the writer has begun to read
  SyncData.addOpenRecordRemoteId(LOCAL_ID, SERVER_ID);
  await writing;
  // A second row under the local id would make the server create the record again.
  expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([{ Id: SERVER_ID }]);
  expect(log()).toEqual(["update City: Rome > Oslo"]);
});

it("takes what hangs on a deleted record along: its refusal and its unsent lines", async () => {
  const line = "a0L_local_1700000000000_2";
  await SyncData.writeSyncRecords({ insertRecords: [{ Id: ORDER }, { Id: line, parentId: ORDER }] });
  // The line also exists as a record in its own table, because deleting the order has to remove
  // that as well, and not only the log entries.
  device.run(insertInto("ZAVAZ__Service_Order_Line__c", { Id: line, ZAVAZ__Service_Order__c: ORDER }));
  for (const Id of [ORDER, line]) device.run(insertInto("ClientSyncConflict", { Id, operation: "insert" }));
  // Only the order is deleted by name. The line is found through its parent.
  await SyncData.writeSyncRecords(remove(ORDER));
  const tables = ["ClientSyncLog", "ClientSyncConflict", "ZAVAZ__Service_Order_Line__c"];
  expect(tables.flatMap((table) => device.read(`SELECT Id FROM ${table}`))).toEqual([]);
});

it("tells the server of a deleted new record that it may have taken", async () => {
  await SyncData.writeSyncRecords(insert(ORDER));
  // Unlike the new record in the cases above, which vanishes from the log without a trace, this
  // one may have reached the server, so a deletion has to be sent.
  device.run("UPDATE ClientSyncLog SET sent = 'true'");
  await SyncData.writeSyncRecords(remove(ORDER));
  expect(log()).toEqual(["delete"]);
  await SyncData.writeSyncRecords(remove(ORDER)); // a sync may have logged it before it replays the technician's changes
  expect(log()).toEqual(["delete"]);
});

it("opens a decision to give a record up when somebody goes on with it", async () => {
  const flags = ["SERVER_OVERRIDE", "CLIENT_DELETE", "CLIENT_OVERRIDE"] as const;
  // The ids differ only in the digit before AAA, so that sorting by Id returns the rows in the
  // order of the flags.
  const ids = flags.map((_, place) => `a0W00000000000${place}AAA`);
  for (const [place, override_flag] of flags.entries()) {
    device.run(insertInto("ClientSyncConflict", { Id: ids[place], operation: "update", override_flag }));
  }
  for (const Id of ids) await SyncData.writeSyncRecords(update(Id, "City", "Rome", "Oslo"));
  const kept = device.read<{ flag: string }>("SELECT override_flag AS flag FROM ClientSyncConflict ORDER BY Id");
  // An empty flag means that the decision is open again. CLIENT_OVERRIDE stays, as it doesn't give
  // the technician's version up.
  expect(kept.map(({ flag }) => flag)).toEqual(["", "", "CLIENT_OVERRIDE"]);
});

it("tells a caller that a change could not be written down, and then takes the next one", async () => {
  // Renaming the table makes the write fail in the database itself, and renaming it back restores
  // it with its columns.
  device.run("ALTER TABLE ClientSyncLog RENAME TO Elsewhere");
  const reasons: unknown[] = [];
  const write = () =>
    new Promise<void>((resolve) =>
      SyncData.insertRecord({ Id: LOCAL_ID }, (reason) => {
        // The promise resolves on a failure too, so that the test can go on and compare both
        // reasons at the end.
        reasons.push(reason);
        resolve();
      }),
    );
  await write();
  device.run("ALTER TABLE Elsewhere RENAME TO ClientSyncLog");
  await write();
  expect(reasons).toEqual(["no such table: ClientSyncLog", undefined]);
  expect(log()).toEqual(["insert"]);
});
