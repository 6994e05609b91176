/*
 * Runs the data layer against a simulated device and checks what is left in its tables, mostly
 * with plain SQL rather than through the code under test. Each test starts on a freshly filled
 * device. Most write records through `Data`, pass the returned changes on to the change log, and
 * then read the record tables, `ClientSyncLog` and `ClientWriteIntent`. A statement sent straight
 * to the device in the middle of a test plays the part of a sync, the server or another window.
 * The two groups cover saving and logging first, then what a single record holds, shows and refers
 * to.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { FieldSet } from "#modules/com.tarvonel.client.data/src/impl";
import { findTable, type Row } from "../tables.ts";
import { TestDevice } from "../testing/device.ts";
import { Cache, Data, MetaData, type OfflineRecord, type RecordData, type ReferenceValue, SyncData } from "../utils.ts";
import { update } from "./statements.ts";

const ORDER = "ZAVAZ__Service_Order__c";
/**
 * The one order that every test starts with. Several queries have no condition on the id and rely
 * on its being the only row in the table.
 */
const KNOWN_ORDER = "a0W000000000001AAA";

/**
 * Replaced for each test, and many times within the test of the power failure. `log` and `count`
 * look at this variable when they are called, so they follow the replacement.
 */
let device: TestDevice;

beforeEach(async () => {
  device = await prepared();
});

afterEach(() => device.stop());

/**
 * Apart from `beforeEach`, since the test of the power failure needs a new device for each of its
 * rounds. The three references of the order are known to different degrees: the company has a row
 * of its own, the contact has just an entry in `SFRecordName`, and the site is in neither table.
 * The apostrophe in the company's name breaks any SQL that puts it in unquoted.
 */
async function prepared(): Promise<TestDevice> {
  const device = await TestDevice.start();
  device.fill("Account", [{ Id: "001000000000001AAA", Name: "O'Neil & Søn" }]);
  device.fill("SFRecordName", [{ Id: "003000000000007AAA", Name: "Eve" }]);
  device.fill(ORDER, [
    {
      Id: KNOWN_ORDER,
      Name: "WO-1",
      IsDeleted: "false",
      ZAVAZ__City__c: "Rome",
      ZAVAZ__Company__c: "001000000000001AAA",
      ZAVAZ__Contact__c: "003000000000007AAA",
      ZAVAZ__Site__c: "a0S000000000001AAA",
    },
  ]);
  return device;
}

/** A save as screens do it: records first, then the change log. */
async function save(change: (order: OfflineRecord) => void): Promise<void> {
  // The order is updated and a new line is inserted, so that one save has a change of either kind.
  // If `change` alters nothing, the first write returns null, and `update && [update]` passes this
  // on in place of a list.
  const order = await Data.getRecord({ Id: KNOWN_ORDER });
  change(order);
  const { change: update } = await order.writeRecord();
  const line = { ZAVAZ__Service_Order__c: KNOWN_ORDER, ZAVAZ__Line_Type__c: "Parts" };
  const { change: insert } = await Data.writeRecord({
    data: line,
    type: "ZAVAZ__Service_Order_Line__c",
    parentId: KNOWN_ORDER,
  });
  await Data.writeSyncRecords([insert!], update && [update]);
}

/**
 * Rows come in the order in which the table gives them. After `save`, the insert is at 0 and the
 * update at 1, which is why tests look at `log()[1]`.
 */
const log = () => device.read("SELECT parent_id, operation, old_values, new_values FROM ClientSyncLog");
const count = (table: string) => device.read<{ n: number }>(`SELECT COUNT(*) AS n FROM ${table}`)[0]!.n;

describe("a save", () => {
  it("leaves the records and one row for each in the change log", async () => {
    await save((order) => order.setValue("City", "Oslo"));
    expect(device.read(`SELECT Name, ZAVAZ__City__c FROM ${ORDER}`)).toEqual([
      { Name: "WO-1", ZAVAZ__City__c: "Oslo" },
    ]);
    expect(device.read("SELECT RecordTypeId FROM ZAVAZ__Service_Order_Line__c")).toEqual([{ RecordTypeId: "" }]);
    // The insert is logged without values but with its parent, the update with values but without
    // a parent. The values are compared as text, so `Id` has to come first in the JSON.
    expect(log()).toEqual([
      { parent_id: KNOWN_ORDER, operation: "insert", old_values: "", new_values: "" },
      {
        parent_id: "",
        operation: "update",
        old_values: JSON.stringify({ Id: KNOWN_ORDER, ZAVAZ__City__c: "Rome" }),
        new_values: JSON.stringify({ Id: KNOWN_ORDER, ZAVAZ__City__c: "Oslo" }),
      },
    ]);
    // An intent lasts from the write of a record until its change is logged. A row left here would
    // mean that the save still counts as unfinished.
    expect(count("ClientWriteIntent")).toBe(0);
  });

  it("begins its change before an earlier one that no log has got to know", async () => {
    const order = await Data.getRecord({ Id: KNOWN_ORDER });
    order.setValue("City", "Oslo");
    // The change that this returns is dropped on purpose. The next save goes from Oslo to Bergen,
    // yet its log row has to start at Rome, or the step from Rome to Oslo would be lost.
    await order.writeRecord();
    await save((order) => order.setValue("City", "Bergen"));
    expect(log()[1]).toMatchObject({
      old_values: JSON.stringify({ Id: KNOWN_ORDER, ZAVAZ__City__c: "Rome" }),
      new_values: JSON.stringify({ Id: KNOWN_ORDER, ZAVAZ__City__c: "Bergen" }),
    });
  });

  it("that changes nothing says nothing", async () => {
    const order = await Data.getRecord({ Id: KNOWN_ORDER });
    expect(await order.writeRecord()).toEqual({ isInsert: false, change: null });
    expect(count("ClientWriteIntent")).toBe(0);
  });

  it("changes only what the technician has changed, also from a copy, and takes a correction back", async () => {
    const order = await Data.getRecord({ Id: KNOWN_ORDER, convertPicklists: true });
    device.run(`UPDATE ${ORDER} SET ZAVAZ__City__c = 'Kiel', ZAVAZ__SLA_Clock_Paused__c = 'true'`); // a sync
    // Each copy still says Rome, while the row says Kiel by now. The city must not be written
    // back, as the technician hasn't touched it. The second call sets the state to empty, as it
    // was when the order was read, and must still be written because the row holds Lazio from the
    // first call.
    const save = (ZAVAZ__State__c: string) =>
      Data.writeRecord({ data: { ...order, ZAVAZ__State__c } as RecordData, type: ORDER });
    const { change } = await save("Lazio");
    expect(change!.newValues).toEqual({ Id: KNOWN_ORDER, ZAVAZ__State__c: "Lazio" });
    await save("");
    const columns = "ZAVAZ__City__c, ZAVAZ__State__c, ZAVAZ__SLA_Clock_Paused__c";
    expect(Object.values(device.read(`SELECT ${columns} FROM ${ORDER}`)[0]!)).toEqual(["Kiel", "", "true"]);
  });

  it("is logged together with another one that was made at the same time", async () => {
    const write = async (field: string) => {
      const order = await Data.getRecord({ Id: KNOWN_ORDER });
      order.setValue(field, "x");
      return (await order.writeRecord()).change!;
    };
    await SyncData.writeSyncRecords({ updateRecords: [await write("Zip")] });
    // Both writes are finished before either is logged, and a row with the zip code is in the log
    // already. All three fields have to end up in that one row, with none of them overwritten by
    // the later calls.
    const changes = [await write("City"), await write("State")];
    for (const change of changes) await SyncData.writeSyncRecords({ updateRecords: [change] });
    const values = log().map(({ new_values }) => JSON.parse(String(new_values)));
    expect(values).toEqual([{ Id: KNOWN_ORDER, ZAVAZ__Zip__c: "x", ZAVAZ__City__c: "x", ZAVAZ__State__c: "x" }]);
  });

  it("counts as the newer one, also when it is written down first", async () => {
    const order = await Data.getRecord({ Id: KNOWN_ORDER });
    const write = async (city: string) => {
      order.setValue("City", city);
      return (await order.writeRecord()).change!;
    };
    const changes = [await write("Oslo"), await write("Kiel"), await write("")];
    // Written as Oslo, Kiel, empty, but logged as empty, Kiel, Oslo. The empty city has to win, so
    // the order of the writes decides and not the order of the logging.
    for (const change of changes.reverse()) await SyncData.writeSyncRecords({ updateRecords: [change] });
    expect(log().map(({ new_values }) => JSON.parse(String(new_values)))).toEqual([
      { Id: KNOWN_ORDER, ZAVAZ__City__c: "" },
    ]);
  });

  it("may bring back the former value while the one before is written down anew, since another window has written", async () => {
    const order = await Data.getRecord({ Id: KNOWN_ORDER });
    for (const [city, state] of [
      ["Oslo", "x"],
      ["Rome", "y"],
    ]) {
      order.setValue("City", city);
      order.setValue("State", state);
      const { change } = await order.writeRecord();
      // Any write from outside will do here. It falls between the write of the order and its
      // logging, in both rounds.
      device.run("UPDATE Account SET Phone = '555'");
      await SyncData.writeSyncRecords({ updateRecords: [change!] });
    }
    await SyncData.writeSyncRecords({}); // waits until all changes are logged
    // The city went from Rome to Oslo and back to Rome, so it drops out of the row. The state went
    // to x and then to y, so y alone remains.
    expect(log().map(({ new_values }) => JSON.parse(String(new_values)))).toEqual([
      { Id: KNOWN_ORDER, ZAVAZ__State__c: "y" },
    ]);
  });

  it("of a new record leaves alone what the server has put in", async () => {
    const data: RecordData = { ZAVAZ__City__c: "Rome" };
    await Data.writeRecord({ data, type: ORDER });
    // `writeRecord` has put the new id into `data`, so the row can be found by it. The name stands
    // for one that the server gives, which the caller's data don't know. The last query looks for
    // this name and finds nothing if the second write has blanked it.
    device.run(`UPDATE ${ORDER} SET Name = 'WO-2' WHERE Id = '${data.Id}'`);
    await Data.writeRecord({ data: { ...data, ZAVAZ__City__c: "Oslo" }, type: ORDER });
    expect(device.read(`SELECT ZAVAZ__City__c AS City FROM ${ORDER} WHERE Name = 'WO-2'`)).toEqual([{ City: "Oslo" }]);
  });

  it("of plain data stores all that they say, also of a new record that was changed in between", async () => {
    const data: RecordData = { ZAVAZ__City__c: "Rome" };
    await Data.writeRecord({ data, type: ORDER });
    const order = await Data.getRecord({ Id: data.Id });
    order.setValue("City", "Oslo");
    await order.writeRecord();
    // The data say Rome, just as in the first write, but the row holds Oslo by now. Comparing them
    // with what the caller wrote before would find no difference and leave Oslo in place.
    await Data.writeRecord({ data: { ...data }, type: ORDER });
    expect(device.read(`SELECT ZAVAZ__City__c AS City FROM ${ORDER} WHERE Id = '${data.Id}'`)).toEqual([
      { City: "Rome" },
    ]);
  });

  it("of a new contact gives it the name by which it is found, and keeps that", async () => {
    const data: RecordData = { FirstName: "Ann", LastName: "Lee" };
    await Data.writeRecord({ data, type: "Contact" });
    await Data.writeRecord({ data: { ...data, Phone: "1" }, type: "Contact" });
    expect(device.read("SELECT Name, Phone FROM Contact")).toEqual([{ Name: "Ann Lee", Phone: "1" }]);
  });

  it.each(["string", "phone", "url", "combobox", "encryptedstring"])(
    "cuts a text that a mapping has copied to a %s without room for it",
    async (type) => {
      // The arguments of the inner `replace`, which gives the field `Phone` a length of 8. The
      // outer one then swaps the type, written in lower case, in all describes. Of the text below,
      // the first 8 characters are "040 1234".
      const room = `'"name":"Phone"', '"length":8,"name":"Phone"'`;
      device.run(
        `UPDATE SFObjectDescribe SET object_describe = replace(replace(object_describe, ${room}), '"phone"', '"${type}"')`,
      );
      await Data.writeRecord({ data: { LastName: "Lee", Phone: "040 1234, mornings only" }, type: "Contact" });
      expect(device.read("SELECT Phone FROM Contact")).toEqual([{ Phone: "040 1234" }]);
    },
  );

  // Pairs that a careless comparison takes for equal: null and 0 are both falsy, `0 == ""` holds
  // in JavaScript, and null turned into text is "null". Each of them has to reach the log as a
  // change.
  it.each([
    ["Latitude", null, 0],
    ["Latitude", 0, ""],
    ["City", null, "null"],
  ])("knows a value from none: %s %j becomes %j", async (field, before, after) => {
    device.run(`UPDATE ${ORDER} SET ZAVAZ__${field}__c = ${before}`);
    await save((order) => order.setValue(field, after));
    expect(JSON.parse(String(log()[1]!["new_values"]))).toEqual({ Id: KNOWN_ORDER, [`ZAVAZ__${field}__c`]: after });
  });

  // A difference in case counts, as does one between 0 and no value. The rows with `isOwn` differ
  // by a trailing blank alone: "Oslo " came back as "Oslo", or "Moss " is typed where the sync has
  // brought "Moss". Neither may raise a conflict.
  it.each([
    { field: "City", read: "oslo", brought: "Oslo", typed: "Moss" },
    { field: "Latitude", read: null, brought: 0, typed: 54.3 },
    { field: "Latitude", read: 0, brought: null, typed: 54.3 },
    { field: "City", read: "Oslo ", brought: "Oslo", typed: "Moss", isOwn: true },
    { field: "City", read: "Oslo", brought: "Moss", typed: "Moss ", isOwn: true },
  ])(
    "asks if a sync has made $brought of $read before $typed is saved, but not about a blank that the server has cut off",
    async ({ field, read, brought, typed, isOwn }) => {
      // Plays the sync: the value and its date change in one statement. It runs once before the
      // order is read and once after, with a date one hour later.
      const bring = (value: string | number | null, LastModifiedDate: string) =>
        device.run(update<string>(ORDER, { [`ZAVAZ__${field}__c`]: value, LastModifiedDate }, { Id: KNOWN_ORDER }));
      bring(read, "2026-01-01 08:00:00");
      const order = await Data.getRecord({ Id: KNOWN_ORDER });
      bring(brought, "2026-01-01 09:00:00");
      order.setValue(field, typed);
      await order.writeRecord();
      expect(device.read("SELECT Id FROM ClientSyncConflict")).toEqual(isOwn ? [] : [{ Id: KNOWN_ORDER }]);
    },
  );

  it("is whole or not there when the power fails between any two of its requests", async () => {
    const outcomes = new Set<string>();
    // Each round allows the device one request more than the round before, starting from none, and
    // ends the loop once a save gets through. In this way the failure falls at each point of the
    // save in turn, however many requests it takes.
    for (let requests = 0, isDone = false; !isDone; requests++) {
      device.stop();
      device = await prepared();
      device.requestsLeft = requests;
      isDone = await save((order) => order.setValue("City", "Oslo")).then(
        () => true,
        () => false,
      );
      device.restart();
      // The restart alone isn't enough. This call logs the writes that were stored before the
      // failure but hadn't reached the change log, and clears their intents.
      await SyncData.logInterruptedWrites();
      const [order] = device.read<{ City: string }>(`SELECT ZAVAZ__City__c AS City FROM ${ORDER}`);
      const operations = log().map(({ operation }) => operation);
      outcomes.add(`${order!.City}, ${count("ZAVAZ__Service_Order_Line__c")} lines: ${operations}`);
      expect(count("ClientWriteIntent")).toBe(0);
    }
    // The set keeps the order in which outcomes first occur, so this also checks that they
    // progress. A stored city without its log row, "Oslo, 0 lines: ", would show up as a further
    // entry.
    expect([...outcomes]).toEqual(["Rome, 0 lines: ", "Oslo, 0 lines: update", "Oslo, 1 lines: insert,update"]);
  });
});

describe("a record", () => {
  // Text that goes wrong wherever it is pasted instead of bound or escaped: it closes an SQL
  // literal, looks like a template field, and contains `$&`, which `String.replace` expands in a
  // replacement. Line breaks, a backslash, an entity and characters outside Latin test the ways
  // through JSON and markup.
  const odd = '\'); DROP TABLE Account; -- "{{Id}}" $& \\ \r\n\t🔧 שלום \u2028 &#10; `x`';

  it("comes back as it went in, whatever its fields hold", async () => {
    const fields = { ...findTable(ORDER)!.columns };
    const values: Record<string, unknown> = {
      picklist: odd,
      string: odd,
      textarea: odd,
      reference: odd,
      id: "a0W000000000002AAA",
    };
    Object.assign(values, { boolean: "true", double: -0.1, currency: 1e15, datetime: "2026-12-31 23:59:59" });
    // One value for each column of the table, chosen by its type. A column without `sftype` gets
    // the value for ids.
    const data = Object.fromEntries(Object.entries(fields).map(([name, { sftype = "id" }]) => [name, values[sftype]]));
    await Data.writeRecord({ data: { ...data }, type: ORDER });
    expect(device.read(`SELECT * FROM ${ORDER} WHERE Id = '${data["Id"]}'`)).toEqual([data]);

    const changed = { ...data, Name: `${odd}!` };
    const { change } = await Data.writeRecord({ data: changed, type: ORDER });
    // The same text now has to survive a second way: as JSON in the log row and back through
    // `parseSyncRecord`.
    await Data.writeSyncRecords(null, [change!]);
    const [logged] = device.read<Row<"ClientSyncLog">>("SELECT * FROM ClientSyncLog");
    expect(SyncData.parseSyncRecord(logged!)).toMatchObject({
      oldValues: { Name: odd },
      newValues: { Name: `${odd}!` },
    });
    const record = await Data.getRecord({ Id: String(data["Id"]) });
    expect(record.getValue("Name")).toBe(`${odd}!`);
  });

  it("has its fields, also when a new configuration comes while it is read", async () => {
    let isRead = false;
    const reading = Data.getRecord({ Id: KNOWN_ORDER }).done(() => {
      isRead = true;
    });
    // Drops the caches and the field set over and over while the read is under way, so that a
    // reset falls between its steps. Waiting for `setImmediate` lets the read go on; without it
    // the loop would never end.
    while (!isRead) {
      Cache.resetAllJSCaches();
      delete FieldSet.fieldSets[ORDER];
      await new Promise(setImmediate);
    }
    expect((await reading).getValue("City")).toBe("Rome");
  });

  it("shows the names of what it refers to, from wherever they are known", async () => {
    const order = await Data.getRecord({ Id: KNOWN_ORDER, convertPicklists: true });
    const shown = (field: string) => (order.getValue(field) as ReferenceValue).fieldvalue;
    // Four degrees of knowledge: a name from the table itself, one from `SFRecordName`, the bare
    // id where no name is known, and empty texts where the field refers to nothing.
    // `isNameSyncData` is set in all cases but the first.
    expect(shown("Company")).toMatchObject({ key: "001000000000001AAA", value: "O'Neil & Søn" });
    expect(shown("Company").isNameSyncData).toBeUndefined();
    expect(shown("Contact")).toMatchObject({ value: "Eve", isNameSyncData: true });
    expect(shown("Site")).toMatchObject({ value: "a0S000000000001AAA", isNameSyncData: true });
    expect(shown("Product")).toEqual({ key: "", value: "", hasViewDPX: false, isNameSyncData: true });
    expect(shown("SLA_Clock_Paused")).toEqual({ key: "false", value: "false" });

    const rows = device.read(`SELECT * FROM ${ORDER}`);
    const [row] = await Data.getAllReferences({ data: rows, replaceReferenceWithString: true });
    expect(row).toMatchObject({
      ZAVAZ__Company__c: "O'Neil & Søn",
      ZAVAZ__Contact__c: "Eve",
      ZAVAZ__Site__c: "a0S000000000001AAA",
    });
  });

  it.each(["Contact", "Lead"])("leads to a record of the first of two objects, the other being %s", async (other) => {
    const both = `'"referenceTo":["Account"]', '"referenceTo":["Account","${other}"]'`;
    device.run(`UPDATE SFObjectDescribe SET object_describe = replace(object_describe, ${both})`);
    const order = await Data.getRecord({ Id: KNOWN_ORDER });
    const { fieldvalue } = order.getValue("Company") as ReferenceValue;
    expect(fieldvalue).toEqual({ key: "001000000000001AAA", value: "O'Neil & Søn", hasViewDPX: false });
  });

  it("can refer to more tables than a statement joins", () => {
    // All 80 references use the same column but have names of their own, r0 to r79. The condition
    // needs the table of the last one, so that one has to be joined even if others are looked up
    // in another way.
    const fields = Array.from({ length: 80 }, (_, place) => ({
      name: "ZAVAZ__Company__c",
      type: "reference",
      referenceTo: ["Account"],
      relationshipName: `r${place}`,
      accessible: true as const,
      dataType: "reference",
    }));
    const query = Data.buildQuery("r79Table.Name <> ''", ORDER, fields);
    expect(device.read(query)).toEqual([expect.objectContaining({ r0: "O'Neil & Søn", r78: "O'Neil & Søn" })]);
    expect(device.read(Data.buildQuery(undefined, ORDER, fields, null))).toHaveLength(1);
  });

  it("shows what a caller wants to see in place of a name", async () => {
    device.run("UPDATE Account SET Phone = '555'");
    const { fields } = await MetaData.describeObject({ objectName: ORDER });
    const query = Data.buildQuery("", ORDER, fields, "", { ZAVAZ__Company__c: "Phone" });
    expect(device.read(query)).toEqual([expect.objectContaining({ ZAVAZ__Company__r: "555" })]);
  });

  it("has one name, whichever of its ids had one before", async () => {
    device.fill("SFRecordName", [{ Id: "001000000000003AAA", Name: "Old" }]);
    Data.insertUpdateRecordIntoNameTable("transient-3", { key: "001000000000003AAA", value: "New" });
    // The call above isn't awaited, so the table is asked until the new name is there.
    await vi.waitFor(() =>
      expect(device.read("SELECT Name FROM SFRecordName WHERE Id = '001000000000003AAA'")).toEqual([{ Name: "New" }]),
    );
  });

  it("stays one when the sync gives it the server's id in the middle of its work", async () => {
    const data: RecordData = { ZAVAZ__City__c: "Rome" };
    const { change } = await Data.writeRecord({ data, type: ORDER });
    const localId = data.Id!;
    SyncData.addOpenRecordRemoteId(localId, "a0W000000000002AAA"); // the row follows later
    // Uses the local id although the server's is known already and the row hasn't got it yet. The
    // result must be one row under the server's id. It is found by its empty name, since the known
    // order is called WO-1.
    await Data.writeRecord({ data: { Id: localId, ZAVAZ__City__c: "Oslo" }, type: ORDER });
    await Data.writeSyncRecords([change!]);
    expect(device.read(`SELECT Id, ZAVAZ__City__c AS City FROM ${ORDER} WHERE Name = ''`)).toEqual([
      { Id: "a0W000000000002AAA", City: "Oslo" },
    ]);

    await Data.deleteRecord({ Id: localId });
    expect(count(ORDER)).toBe(1);
  });

  it("gets the server's id of a record that the other application has sent", async () => {
    device.fill("SFRecordName", [{ Id: "transient-1", Name: "New customer" }]);
    const order = { Id: KNOWN_ORDER, ZAVAZ__Company__c: "transient-1" };
    await Data.writeRecord({ data: order, type: ORDER });
    // The same reference is written twice but must be noted once in `SyncDependentLog`.
    await Data.writeRecord({ data: order, type: ORDER });
    expect(count("SyncDependentLog")).toBe(1);
    // the other application answers each time it is asked
    for (let answer = 1; answer <= 2; answer++) {
      // The second answer finds its work done and must change nothing. The name, stored under the
      // local id, has to move to the server's id as well.
      await Data.updateExternalLocalRecords({ insertRecordsMap: { "transient-1": "001000000000002AAA" } });
    }
    expect(count("SyncDependentLog")).toBe(0);
    expect((await Data.getRecord({ Id: KNOWN_ORDER })).getValue("Company")).toMatchObject({
      fieldvalue: { key: "001000000000002AAA", value: "New customer" },
    });
  });

  it("keeps what it refers to by now when the other application sends the record of before", async () => {
    // The order refers to the unsent record first and then to the known account. The late answer
    // about the first one must not replace the second, but its note has to go.
    for (const ZAVAZ__Company__c of ["transient-2", "001000000000001AAA"]) {
      await Data.writeRecord({ data: { Id: KNOWN_ORDER, ZAVAZ__Company__c }, type: ORDER });
    }
    await Data.updateExternalLocalRecords({ insertRecordsMap: { "transient-2": "001000000000002AAA" } });
    expect(device.read(`SELECT ZAVAZ__Company__c AS Company FROM ${ORDER} WHERE Id = '${KNOWN_ORDER}'`)).toEqual([
      { Company: "001000000000001AAA" },
    ]);
    expect(count("SyncDependentLog")).toBe(0);
  });

  it("tells a sync what its download has changed", async () => {
    const changes = await new Promise((resolve) => {
      const update = (done: (ids: string[]) => void) => {
        // The latitude is set to 0 together with the city, yet the expected result names the city
        // alone. The second id, which belongs to no record here, gets no entry.
        device.run(`UPDATE ${ORDER} SET ZAVAZ__City__c = 'Oslo', ZAVAZ__Latitude__c = 0`);
        done([KNOWN_ORDER]);
      };
      Data.getUpdatedValues([KNOWN_ORDER, "xyz000000000001AAA"], update, resolve);
    });
    const values = (ZAVAZ__City__c: string) => ({ Id: KNOWN_ORDER, ZAVAZ__City__c });
    expect(changes).toEqual({
      [KNOWN_ORDER]: { isUpdated: true, oldValues: values("Rome"), newValues: values("Oslo") },
    });
  });

  it.each([54.3, ""])(
    "takes %j in place of words that stand in a field which the office has made a number",
    async (value) => {
      const latitude = `SELECT ZAVAZ__Latitude__c AS latitude FROM ${ORDER} WHERE Id = '${KNOWN_ORDER}'`;
      device.run(`UPDATE ${ORDER} SET ZAVAZ__Latitude__c = 'north' WHERE Id = '${KNOWN_ORDER}'`);
      const order = await Data.getRecord({ Id: KNOWN_ORDER });
      order.setValue("Latitude", value);
      await order.writeRecord();
      // An empty text clears a number field to null, so `value || null` gives 54.3 for the first
      // case and null for the second.
      expect(device.read(latitude)).toEqual([{ latitude: value || null }]);
    },
  );

  it.each<[string, RecordData, string]>([
    ["a word in a number field", { ZAVAZ__Latitude__c: "north" }, 'ZAVAZ__Latitude__c takes a number, not "north"'],
    ["a table that nobody has described", { attributes: { type: "Nothing" } }, "The device has no describe of Nothing"],
  ])("is refused with a reason: %s", async (_, data, reason) => {
    const type = (data as { attributes?: { type: string } }).attributes?.type ?? ORDER;
    // The promise is rejected with the bare text, not with an `Error`, so `toBe` can compare it.
    // The refusal has to come before an intent is stored.
    await expect(Data.writeRecord({ data, type })).rejects.toBe(reason);
    expect(count("ClientWriteIntent")).toBe(0);
  });
});
