/*
 * Opens pages on a device made for tests and checks the records, lines and errors that GetPageData
 * puts into them. A typical test changes rows by SQL, opens a page, and then looks at its raw
 * values or saves them and reads the tables again. The tests share one device. After each of them,
 * the cleanup here restores the tables of orders, lines and process components, but not what a
 * test has done to events, expressions or the time zone, so a test has to set up such things for
 * itself.
 */
import { afterEach, beforeAll, describe, expect, it } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, packageField } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import type { DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { TransactionRecord } from "../../impl/page-data.ts";
import type { Row } from "../../tables.ts";
import { DPXTargetRecord, type PageLayout } from "../../targetrecord.ts";
import { Cache, Data, Expressions, type RecordData, SyncData } from "../../utils.ts";
import { GetPageLayout } from "../page-layout/get-page-layout.ts";
import type { PageLayoutDocument } from "../page-layout.ts";
import type { PageDataQuestion } from "../requests.ts";
import { SaveTargetRecord } from "../saving/save-target-record.ts";
import { GetPageData } from "./get-page-data.ts";

const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";
/** An order for the dairy, with three parts and an hour of labour. */
const FULL_ORDER = "a0W000000000001EAA";
/**
 * Takes one digit only, as the id has to keep its 18 characters: 3 gives a0L000000000003EAA.
 */
const lineId = (number: number) => `a0L00000000000${number}EAA`;
/** Tables that tests change. */
const CHANGED = [ORDER, LINE, "SFProcessComponent"];
/**
 * Types of processes whose page starts with a new header under a local id, even if another record
 * was given to open it.
 */
const NEW_RECORDS = ["STANDALONE CREATE", "SOURCE TO TARGET ALL", "CHECKLIST"];

const { device } = await startDevice();

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
  // Has no effect until a test assigns this mapping to a component. It copies the city to the
  // name, so a page named Kiel shows that the mapping has run, and one named WO-00001 that it
  // hasn't.
  device.run(`INSERT INTO SFObjectMappingComponent (object_mapping_id, target_field_name, source_field_name)
    VALUES ('CITY_TO_NAME', 'Name', 'ZAVAZ__City__c')`);
  // This part of a mapping has no source field but a fixed value, the id of a customer. The test
  // with two hundred lines expects the name of that customer in the last copied line.
  device.run(`INSERT INTO SFObjectMappingComponent (object_mapping_id, target_field_name, source_field_name, mapping_value)
    VALUES ('MAP_LINE_COPY', 'ZAVAZ__Account__c', '', '001000000000001AAA')`);
  // follow-up orders copy all parts, and not only what was ordered
  device.run(`UPDATE SFProcessComponent SET expression_id = 'EXP_PARTS' WHERE Id = 'C_WO_FOLLOWUP_PARTS'`);
  // The copies are made after the update above, so each restore brings EXP_PARTS back too. A table
  // that a new test changes for itself alone belongs in CHANGED.
  for (const table of CHANGED) device.run(`CREATE TABLE ${table}_before AS SELECT * FROM ${table}`);
});
afterEach(() => {
  // Otherwise the device would go on refusing these queries in the tests that follow.
  device.refused = undefined;
  for (const table of CHANGED) {
    // The rows are replaced and the table itself stays, because a table made by CREATE TABLE AS
    // has no primary key or indexes.
    device.run(`DELETE FROM ${table}`);
    device.run(`INSERT INTO ${table} SELECT * FROM ${table}_before`);
  }
});

/**
 * A page that can't be opened still resolves to its data, with the reason in getError(). Since
 * `more` is spread last, it can also replace the two ids.
 */
function open(processId: string, recordId: string, more: PageDataQuestion = {}): PromiseLike<DPXDeliveryData> {
  return ask(GetPageData, { processId, recordId, ...more });
}

/**
 * Gives one list per section, in the order of the details, and tests rely on this order when they
 * take the parts first and the labour second. Data without details, as after an error, gives an
 * empty list.
 */
function linesOf(data: DPXDeliveryData): TransactionRecord[][] {
  return Object.values(data.getRawValues().details ?? {}).map(({ lines }) => lines);
}

/**
 * Writes a clone, because writeRecord puts things such as a new id into the record that it gets,
 * and the page's own record should stay as it is. The record must carry its type in its
 * attributes.
 */
function save(record: TransactionRecord) {
  return Data.writeRecord({ data: KLOR.cloneObject(record) as RecordData, type: record.attributes!.type! });
}

/**
 * Finds the first record, by id, with which a process can be opened. The components are sorted by
 * type, and SOURCE comes before TARGET, so the source decides where there is one and otherwise the
 * target. Without an expression, the first record of the table will do.
 */
async function qualifyingRecord(process: Row<"SFProcess">): Promise<string> {
  const components = device.read<Row<"SFProcessComponent">>(
    `SELECT * FROM SFProcessComponent WHERE process_id = '${process.process_id}' AND component_type IN ('SOURCE', 'TARGET')
      ORDER BY component_type`,
  );
  const { object_name, expression_id: expressionId } = components[0]!;
  for (const { Id } of device.read<{ Id: string }>(`SELECT Id FROM \`${object_name}\` ORDER BY Id`)) {
    const [isFit] = expressionId ? await Expressions.evaluate({ expressionId, recordId: Id }) : [true];
    if (isFit) return Id;
  }
  throw new Error(`Nothing qualifies for ${process.process_unique_id}`);
}

it("has the records of every process, and finds nothing to save in those that are stored", async () => {
  const lines: Record<string, number[]> = {};
  const processes = device.read<Row<"SFProcess">>("SELECT * FROM SFProcess WHERE process_type <> 'OUTPUT DOCUMENT'");
  for (const process of processes) {
    const recordId = await qualifyingRecord(process);
    const data = await open(process.process_unique_id, recordId);
    // The id of the process stands on both sides only so that a failure in this loop tells which
    // process it was.
    expect([process.process_unique_id, data.getError()]).toEqual([process.process_unique_id, undefined]);
    const header = data.getRawValues();
    const sections = linesOf(data);
    if (sections.length > 0) lines[process.process_unique_id] = sections.map(({ length }) => length);
    if (NEW_RECORDS.includes(process.process_type)) {
      expect([header.Id, header["__new"]]).toEqual([expect.stringContaining("_local_"), true]);
      // A new header has no stored row to compare with, so the check for needless changes below is
      // left out.
      continue;
    }
    expect(header.Id).toBe(recordId);
    for (const record of [header, ...sections.flat()]) {
      // Lines without an id are new and would be inserted. For the others, a save of what was just
      // opened must find no change, or merely looking at a page would cause uploads.
      if (record.Id) expect(await save(record)).toEqual({ isInsert: false, change: null });
    }
  }
  // Lists just the processes that have sections, with the number of lines in each. In WO_VIEW
  // these are three parts, one line of labour and an empty section.
  expect(lines).toEqual({
    WO_VIEW: [3, 1, 0],
    WO_EDIT: [3, 1, 0],
    WO_PRICE: [3, 1],
    WO_FOLLOWUP: [3],
    WO_REORDER: [3],
  });
});

describe("a page", () => {
  it("names what its records refer to, and sorts their lines", async () => {
    const options = JSON.stringify({ lstSortingRec: [{ queryField: "ZAVAZ__Product__r.Name" }] });
    device.run(`UPDATE SFProcessComponent SET advanced_options = '${options}'`);
    // Refers to a user who doesn't exist, so the page has no name to show and falls back to the
    // id.
    device.run(`UPDATE ${LINE} SET CreatedById = 'nobody' WHERE Id = '${lineId(3)}'`);
    device.run(`UPDATE ${LINE} SET ZAVAZ__Account__c = '001000000000004AAA' WHERE Id = '${lineId(3)}'`);
    device.run("INSERT INTO SFRecordName (Id, Name) VALUES ('001000000000004AAA', 'Old Mill Bakery')");
    const data = await open("WO_VIEW", FULL_ORDER, {
      lookupDisplayFieldMap: {
        // technicians have no access to the last field of each
        head: {
          ZAVAZ__Company__c: "BillingCity",
          ZAVAZ__Component__c: "ZAVAZ__Product__c",
          ZAVAZ__Site__c: "ZAVAZ__Parent__c",
          ZAVAZ__Contact__c: "Nickname__c",
        },
        details: { DL_WO_VIEW_PARTS: { ZAVAZ__Product__c: "Family", ZAVAZ__Account__c: "Nickname__c" } },
      },
    });
    // Builds a field in the wrapped form that pages use. toMatchObject compares only the keys that
    // are given, so a test can leave out those parts of the value that don't matter to it.
    const reference = (fieldapiname: string, fieldvalue: object) => ({ [fieldapiname]: { fieldapiname, fieldvalue } });
    expect(data.getRawValues()).toMatchObject({
      ...reference("ZAVAZ__Company__c", { key: "001000000000001AAA", value: "Kiel", hasViewDPX: true }),
      ...reference("ZAVAZ__Component__c", { value: "Filling Machine FM-20" }), // not the id of that product
      ...reference("ZAVAZ__Site__c", { value: "Northfield Plant" }), // this site has no parent site
      ...reference("ZAVAZ__Contact__c", { value: "Anna Brandt" }),
      ...reference("ZAVAZ__Customer_Down__c", { key: "false", value: "false" }),
    });
    const [parts, labour] = linesOf(data);
    expect(parts!.map(({ Id }) => Id)).toEqual([3, 1, 2].map(lineId));
    // A reference without a known name shows its id with a space after it and can't be viewed, and
    // an empty one has an empty key and value. Fields like the price and the empty start time
    // aren't wrapped.
    expect(parts![0]).toMatchObject({
      ...reference("ZAVAZ__Product__c", { key: "01t000000000002AAA", value: "Pumps", hasViewDPX: true }),
      ...reference("ZAVAZ__Account__c", { value: "Old Mill Bakery", isNameSyncData: true }),
      ...reference("CreatedById", { key: "nobody", value: "nobody ", hasViewDPX: false, isNameSyncData: true }),
      ...reference("ZAVAZ__Work_Detail__c", { key: "", value: "", hasViewDPX: false, isNameSyncData: true }),
      ...reference("ZAVAZ__Activity_Type__c", { key: "", value: "" }),
      ...reference("ZAVAZ__Is_Billable__c", { key: "true", value: "true" }),
      ZAVAZ__Start_Date_and_Time__c: "",
      ZAVAZ__Actual_Price2__c: 480,
    });
    const [{ start }] = device.read<{ start: string }>(
      `SELECT ZAVAZ__Start_Date_and_Time__c AS start FROM ${LINE} WHERE Id = '${lineId(4)}'`,
    ) as [{ start: string }];
    // The page keeps the start as it is stored, in server time, without converting it to the
    // user's time zone.
    expect(unwrap(labour![0]!["ZAVAZ__Start_Date_and_Time__c"])).toBe(start);
  });

  it("chooses lines by the names of their products, whatever it shows of these", async () => {
    device.run("INSERT INTO SFExpression (expression_id) VALUES ('EXP_PUMPS')");
    device.run(`INSERT INTO SFExpressionComponent (expression_id, sequence, source_field_name, field_type, operator, value)
      VALUES ('EXP_PUMPS', '1', 'ZAVAZ__Product__c', 'reference', 'eq', 'Dosing Pump P-4')`);
    device.run("UPDATE SFProcessComponent SET expression_id = 'EXP_PUMPS' WHERE layout_id = 'DL_WO_VIEW_PARTS'");
    const details = { DL_WO_VIEW_PARTS: { ZAVAZ__Product__c: "Family" } };
    const [parts] = linesOf(await open("WO_VIEW", FULL_ORDER, { lookupDisplayFieldMap: { head: {}, details } }));
    // The page shows the family, Pumps, while the expression asks for Dosing Pump P-4. If the
    // lines were chosen by what is shown, none would be left.
    expect(parts!.map((line) => unwrap(line["ZAVAZ__Product__c"]))).toEqual(["Pumps"]);
  });

  it("has records that qualify by the names of their customers, whatever it shows of these", async () => {
    device.run("INSERT INTO SFExpression (expression_id) VALUES ('EXP_DAIRY')");
    device.run(`INSERT INTO SFExpressionComponent (expression_id, sequence, source_field_name, field_type, operator, value)
      VALUES ('EXP_DAIRY', '1', 'ZAVAZ__Company__c', 'reference', 'eq', 'Northfield Dairy')`);
    const head = { ZAVAZ__Company__c: "BillingCity" };
    const page = await open("WO_VIEW", FULL_ORDER, { lookupDisplayFieldMap: { head, details: {} } });
    const data = page.getRawValues() as Record<string, unknown>;
    expect(unwrap(data["ZAVAZ__Company__c"])).toBe("Kiel");
    // The page shows Kiel for the customer, but the expression compares the name Northfield Dairy.
    // It must hold when it gets the page's data instead of an id.
    expect(await Expressions.evaluate({ expressionId: "EXP_DAIRY", data })).toEqual([true]);
  });

  it("changes what was typed and nothing that a sync has brought meanwhile, also after a snippet", async () => {
    const data = await open("WO_EDIT", FULL_ORDER);
    // Changes the tables behind the open page, as a sync would. The page still holds the old city,
    // price and activity type, and a save must not write these back.
    device.run(`UPDATE ${ORDER} SET ZAVAZ__City__c = 'Plön' WHERE Id = '${FULL_ORDER}'`);
    device.run(`UPDATE ${LINE} SET ZAVAZ__Actual_Price2__c = 99, ZAVAZ__Activity_Type__c = 'Repair'`);
    // Holds only what the conversion to a target record needs here: the object names of the header
    // and, further down, of each section.
    const layout = { page: { header: { headerLayout: {} }, details: [] }, response: { stringMap: [] } };
    const details = Object.keys(data.getRawValues().details!).map((dtlLayoutId) => ({
      dtlLayoutId,
      DetailLayout: { ZAVAZ__Object_Name__c: LINE },
    }));
    Object.assign(layout.page, { details, header: { headerLayout: { ZAVAZ__Object_Name__c: ORDER } } });
    // Sends the records through the form that snippets work with and back again. The lines are
    // taken from the data only after this, so that the edits go into the records that the page now
    // has.
    const request = new DPXTargetRecord(data, layout as unknown as PageLayout, {}).getRequest();
    data.copyFromTargetRecord(KLOR.cloneObject(request));
    const [[line, ...others]] = linesOf(data) as [TransactionRecord[]];
    data.getRawValues()["ZAVAZ__Zip__c"] = "24306";
    line!["ZAVAZ__Actual_Quantity2__c"] = "7";

    const changes = [];
    for (const record of [data.getRawValues(), line!, ...others]) changes.push((await save(record)).change?.newValues);
    // Only typed values are saved, with the 7 turned from text into a number. The price and the
    // activity type changed in the table since the page was opened, yet they appear in no change,
    // and the other two lines have none at all.
    expect(changes).toEqual([
      { Id: FULL_ORDER, ZAVAZ__Zip__c: "24306" },
      { Id: line!.Id, ZAVAZ__Actual_Quantity2__c: 7 },
      undefined,
      undefined,
    ]);
    expect(device.read(`SELECT ZAVAZ__City__c AS city FROM ${ORDER} WHERE Id = '${FULL_ORDER}'`)).toEqual([
      { city: "Plön" },
    ]);
  });

  it("keeps an edit of a line that stands in two sections", async () => {
    // Without expressions each section shows all lines of the order, so the first line of both
    // sections is the same stored record, held in two copies.
    device.run(`UPDATE SFProcessComponent SET expression_id = '' WHERE layout_id LIKE 'DL_WO_VIEW%'`);
    const [parts, labour] = linesOf(await open("WO_VIEW", FULL_ORDER));
    parts![0]!["ZAVAZ__Billing_Information__c"] = "free of charge";
    await save(parts![0]!);
    // The second copy still has the old billing information. If that counted as an edit, saving it
    // would undo what was typed in the first.
    expect((await save(labour![0]!)).change).toBeNull();
  });

  it.each([
    ["WO_EDIT", {}, "Kiel"],
    ["WO_EDIT", { refreshData: true }, "WO-00001"],
    ["WO_EDIT", { requesterId: "SYNC" }, "WO-00001"],
    ["WO_VIEW", {}, "WO-00001"],
  ])("%s with %j fills the record by its mapping only when it is opened for editing", async (processId, more, name) => {
    device.run("UPDATE SFProcessComponent SET object_mapping_id = 'CITY_TO_NAME' WHERE component_type = 'TARGET'");
    expect((await open(processId, FULL_ORDER, more)).getValueFromPath("Name")).toBe(name);
  });

  it("shows all lines where nobody knows how they are chosen or sorted", async () => {
    const options = JSON.stringify({
      lstSortingRec: [null, { queryField: "ZAVAZ__Product__r.Nothing", sortingOrder: "ASC" }],
    });
    device.run("INSERT INTO SFExpression (expression_id) VALUES ('EXP_HIDDEN')");
    device.run(`INSERT INTO SFExpressionComponent (expression_id, sequence, source_field_name, field_type, operator, value)
      VALUES ('EXP_HIDDEN', '1', 'Secret__c', 'string', 'eq', 'x')`);
    // The first expression has no components, and the second compares a field that technicians
    // can't see. Neither can be evaluated, so each of the three sections shows all four lines
    // instead of none.
    for (const expression of ["EXP_NOTHING", "EXP_HIDDEN"]) {
      device.run(`UPDATE SFProcessComponent SET expression_id = '${expression}', advanced_options = '${options}'`);
      expect(linesOf(await open("WO_VIEW", FULL_ORDER)).map(({ length }) => length)).toEqual([4, 4, 4]);
    }
    device.refused = "FROM SFExpression";
    // This id is used by no other opening, so the expression has to be read, and the read is
    // refused. With a single line left, the result also differs from the counts above.
    device.run("UPDATE SFProcessComponent SET expression_id = 'EXP_NOT_READ'");
    device.run(`DELETE FROM ${LINE} WHERE Id <> '${lineId(1)}'`);
    expect(linesOf(await open("WO_VIEW", FULL_ORDER)).map(({ length }) => length)).toEqual([1, 1, 1]);
  });

  // Each row names the process, the part of its setup, the column that is made to point to
  // something hidden, and the lines that remain. In WO_VIEW the labour keeps its line. In
  // WO_FOLLOWUP a hidden source leaves the target empty too.
  it.each([
    ["WO_VIEW", "PARTS", "object_name", [0, 1, 0]],
    ["WO_VIEW", "PARTS", "parent_column", [0, 1, 0]],
    ["WO_FOLLOWUP", "PARTS", "object_name", [0]],
    ["WO_FOLLOWUP", "SOURCECHILD", "object_name", [0]],
    ["WO_FOLLOWUP", "SOURCECHILD", "parent_column", [0]],
  ])("%s opens without its %s where the technician may not see their %s", async (processId, part, hidden, lines) => {
    device.run(`UPDATE SFProcessComponent SET ${hidden} = 'Secret__c' WHERE Id = 'C_${processId}_${part}'`);
    const data = await open(processId, FULL_ORDER);
    expect([data.getError(), linesOf(data).map(({ length }) => length)]).toEqual([undefined, lines]);
  });

  it.each([
    ["WO_EDIT", { refreshData: true }, [FULL_ORDER, ...[1, 2, 3, 4].map(lineId)]],
    ["WO_REORDER", {}, [FULL_ORDER]],
    ["WO_VIEW", {}, []],
    ["WO_FOLLOWUP", {}, []],
    ["WO_EDIT", { requesterId: "SYNC" }, []],
  ])("%s with %j keeps its records from being edited elsewhere", async (processId, more, expected) => {
    SyncData.addOpenRecords("page", []);
    // A requesterId in `more` replaces "page", which is how the row with SYNC asks on behalf of a
    // sync.
    await open(processId, FULL_ORDER, { requesterId: "page", ...more });
    // The list covers all requesters, so records left open by an earlier test would show up here.
    // Both sides are sorted because the order has no meaning. A reorder holds only the order, as
    // its lines are new and have no ids yet.
    expect(SyncData.getOpenRecords().sort()).toEqual(expected.sort());
    SyncData.removeOpenRecords("page");
  });
});

describe("a new record", () => {
  it("takes over what its process copies from another one, with the lines", async () => {
    const data = await open("WO_FOLLOWUP", FULL_ORDER);
    const header = data.getRawValues();
    expect(Object.fromEntries(Object.entries(header).map(([name, value]) => [name, unwrap(value)]))).toMatchObject({
      sourceRecordId: FULL_ORDER,
      OwnerId: "Erik Lund",
      RecordTypeId: "Service",
      ZAVAZ__Company__c: "Northfield Dairy",
      ZAVAZ__Order_Status__c: "Open",
    });
    expect(header["Name"]).toBeUndefined();
    const [parts] = linesOf(data);
    // A copied line has no id of its own yet, but it remembers in sourceRecordId which line it
    // came from.
    const inShort = ({ Id, sourceRecordId, ZAVAZ__Product__c, ZAVAZ__Actual_Quantity2__c }: TransactionRecord) => [
      Id,
      sourceRecordId,
      unwrap(ZAVAZ__Product__c),
      ZAVAZ__Actual_Quantity2__c,
    ];
    expect(parts!.map(inShort)).toEqual([
      [undefined, lineId(1), "Seal Kit SK-1", 3],
      [undefined, lineId(2), "Seal Kit SK-1", 1],
      [undefined, lineId(3), "Dosing Pump P-4", 1],
    ]);
  });

  it("has one line that stands for the whole source where the process says so", async () => {
    // The lines now come from the same object as the header, so the source itself is the one
    // record to copy from. The expressions of the target sections, which choose among lines, are
    // cleared below.
    device.run(`UPDATE SFProcessComponent SET object_name = '${ORDER}' WHERE component_type = 'SOURCECHILD'`);
    device.run("UPDATE SFProcessComponent SET expression_id = '' WHERE layout_id LIKE 'DL_WO_FOLLOWUP%'");
    const [parts] = linesOf(await open("WO_FOLLOWUP", FULL_ORDER));
    expect(parts!.map(({ sourceRecordId }) => sourceRecordId)).toEqual([FULL_ORDER]);
  });
});

it("goes on with a checklist, and takes the present values of its order", async () => {
  const CHECKLIST = "a5C000000000001EAA";
  device.run("UPDATE SFProcessComponent SET object_mapping_id = 'CITY_TO_NAME' WHERE Id = 'C_CL_SAFETY'");
  const data = await open("CL_SAFETY", FULL_ORDER, { targetId: CHECKLIST, refreshData: true });
  // The target is the checklist and not the order that was opened with it. Its name becomes Kiel,
  // the city of the order, because the mapping runs again for a checklist that exists already.
  expect([data.getError(), data.getTargetRecordId(), data.getValueFromPath("Name")]).toEqual([
    undefined,
    CHECKLIST,
    "Kiel",
  ]);
});

it("finds a new record and its lines under the ids that a sync gives them, whenever it does", async () => {
  const order: RecordData = { ZAVAZ__City__c: "Kiel" };
  await Data.writeRecord({ data: order, type: ORDER });
  // writeRecord has put the new local id into the record. The line needs it to refer to its order,
  // so the order has to be written first.
  const localId = order.Id!;
  const line: RecordData = { ZAVAZ__Service_Order__c: localId, ZAVAZ__Line_Type__c: "Parts" };
  await Data.writeRecord({ data: line, type: LINE });
  // The header comes first and its line second, the same order in which idsIn lists them, so the
  // values can be compared directly.
  const serverIds = { [localId]: "a0W000000000777EAA", [line.Id!]: "a0L000000000777EAA" };

  // Isn't awaited yet. After one turn of the event loop the opening is under way, and then the
  // server ids arrive while the tables still hold the local ones.
  const opening = open("WO_EDIT", localId, { requesterId: "page" });
  await new Promise(setImmediate);
  for (const ids of Object.entries(serverIds)) SyncData.addOpenRecordRemoteId(...ids);
  const idsIn = (data: DPXDeliveryData) => [
    data.getTargetRecordId(),
    ...linesOf(data)
      .flat()
      .map(({ Id }) => Id),
  ];
  expect(idsIn(await opening)).toEqual(Object.values(serverIds));
  expect(SyncData.getOpenRecords()).toEqual(expect.arrayContaining(Object.values(serverIds)));

  // Opens the page by its old id again, first with the local ids still in the tables, then after
  // the rows and the line's reference have been renamed. Both must lead to the server ids.
  expect(idsIn(await open("WO_EDIT", localId))).toEqual(Object.values(serverIds));
  for (const [id, serverId] of Object.entries(serverIds)) {
    for (const table of [ORDER, LINE]) device.run(`UPDATE ${table} SET Id = '${serverId}' WHERE Id = '${id}'`);
    device.run(`UPDATE ${LINE} SET ZAVAZ__Service_Order__c = '${serverId}' WHERE ZAVAZ__Service_Order__c = '${id}'`);
  }
  expect(idsIn(await open("WO_EDIT", localId))).toEqual(Object.values(serverIds));
});

it.each(["WO_EDIT", "WO_FOLLOWUP", "WO_REORDER"])("%s reads two hundred lines in few requests", async (processId) => {
  const columns = "RecordTypeId, ZAVAZ__Service_Order__c, ZAVAZ__Line_Type__c, ZAVAZ__Product__c, OwnerId";
  // Adds 197 copies of the first line, which make 200 with the three parts that the order has.
  for (let number = 1; number < 198; number++) {
    device.run(
      `INSERT INTO ${LINE} (Id, ${columns}) SELECT 'a0L-${number}', ${columns} FROM ${LINE} WHERE Id = '${lineId(1)}'`,
    );
  }
  device.requestsLeft = 1000;
  const [parts] = linesOf(await open(processId, FULL_ORDER));
  expect(parts).toHaveLength(200);
  if (processId !== "WO_EDIT") expect(unwrap(parts![199]!["ZAVAZ__Account__c"])).toBe("Northfield Dairy");
  // Fewer than 15 of the 1000 requests may be used. Reading names or sources line by line would
  // take at least 200.
  expect(device.requestsLeft).toBeGreaterThan(985);
  device.requestsLeft = Number.POSITIVE_INFINITY;
});

it.each([
  [
    "of a process that nobody knows",
    "WO_NOTHING",
    FULL_ORDER,
    "",
    "There is no process WO_NOTHING with a header on this device",
  ],
  [
    "of a document, which has no page",
    "WO_REPORT",
    FULL_ORDER,
    "",
    "Processes of the type OUTPUT DOCUMENT have no page",
  ],
  ["of a record that isn't there", "WO_VIEW", "a0W000000000099EAA", "", "This record is not on the device"],
  ["whose lines can't be read", "WO_VIEW", FULL_ORDER, `FROM \`${LINE}\``, "The device is busy"],
  ["whose process can't be read", "WO_VIEW", FULL_ORDER, "FROM SFProcess", "The device is busy"],
])("says why there is no data: %s", async (_, processId, recordId, refused, error) => {
  // A process that was read by an earlier test may still be cached, and then the refused query
  // would not be sent at all.
  Cache.resetAllJSCaches();
  if (refused) device.refused = refused;
  const data = await open(processId, recordId);
  expect([data.getError(), linesOf(data)]).toEqual([error, []]);
});

it("lets an event take its days by the user's clock, and gives it times when these are changed", async () => {
  DatetimeUtil.setTimezone("America/New_York");
  const training = "00U000000000006EAA";
  // As the CRM stores it, this event lasts two days, the 16th and the 17th, since the end is the
  // midnight that begins its last day.
  device.run(`UPDATE Event SET StartDateTime = '2026-06-16 00:00:00', EndDateTime = '2026-06-17 00:00:00'
    WHERE Id = '${training}'`);
  const data = await open("EVT_004", training);
  const event = data.getRawValues();
  const ends = ["StartDateTime", "EndDateTime"].map((field) => unwrap(event[field]));
  // In June, midnight in New York is 04:00 in GMT. On the page the event ends when its last day is
  // over, so the end is the 18th and not the 17th.
  expect(ends).toEqual(["2026-06-16 04:00:00", "2026-06-18 04:00:00"]);

  const metadata = (await ask(GetPageLayout, { processId: "EVT_004" })) as PageLayoutDocument;
  const save = () => ask(SaveTargetRecord, { data, metadata, additionalInfo: { processId: "EVT_004" } });
  const stored = () =>
    device.read(`SELECT IsAllDayEvent, StartDateTime, EndDateTime, ActivityDateTime, DurationInMinutes, Location
      FROM Event WHERE Id = '${training}'`);
  event["Location"] = "Depot";
  await save();
  // Only the location was typed, so the times must stay in the stored form, although the page
  // holds them in another one.
  expect(stored()).toMatchObject([{ IsAllDayEvent: "true", StartDateTime: "2026-06-16 00:00:00", Location: "Depot" }]);
  device.run(`UPDATE Event SET LastModifiedDate = '2030-01-01 00:00:00' WHERE Id = '${training}'`); // as a sync does
  // This is two in the morning in New York, no longer a midnight. The event therefore stops
  // lasting all day, starts at the real time of 04:00 and gets a length of 120 minutes. The newer
  // LastModifiedDate must not turn this into a conflict.
  event["EndDateTime"] = "2026-06-16 06:00:00";
  await save();
  expect(device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
  event["Location"] = "Plant";
  await save();
  expect(stored()).toEqual([
    {
      IsAllDayEvent: "false",
      StartDateTime: "2026-06-16 04:00:00",
      EndDateTime: "2026-06-16 06:00:00",
      ActivityDateTime: "2026-06-16 04:00:00",
      DurationInMinutes: "120",
      Location: "Plant",
    },
  ]);
});

// Each row has a process, what is typed and the expected end, and may have the stored start, end
// and length; otherwise these are 09:00, 09:15 and 15 minutes. A moved start keeps the length, so
// 14:00 gives 14:15, and without any length an hour is assumed. In the last row, 2880 minutes less
// the 1439 of the first day are added to 14:00 on the 16th, which leads to the 17th, the second of
// two days.
it.each<[processId: string, input: object, end: string, planned?: string[]]>([
  ["EVT_004", { StartDateTime: "2026-06-16 14:00:00" }, "2026-06-16 14:15:00"],
  ["EVT_004", { DurationInMinutes: "90" }, "2026-06-16 10:30:00"],
  ["EVT_001", { StartDateTime: "2026-06-16 14:00:00", DurationInMinutes: 30 }, "2026-06-16 14:30:00"],
  ["EVT_001", { StartDateTime: "2026-06-16 14:00:00" }, "2026-06-16 15:00:00"],
  ["EVT_004", { StartDateTime: "2026-06-16 14:00:00" }, "2026-06-16 15:00:00", ["", "", ""]],
  ["EVT_004", { StartDateTime: "2026-06-16 14:00:00" }, "2026-06-16 15:30:00", ["", "", "90"]],
  [
    "EVT_001",
    { StartDateTime: "2026-06-16 14:00:00", DurationInMinutes: 2880, IsAllDayEvent: true },
    "2026-06-17 00:00:00",
  ],
])("knows when an event ends of which the page %s has no end: %o", async (processId, input, end, planned) => {
  const check = "00U000000000004EAA";
  const times = planned ?? ["2026-06-16 09:00:00", "2026-06-16 09:15:00", "15"];
  device.run(`UPDATE Event SET (StartDateTime, EndDateTime, DurationInMinutes) = (${sqlLiteral(times)})
    WHERE Id = '${check}'`);
  const data = await open(processId, check);
  const metadata = (await ask(GetPageLayout, { processId })) as PageLayoutDocument;
  // Takes the end out of the layout, so that for the save it is a field that the technician can't
  // change. The data of the page may still contain it.
  for (const section of metadata.page.header.sections) {
    section.fields = section.fields.filter(
      ({ fieldDetail }) => packageField(fieldDetail, "Field_API_Name__c") !== "EndDateTime",
    );
  }
  Object.assign(data.getRawValues(), input);
  await ask(SaveTargetRecord, { data, metadata, additionalInfo: { processId } });
  // Uses the id from the page and not `check`, since a process that creates an event stores it as
  // a record of its own.
  const query = `SELECT EndDateTime FROM Event WHERE Id = '${data.getRawValues().Id}'`;
  expect(device.read(query)).toEqual([{ EndDateTime: end }]);
});

// Runs once for the standard event and once for the package's own, whose fields have other names.
// Only the second has a technician to check. An empty text leaves that column out of both the
// query and the expected row.
it.each([
  ["Event", "WhatId", ""],
  ["ZAVAZ__KLOR_Event__c", "ZAVAZ__WhatId__c", "a0M000000000001EAA"],
])(
  "knows when a visit ends, and whose it is, that was planned as a line of its order: %s",
  async (type, parent, technician) => {
    device.run(`UPDATE SFProcessComponent SET object_name = '${type}', parent_column = '${parent}', expression_id = ''
    WHERE Id = 'C_WO_EDIT_LABOUR'`);
    const name = (field: string) => (type === "Event" ? field : `ZAVAZ__${field}__c`);
    const data = await open("WO_EDIT", FULL_ORDER);
    const metadata = (await ask(GetPageLayout, { processId: "WO_EDIT" })) as PageLayoutDocument;
    const save = () => ask(SaveTargetRecord, { data, metadata, additionalInfo: { processId: "WO_EDIT" } });
    const visit: TransactionRecord = { attributes: { type } };
    data.getRawValues().details!["DL_WO_EDIT_LABOUR"]!.lines.push(visit);
    Object.assign(visit, { [name("StartDateTime")]: "2031-06-16 14:00:00", [name("DurationInMinutes")]: 30 });
    await save();
    // The typed length was 30 minutes. The page must have taken over the stored end of 14:30 from
    // the first save, so that the new start moves it to 09:30 on the next day.
    visit[name("StartDateTime")] = "2031-06-17 09:00:00"; // on the page that stays open
    await save();
    const owner = technician && ", ZAVAZ__Technician__c AS technician";
    const stored = device.read(`SELECT ${name("EndDateTime")} AS 'end' ${owner} FROM ${type} WHERE Id = '${visit.Id}'`);
    expect(stored).toEqual([{ end: "2031-06-17 09:30:00", ...(technician && { technician }) }]);
  },
);

it("moves a visit among the lines of its order as a whole, also when the page stays open", async () => {
  DatetimeUtil.setTimezone("America/New_York");
  const [repair, training] = ["00U000000000001EAA", "00U000000000007EAA"];
  device.run(`UPDATE SFProcessComponent SET object_name = 'Event', parent_column = 'WhatId', expression_id = '',
    advanced_options = '' WHERE Id = 'C_WO_EDIT_LABOUR'`);
  device.run(`UPDATE Event SET StartDateTime = '2026-06-16 09:00:00', EndDateTime = '2026-06-16 10:30:00'
    WHERE Id = '${repair}'`);
  device.run(`UPDATE Event SET IsAllDayEvent = 'true', StartDateTime = '2026-06-16 00:00:00',
    EndDateTime = '2026-06-16 00:00:00' WHERE Id = '${training}'`);
  const data = await open("WO_EDIT", FULL_ORDER);
  const metadata = (await ask(GetPageLayout, { processId: "WO_EDIT" })) as PageLayoutDocument;
  // Looks the line up afresh for each use, in the second section, which now shows events.
  const visit = (id: string) => linesOf(data)[1]!.find(({ Id }) => Id === id)!;
  expect(unwrap(visit(training)["StartDateTime"])).toBe("2026-06-16 04:00:00"); // midnight in that time zone
  // The repair lasts 90 minutes, so it ends at 15:30 and then at 17:30. The second move comes out
  // right only if the page has taken the times of the first save as its new starting point.
  for (const hour of [14, 16]) {
    visit(repair)["StartDateTime"] = `2026-06-16 ${hour}:00:00`;
    await ask(SaveTargetRecord, { data, metadata, additionalInfo: { processId: "WO_EDIT" } });
    const query = `SELECT EndDateTime, ActivityDateTime FROM Event WHERE Id = '${repair}'`;
    expect(device.read(query)).toEqual([
      { EndDateTime: `2026-06-16 ${hour + 1}:30:00`, ActivityDateTime: `2026-06-16 ${hour}:00:00` },
    ]);
  }
});

it("lets an event keep whole days also where clocks skip the midnight at which it begins", async () => {
  DatetimeUtil.setTimezone("Africa/Cairo");
  const training = "00U000000000006EAA";
  // In Cairo the clocks go forward at the start of 30 April 2027, so that day begins at one
  // o'clock. A check for 00:00 alone would take this start for an ordinary time, and the event
  // would no longer last all day.
  device.run(`UPDATE Event SET IsAllDayEvent = 'true', StartDateTime = '2027-04-30 00:00:00',
    EndDateTime = '2027-04-30 00:00:00' WHERE Id = '${training}'`);
  const data = await open("EVT_004", training);
  data.getRawValues()["EndDateTime"] = "2027-05-01 21:00:00"; // the midnight after the next day
  const metadata = (await ask(GetPageLayout, { processId: "EVT_004" })) as PageLayoutDocument;
  await ask(SaveTargetRecord, { data, metadata, additionalInfo: { processId: "EVT_004" } });
  expect(device.read(`SELECT IsAllDayEvent, StartDateTime, EndDateTime FROM Event WHERE Id = '${training}'`)).toEqual([
    { IsAllDayEvent: "true", StartDateTime: "2027-04-30 00:00:00", EndDateTime: "2027-05-01 00:00:00" },
  ]);
});

// In January, midnight in London is also midnight in GMT. There the end of a day on the page looks
// the same as the CRM's form of the next day, so the two can be confused, while in New York they
// differ by five hours.
it.each([
  ["Europe/London", "00:00:00"],
  ["America/New_York", "05:00:00"],
])("lets an event of whole days in %s last longer with each save of a page that stays open", async (zone, midnight) => {
  DatetimeUtil.setTimezone(zone);
  const training = "00U000000000006EAA";
  const day = "2027-01-05 00:00:00";
  device.run(`UPDATE Event SET IsAllDayEvent = 'true', StartDateTime = '${day}', EndDateTime = '${day}'
    WHERE Id = '${training}'`);
  const data = await open("EVT_004", training);
  const metadata = (await ask(GetPageLayout, { processId: "EVT_004" })) as PageLayoutDocument;
  const event = data.getRawValues();
  const stored = async () => {
    await ask(SaveTargetRecord, { data, metadata, additionalInfo: { processId: "EVT_004" } });
    const query = `SELECT IsAllDayEvent, StartDateTime, EndDateTime FROM Event WHERE Id = '${training}'`;
    return Object.values(device.read(query)[0]!);
  };
  event["Subject"] = "Training for all";
  for (const last of ["06", "07"]) {
    // The page gets the midnight after the last day. For 06 this is the 7th, and the stored end
    // must be the 6th.
    event["EndDateTime"] = `2027-01-0${Number(last) + 1} ${midnight}`;
    expect(await stored()).toEqual(["true", day, `2027-01-${last} 00:00:00`]);
    // a sync has uploaded the event, the org has worked out the length its own way, and a colleague has renamed the
    // event
    device.run(`UPDATE Event SET LastModifiedDate = '2031-01-${last} 00:00:00', DurationInMinutes = '1',
      Subject = 'Training ${last}' WHERE Id = '${training}'`);
  }
  event["IsAllDayEvent"] = "false";
  // Without the flag, the event keeps the span that the page showed, from the midnight that begins
  // the 5th to the one that ends the 7th, now as real times. The length of one minute that came
  // with the sync must not shorten it.
  expect(await stored()).toEqual(["false", `2027-01-05 ${midnight}`, `2027-01-08 ${midnight}`]);
  expect(device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
});
