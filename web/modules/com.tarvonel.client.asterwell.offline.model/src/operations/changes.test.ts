/*
 * Asks the operations that change or show the tree on a device inside the application's window,
 * and follows what becomes of machines, places and the links between them. A test prepares rows,
 * rights or failures through device.device, asks operations, and compares the link columns, the
 * change log or, after a sync, the org's own records. Moves are expected to carry the parts along,
 * to run one after the other and to be stored whole or not at all. Org and device are new for each
 * test.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { Data } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { insertInto, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { addOpenRecordRemoteId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import "#modules/com.tarvonel.client.sync/src/upload";
import { CUSTOMER, ORDER, WorkingDevice } from "#modules/com.tarvonel.client.sync/src/upload/testing/working-device";
import { type Org, startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import { SyncData } from "../edits/sync-data.ts";
import { ApplyFieldUpdate } from "./apply-field-update.ts";
import { CloneRecord } from "./clone-records.ts";
import { CreateRecords } from "./create-records.ts";
import { DeleteRecords } from "./delete-records.ts";
import { FetchToplevelAccounts } from "./fetch-toplevel-accounts.ts";
import { GetAllChildIBs } from "./get-all-child-ibs.ts";
import { GetAllParentIBs } from "./get-all-parent-ibs.ts";
import { GetMoreIBs } from "./get-more-ibs.ts";
import { GetTopLevelIBs } from "./get-top-level-ibs.ts";
import { SaveRecord } from "./save-record.ts";
import { UpdateIBHierarchy } from "./update-ib-hierarchy.ts";

const MACHINE = "ZAVAZ__Installed_Product__c";
const PLACE = "ZAVAZ__Site__c";
const PART_OF_PLACE = "ZAVAZ__Sub_Location__c";
const HISTORY = "ZAVAZ__SM_IB_Attributes_History__c";
/** A filling machine, the pump in it, and the seal kit in the pump. */
const [FILLER, PUMP, SEAL] = [1, 2, 3].map((number) => `a0I00000000000${number}EAA`) as [string, string, string];

let org: Org;
let device: WorkingDevice;

/** An explorer in the application's window. */
beforeEach(async () => {
  org = await startOrg();
  device = await WorkingDevice.startAtNewOrg(org, "tablet", [MACHINE, PLACE, PART_OF_PLACE, HISTORY]);
  // A global outlives its test, so afterEach takes this one back.
  vi.stubGlobal("parent", { KLOR });
});
afterEach(async () => {
  vi.unstubAllGlobals();
  device.stop();
  await org.stop();
});

const name = (field: string) => `ZAVAZ__${field}__c`;
/**
 * The order counts: linksOf answers in it, and the tests pick parent, topmost machine, place and
 * sub-location by position.
 */
const links = ["Parent", "Top_Level", "Site", "Sub_Location"].map(name);
/**
 * Within the SQL text the array of links becomes a list with commas. Each id has to be on the
 * device, since the first row is taken without a check.
 */
const linksOf = (ids: string[]) =>
  ids.map((id) => Object.values(device.read(`SELECT ${links} FROM ${MACHINE} WHERE Id = '${id}'`)[0]!));
const logged = () => device.read<{ Id: string }>("SELECT Id FROM ClientSyncLog").map(({ Id }) => Id);

/** Each machine with the machine that it is part of, by name. */
async function machinesAtOrg(where: string): Promise<string[]> {
  // Copies share the name of their original, so Id settles the order among equals.
  const q = `SELECT Name, ZAVAZ__Parent__r.Name, ZAVAZ__Site__r.Name FROM ${MACHINE} WHERE ${where} ORDER BY Name, Id`;
  const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
  const { body } = await (await signIn(org)).get<{ records: Record<string, { Name: string } | null>[] }>(path);
  const [parent, site] = ["ZAVAZ__Parent__r", "ZAVAZ__Site__r"];
  // A row reads like "Seal Kit < Dosing Pump No. 2001 < Filling Hall", with "-" where there is no
  // parent or no place.
  return body.records.map((row) => [row["Name"], row[parent]?.Name ?? "-", row[site]?.Name ?? "-"].join(" < "));
}

it("moves a machine with all that hangs on it or not at all, whenever the power goes", async () => {
  const family = [FILLER, PUMP, SEAL];
  const before = linksOf(family);
  const record = { Id: FILLER, Site: "a0S000000000001EAA", Sub_Location: "a0B000000000001EAA" };
  const outcomes = new Set<number>();
  // Allows one more request in each round until the whole move gets through. After a round that
  // was cut short, the tree has to look untouched once the device has restarted.
  for (let requests = 1; !outcomes.has(3); requests++) {
    device.device.requestsLeft = requests;
    // A move that is cut short may reject. What counts is what the device holds after the restart,
    // so the error is dropped.
    await Promise.resolve(ask(UpdateIBHierarchy, { objectName: MACHINE, record })).catch(() => {});
    await device.restart();
    await device.takeUp();
    outcomes.add(logged().length);
    if (!outcomes.has(3)) expect(linksOf(family)).toEqual(before);
  }
  // A set keeps the order of insertion. This shows that at least one round was cut short and that
  // none ended with one or two of the three machines logged.
  expect([...outcomes]).toEqual([0, 3]);
  const place = [record.Site, record.Sub_Location];
  expect(linksOf(family)).toEqual([
    ["", "", ...place],
    [FILLER, FILLER, ...place],
    [PUMP, FILLER, ...place],
  ]);
  await device.sync();
  // The three of the family, and one more machine that stands there as well.
  expect(await machinesAtOrg("ZAVAZ__Sub_Location__r.Name = 'Line 2'")).toHaveLength(4);
});

/** The filling machine stands in the hall. */
const [PLANT, HALL] = ["a0S000000000001EAA", "a0S000000000002EAA"];
/**
 * The empty string and null both mean that there is no such link. The device is expected to hold
 * an empty string in either case.
 */
const toPlant = { [name("Site")]: PLANT, [name("Parent")]: "", [name("Top_Level")]: null, [name("Sub_Location")]: "" };

it.each<[string, object, string[]]>([
  ["by the names of its fields", { Id: PUMP, ...toPlant }, ["", "", PLANT]],
  ["by a short name", { Id: PUMP, Site: PLANT }, ["", "", PLANT]],
  ["as the record of a page", { __r: { Id: PUMP, ...toPlant } }, ["", "", PLANT]],
  ["where it is already", { Id: PUMP, [name("Site")]: HALL, [name("Parent")]: FILLER }, [FILLER, FILLER, HALL]],
])("moves a machine to the place that is named %s", async (_, record, [parent, top, site]) => {
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: record as { Id: string } });
  // When PUMP leaves FILLER, its own topmost machine is empty and it becomes that of SEAL, hence
  // "top || PUMP". In the last case PUMP stays, so FILLER remains the topmost machine of both.
  expect(linksOf([PUMP, SEAL]).map((links) => links.slice(0, 3))).toEqual([
    [parent, top, site],
    [PUMP, top || PUMP, site],
  ]);
});

// Machines and locations both have a field of this name, so it is the objectName that decides
// which table the move changes.
it.each([name("Parent"), "Parent"])("puts a location into the one that is named as its %s", async (parent) => {
  await ask(UpdateIBHierarchy, { objectName: PLACE, record: { Id: HALL!, [parent]: PLANT } });
  const above = device.read(`SELECT ${name("Parent")} AS above FROM ${PLACE} WHERE Id = '${HALL}'`);
  expect(above).toEqual([{ above: PLANT }]);
});

/** Edits a record on its page. */
async function edit(values: { Id: string } & Record<string, string>): Promise<void> {
  // Lists each given field as one that the page lets the technician edit. There are no rules and
  // no required fields, so nothing holds the record back.
  const meta = Object.keys(values).map((field) => ({ name: field, readOnly: false }));
  await ask(SaveRecord, { objectName: MACHINE, meta, record: values, dataValidationRules: [], requiredFields: {} });
}

it("gives a machine to another customer with the parts that were the same one's", async () => {
  const [clinic, renter] = ["001000000000002AAA", "001000000000003AAA"];
  // SEAL gets an owner of its own first. PUMP still has the same one as FILLER and goes along to
  // the clinic, while SEAL stays with the renter.
  await edit({ Id: SEAL, [name("Company")]: renter });
  await edit({ Id: FILLER, [name("Company")]: clinic });
  const owners = device.read(`SELECT ${name("Company")} AS owner FROM ${MACHINE} WHERE Id <= '${SEAL}' ORDER BY Id`);
  expect(owners).toEqual([clinic, clinic, renter].map((owner) => ({ owner })));
});

it("takes a machine out of the part of a location when it gets another location", async () => {
  const [hall, plant, line] = ["a0S000000000002EAA", "a0S000000000001EAA", "a0B000000000001EAA"];
  // Answers with the place and sub-location of FILLER and of PUMP. The page of PUMP isn't touched,
  // so each step also shows that a part follows its machine.
  const change = async (values: Record<string, string>) => {
    await edit({ Id: FILLER, ...values });
    return linksOf([FILLER, PUMP]).map(([, , ...place]) => place);
  };
  expect(await change({ [name("Sub_Location")]: line })).toEqual([
    [hall, line],
    [hall, line],
  ]);
  // This is the place that the machine already had, so nothing moves and the sub-location remains.
  expect(await change({ [name("Site")]: hall })).toEqual([
    [hall, line],
    [hall, line],
  ]);
  // The line belongs to the hall. A machine in the plant can't stand there, so the sub-location is
  // emptied.
  expect(await change({ [name("Site")]: plant })).toEqual([
    [plant, ""],
    [plant, ""],
  ]);
});

it("puts a machine where the part of a location is, or the machine, that was chosen on its page", async () => {
  const [hall, plant, line] = ["a0S000000000002EAA", "a0S000000000001EAA", "a0B000000000001EAA"];
  const [other] = await ask(CreateRecords, { objectName: MACHINE, records: [{ Name: "New", [name("Site")]: plant }] });
  // The page changes just the parent. Place and topmost machine have to be taken from the new
  // parent, and for SEAL too, although its own parent is still PUMP.
  await edit({ Id: PUMP, [name("Parent")]: other!.Id });
  expect(linksOf([PUMP, SEAL])).toEqual([
    [other!.Id, other!.Id, plant, ""],
    [PUMP, other!.Id, plant, ""],
  ]);
  // Here the sub-location decides: it lies in the hall, so the machine leaves the plant, and SEAL
  // follows from two levels below.
  await edit({ Id: other!.Id, [name("Sub_Location")]: line });
  expect(linksOf([other!.Id, SEAL]).map(([, , ...place]) => place)).toEqual([
    [hall, line],
    [hall, line],
  ]);
});

it("doesn't move a machine to no place when it can't read where the new whole stands", async () => {
  const [whole, before] = ["a0I000000000004EAA", linksOf([PUMP, SEAL])];
  // Statements that contain this text fail, here the one that reads the new whole. The text has to
  // match the way the model writes its SQL; if it didn't, the move would go through and the test
  // would fail.
  device.device.refused = `\`Id\` IN ('${whole}')`;
  await expect(ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: PUMP, Parent: whole } })).rejects.toThrow();
  // A place that can't be read isn't an empty one. If the move went on, both machines would lose
  // the place that they have.
  expect([linksOf([PUMP, SEAL]), logged()]).toEqual([before, []]);
});

it("knows a machine's parts and what it is part of, and makes it no part of its own parts", async () => {
  // SEAL lies in PUMP and PUMP in FILLER, so this would close a circle.
  const record = { Id: FILLER, Parent: SEAL, Top_Level: FILLER };
  await expect(ask(UpdateIBHierarchy, { objectName: MACHINE, record })).rejects.toThrow("part of itself");
  const filter = { exprType: "expression", field: "Name", condition: "Contains", value: "No." } as const;
  const parts = await ask(GetAllChildIBs, { targetId: FILLER, filters: [{ exprType: "root", children: [filter] }] });
  // The filter leaves out "Seal Kit", the one name of the three without "No.".
  expect(parts.map(({ Id }) => Id)).toEqual([FILLER, PUMP]);
  // Counts upwards from the machine itself, which is level 1, to FILLER at level 3.
  expect(await ask(GetAllParentIBs, { record: { Id: SEAL } })).toMatchObject(
    [SEAL, PUMP, FILLER].map((ids, index) => ({ ids, level: index + 1 })),
  );
  const [first, tenth] = ["a0I_local_1_1", "a0I_local_1_10"]; // one id is the beginning of the other
  for (const row of [{ Id: first }, { Id: tenth, [name("Parent")]: first }]) {
    device.device.run(insertInto<string>(MACHINE, row));
  }
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: SEAL, Parent: tenth } });
  // The rows were inserted without a topmost machine, so it has to be found by climbing from tenth
  // to first, which has no parent. Neither has a place, so SEAL gives up its own.
  expect(linksOf([SEAL])).toEqual([[tenth, first, "", ""]]);
  addOpenRecordRemoteId(tenth, "a0I000000000099EAA"); // as when a sync knows the new id, but hasn't stored it yet
  // The same move again now stores the new id as the parent, although the row of tenth still has
  // the old one.
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: SEAL, Parent: tenth } });
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: PUMP, Parent: SEAL } });
  expect(linksOf([SEAL, PUMP])).toEqual([
    ["a0I000000000099EAA", first, "", ""],
    [SEAL, first, "", ""],
  ]);
  // SEAL names tenth by its new id, while the row has the old one. The way up from SEAL to first,
  // and with it the circle, is found only if both ids count as the same record.
  const circle = ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: first, Parent: SEAL } });
  await expect(circle).rejects.toThrow("part of itself");
});

it("puts a new part where its machine is by now, and nothing into a place that has just been deleted", async () => {
  // Not awaited yet, so the new part is asked for while the move may still be under way. The part
  // names HALL, where FILLER stood before, and has to end up in PLANT.
  const move = ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: FILLER, Site: PLANT } });
  const part = { Name: "Valve", [name("Parent")]: FILLER, [name("Site")]: HALL };
  const [created] = await ask(CreateRecords, { objectName: MACHINE, records: [part] as never });
  await move;
  expect(linksOf([created!.Id])[0]![2]).toBe(PLANT);
  const [place] = await ask(CreateRecords, { objectName: PLACE, records: [{ Name: "Shed" }] as never });
  expect(await ask(DeleteRecords, { node: { id: place!.Id, nodeType: "LOCATION" } })).toBe(true);
  const late = ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: PUMP, Site: place!.Id } });
  await expect(late).rejects.toThrow("deleted");
});

it("moves machines one after the other, however fast they are dragged", async () => {
  const move = (Id: string, places: object) =>
    ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id, ...places } });
  // All four are asked for before the first is awaited, and the result depends on their order.
  // PUMP takes SEAL to the plant, FILLER goes to its sub-location without them, and then it joins
  // SEAL and so comes to the plant as well.
  const moves = [
    move(PUMP, { Site: PLANT }), // no longer a part of the filling machine, which leaves it behind
    move(FILLER, { Site: HALL, Sub_Location: "a0B000000000001EAA" }),
    move(FILLER, { Parent: SEAL }),
    move(PUMP, { Parent: FILLER }),
  ];
  // By the last move FILLER lies in SEAL and SEAL in PUMP, so PUMP can't go into FILLER. With
  // allSettled this rejection doesn't hide how the others ended.
  const outcomes = (await Promise.allSettled(moves)).map(({ status }) => status);
  expect(outcomes).toEqual(["fulfilled", "fulfilled", "fulfilled", "rejected"]);
  expect(linksOf([PUMP, SEAL, FILLER])).toEqual([
    ["", "", PLANT, ""],
    [PUMP, PUMP, PLANT, ""],
    [SEAL, PUMP, PLANT, ""],
  ]);
});

it("copies a machine with its parts and not what is its own, and the org hears of all", async () => {
  const question = { targetId: FILLER, objectName: MACHINE, cascade: true };
  const copy = await ask(CloneRecord, question);
  expect(copy).toMatchObject({ Name: "FM-20 No. 1001", [name("Serial_Lot_Number")]: "", [name("Parent")]: "" });
  // Without cascade the copy of PUMP gets no seal kit, and it stays a part of the original FILLER.
  await ask(CloneRecord, { ...question, targetId: PUMP, cascade: false });
  await device.sync();
  // The three pumps are the original, the one in the copied filling machine and the single copy.
  // There are just two seal kits, since the single copy came without parts. The control panel is
  // in the same hall but wasn't copied, so the query leaves it out.
  expect(await machinesAtOrg("ZAVAZ__Site__r.Name = 'Filling Hall' AND Name != 'Control Panel No. 3001'")).toEqual([
    "Dosing Pump No. 2001 < FM-20 No. 1001 < Filling Hall",
    "Dosing Pump No. 2001 < FM-20 No. 1001 < Filling Hall",
    "Dosing Pump No. 2001 < FM-20 No. 1001 < Filling Hall",
    "FM-20 No. 1001 < - < Filling Hall",
    "FM-20 No. 1001 < - < Filling Hall",
    "Seal Kit < Dosing Pump No. 2001 < Filling Hall",
    "Seal Kit < Dosing Pump No. 2001 < Filling Hall",
  ]);
  expect(logged()).toEqual([]);
});

it("makes neither machines nor copies that only the office may make", async () => {
  await shareDescribe(MACHINE); // the first caller gets a copy
  Object.assign(await shareDescribe(MACHINE), { createable: false });
  expect(await ask(CreateRecords, { objectName: MACHINE, records: [{ Name: "New" }] })).toEqual([]);
  expect(await ask(CloneRecord, { objectName: MACHINE, targetId: PUMP, cascade: true })).toBeUndefined();
  expect(logged()).toEqual([]);
});

it("answers with a copy that is stored, also when it can't be read again", async () => {
  // The ids that the device gives to new machines begin like this. So reading the new copy fails,
  // while reading SEAL, which has an id of the org, still works.
  device.device.refused = `SELECT * FROM \`${MACHINE}\` WHERE \`Id\` = ('a0I_local`;
  const copy = await ask(CloneRecord, { objectName: MACHINE, targetId: SEAL, cascade: false });
  // The answer then has to come from what was written. It includes the parent, since the copy of a
  // part stays in the same machine.
  expect(copy).toMatchObject({ Id: logged()[0], [name("Parent")]: PUMP });
});

it("copies the parts of a new machine into its copy, also when a sync gives it an id in this moment", async () => {
  const [machine, part] = ["a0I_local_1_1", "a0I_local_1_2"] as const;
  for (const row of [{ Id: machine }, { Id: part, [name("Parent")]: machine, [name("Top_Level")]: machine }]) {
    device.device.run(insertInto<string>(MACHINE, row));
  }
  // The first new id is asked for in the middle of copying, and just then the machine gets its id
  // from the org. This implementation is used up as soon as it is called, so the inner call
  // reaches the real function and not itself.
  const generating = vi.spyOn(Data, "__generateId").mockImplementationOnce((objectName) => {
    addOpenRecordRemoteId(machine, "a0I000000000099EAA");
    return Data.__generateId(objectName);
  });
  const copy = await ask(CloneRecord, { objectName: MACHINE, targetId: machine, cascade: true });
  generating.mockRestore();
  const copies = await ask(GetAllChildIBs, { targetId: copy!.Id });
  // The copy and its part. The part's row names its machine by the old id, so a search by the new
  // id alone would miss it and leave one.
  expect(copies).toHaveLength(2);
});

it("changes the tree also for a technician who may not see places within others", async () => {
  const field = name("Sub_Location");
  // Table, column and describe change together, so that they agree that there are no
  // sub-locations. A statement that still named the old column would fail.
  device.device.run(`DROP TABLE ${PART_OF_PLACE}`);
  device.device.run(`ALTER TABLE ${MACHINE} RENAME COLUMN ${field} TO other`);
  device.device.run(`UPDATE SFObjectDescribe SET object_describe = replace(object_describe, '"${field}"', '"other"')`);
  const record = { Id: FILLER, Site: "a0S000000000001EAA" };
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record });
  const site = name("Site");
  // linksOf can't be used here, since it names the missing column.
  expect(device.read(`SELECT ${site} FROM ${MACHINE} WHERE Id = '${SEAL}'`)).toEqual([{ [site]: record.Site }]);
  const copy = await ask(CloneRecord, { targetId: FILLER, objectName: MACHINE, cascade: true });
  expect(await ask(DeleteRecords, { node: { id: copy!.Id, nodeType: "IB" } })).toBe(true);
});

it("shows the tree also to a technician who may not see whose a machine is, and which one is the topmost", async () => {
  for (const field of ["Company", "Top_Level"].map(name)) {
    device.device.run(`ALTER TABLE ${MACHINE} RENAME COLUMN ${field} TO other_${field}`);
  }
  expect(await ask(FetchToplevelAccounts, undefined)).toContainEqual(expect.objectContaining({ Id: CUSTOMER }));
  const { ibs } = await ask(GetTopLevelIBs, { accountId: CUSTOMER });
  expect(ibs).toContainEqual(expect.objectContaining({ Id: FILLER }));
  // Without the column for the topmost machine, it takes the parent to tell that PUMP isn't at the
  // top.
  expect(ibs).not.toContainEqual(expect.objectContaining({ Id: PUMP }));
});

it("shows a customer's machines also to a technician who may not see any place", async () => {
  device.device.run(`DROP TABLE ${PLACE}`);
  expect(await ask(FetchToplevelAccounts, undefined)).toContainEqual(expect.objectContaining({ Id: CUSTOMER }));
  const { ibs, locations } = await ask(GetTopLevelIBs, { accountId: CUSTOMER });
  expect(ibs).toContainEqual(expect.objectContaining({ Id: FILLER }));
  expect(locations).toEqual([]);
  // with a table, no sync would know that it has to fetch all places once the technician may see them
  expect(device.read(`SELECT name FROM sqlite_master WHERE name = '${PLACE}'`)).toEqual([]);

  // a machine that is put into another machine or a sub-location gets its location, even if the device has no locations
  const siteOf = ({ Id }: { Id: string }) =>
    device.read(`SELECT ${name("Site")} AS site FROM ${MACHINE} WHERE Id = '${Id}'`);
  const [part] = await ask(CreateRecords, {
    objectName: MACHINE,
    records: [{ Name: "New", [name("Parent")]: FILLER }],
  });
  // With no table of places to read, the place has to come from the row of FILLER.
  expect(siteOf(part!)).toEqual([{ site: "a0S000000000002EAA" }]);
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: SEAL, Sub_Location: "a0B000000000001EAA" } });
  expect(siteOf({ Id: SEAL })).toEqual([{ site: "a0S000000000002EAA" }]);
});

it("finds all parts of a new machine by each id that it has had", async () => {
  const create = (records: Record<string, string>[]) => ask(CreateRecords, { objectName: MACHINE, records });
  const [machine] = await create([{ Name: "New", [name("Company")]: CUSTOMER }]);
  const { Id } = machine!;
  // The list holds the same object 300 times, so CreateRecords has to make a separate record with
  // its own id from each entry.
  await create(Array(300).fill({ Name: "Part", [name("Parent")]: Id, [name("Top_Level")]: Id }));
  await device.sync();
  // The sync has given the machine an id of the org, while the question still uses the one from
  // its creation. The second list also holds the machine itself, hence 301.
  expect(await ask(GetMoreIBs, { parentIBId: Id })).toHaveLength(300);
  expect(await ask(GetAllChildIBs, { targetId: Id })).toHaveLength(301);
});

it("begins new parts with what the machine's template says of their product", async () => {
  const product = (productId: string, newProductValueMap: string) => ({ product: { productId, newProductValueMap } });
  // The product p2 occurs twice with different maps, and its part gets the values of NEW. OTHER
  // isn't among the mappings, and p1 names no map, so its part begins without such values.
  const template = { ...product("p1", ""), children: [product("p2", "NEW"), product("p2", "OTHER")] };
  const mappingFields = [
    { targetField: name("Status"), value: "Ordered" },
    { targetField: name("Date_Installed"), value: "TODAY" },
  ];
  const Value = JSON.stringify({ template, mappings: [{ name: "NEW", mappingFields }] });
  device.device.run(insertInto("Configuration", { Type: "template", Key: "a7G000000000001EAA", Value }));
  // The machine names its template with 15 characters and the configuration has 18. Both have to
  // count as the same id.
  device.device.run(`UPDATE ${MACHINE} SET ${name("GearlensTemplate")} = 'a7G000000000001' WHERE Id = '${FILLER}'`);
  const part = (product: string) => ({ Name: "New", [name("Top_Level")]: FILLER, [name("Product")]: product });
  const created = await ask(CreateRecords, { objectName: MACHINE, records: [part("p2"), part("p1")] });
  // A field that got no value is missing from the answer, while the table holds an empty string
  // for it.
  expect(created.map((record) => record[name("Status")])).toEqual(["Ordered", undefined]);
  expect(device.read(`SELECT Id, ${name("Status")} FROM ${MACHINE} WHERE Name = 'New' ORDER BY Id`)).toEqual(
    created.map(({ Id }, index) => ({ Id, [name("Status")]: ["Ordered", ""][index] })),
  );
  expect(created[0]![name("Date_Installed")]).toBe(DatetimeUtil.getCurrentDatetime("YYYY-MM-DD"));
  expect(logged()).toEqual(created.map(({ Id }) => Id));
});

it("deletes a place with all below it as long as the org knows nothing of it", async () => {
  const create = async (objectName: string, record: Record<string, string>) =>
    (await ask(CreateRecords, { objectName, records: [{ Name: "New", ...record }] }))[0]!.Id;
  // Builds a chain of six records: a place, a place in it, a sub-location, a machine, its part and
  // an entry in the part's history.
  const hall = await create(PLACE, { [name("Account")]: CUSTOMER });
  const room = await create(PART_OF_PLACE, { [name("Location")]: await create(PLACE, { [name("Parent")]: hall }) });
  const machine = await create(MACHINE, { [name("Sub_Location")]: room });
  const part = await create(MACHINE, { [name("Parent")]: machine });
  await create(HISTORY, { [name("SM_Installed_Product_Id")]: part });
  const node = { id: hall, nodeType: "LOCATION" as const };

  // The org knows SEAL. As long as it lies in the new part, deleting the hall would take its
  // parent away, so the whole deletion is refused and the six entries stay in the log.
  device.device.run(`UPDATE ${MACHINE} SET ${name("Parent")} = '${part}' WHERE Id = '${SEAL}'`);
  expect(await ask(DeleteRecords, { node })).toBe(false);
  expect(logged()).toHaveLength(6);
  device.device.run(`UPDATE ${MACHINE} SET ${name("Parent")} = '${PUMP}' WHERE Id = '${SEAL}'`);
  expect(await ask(DeleteRecords, { node })).toBe(true);
  device.device.run(`DELETE FROM ${MACHINE} WHERE Id = '${SEAL}'`); // as a sync may do
  // The operation has deleted one of the two and SQL the other. An edit that comes too late has to
  // fail in both cases, and mustn't bring the machine back or be logged.
  for (const Id of [part, SEAL]) {
    const late = { objectName: MACHINE, operation: "update", values: { Id, Name: "New" } } as const;
    await expect(SyncData.writeRecords([late])).rejects.toThrow("deleted");
  }
  const left = [PLACE, PART_OF_PLACE, MACHINE, HISTORY].map((table) => `SELECT Id FROM ${table} WHERE Name = 'New'`);
  // The log has to be empty too. No sync had sent these records, so the org needs to hear neither
  // of their creation nor of their deletion.
  expect([...device.read(left.join(" UNION ALL ")), ...logged()]).toEqual([]);

  const known = { id: await create(PLACE, { [name("Account")]: CUSTOMER }), nodeType: "LOCATION" as const };
  await device.sync();
  expect(await ask(DeleteRecords, { node: known })).toBe(false); // the tree still shows the record with its old id
});

it("sends a laptop's order without the new machine that it names, when that is deleted", async () => {
  const laptop = vi.spyOn(KLOR.getClient(), "isLaptop").mockReturnValue(true);
  const [machine] = await ask(CreateRecords, { objectName: MACHINE, records: [{ Name: "Fan" }] });
  // The order now refers to a machine that exists on this device alone. Once that is deleted, the
  // reference mustn't be sent, since the org would be given an id that it can't know.
  await device.save(ORDER, { Id: "a0W000000000001EAA", [name("Component")]: machine!.Id });
  await ask(DeleteRecords, { node: { id: machine!.Id, nodeType: "IB" } });
  await device.sync();
  laptop.mockRestore();
  // The order has to get through, neither refused by the org nor left waiting in the log.
  expect([...device.read("SELECT error_message FROM ClientSyncConflict"), ...logged()]).toEqual([]);
});

it("gives a machine and its parts the values that the office has named", async () => {
  // In March, 15:40 UTC is 16:40 in Berlin, and the day there begins at 23:00 UTC of the day
  // before. The expected values below rest on this.
  vi.setSystemTime("2026-03-05T15:40:00Z");
  DatetimeUtil.setTimezone("Europe/Berlin");
  // The words count in upper and lower case, with or without "klor." in front. "TODAY " with a
  // space at its end isn't one of them and is stored as it stands.
  const fields = {
    Last_Inspection: "klor.today",
    Last_Reading: "Today",
    Date_Installed: "NOW",
    Product_Name: "NOW",
    Serial_Lot_Number: "TODAY ",
    Status: "Now",
  };
  // json_each finds the field by its name, and fullkey is its path in the describe, where json_set
  // then writes the type. Status becomes a field for a time of day.
  device.device.run(`UPDATE SFObjectDescribe SET object_describe = (SELECT json_set(object_describe, fullkey || '.type', 'time')
    FROM json_each(object_describe, '$.fields') WHERE value ->> 'name' = '${name("Status")}') WHERE object_name = '${MACHINE}'`);
  const mappingFields = Object.entries(fields).map(([field, value]) => ({ targetField: name(field), value }));
  // The record type's id has 15 characters here and has to be stored with 18. ApplyFieldUpdate
  // doesn't count the entry without a targetField among the named fields, so the answer can still
  // be true.
  mappingFields.push({ targetField: "RecordTypeId", value: "012000000000022" }, { targetField: "", value: "" });
  mappingFields.push({ targetField: "OwnerId", value: "Klor.CurrentUser" });
  device.device.application.getUserInfo = () => ({ UserId: "005000000000002AAA" });
  const mapping = { targetObjectName: MACHINE, mappingFields };
  const Site = "a0S000000000001EAA";
  const last = { targetField: name("Last_Reading"), value: "2026-03-01" };
  const returned = { ...mapping, name: "RETURNED", mappingFields: [{ targetField: name("Site"), value: Site }, last] };
  const Value = JSON.stringify({ mappings: [{ ...mapping, name: "INSPECTED" }, returned] });
  device.device.run(insertInto("Configuration", { Type: "user", Value }));
  // PUMP is a target and also a part of FILLER, so more than one edit arises for it. They are
  // merged, and the log names it once.
  const targetIds = [FILLER, PUMP];
  expect(await ask(ApplyFieldUpdate, { targetIds, mapName: "NOBODY'S", cascade: true })).toBe(false);
  expect(await ask(ApplyFieldUpdate, { targetIds, mapName: "INSPECTED", cascade: true })).toBe(true);
  vi.useRealTimers();
  const columns = [...Object.keys(fields).map(name), "RecordTypeId", "OwnerId"];
  const midnight = "2026-03-04T23:00:00.000+0000";
  // The same word gives different values: NOW becomes a day for Date_Installed, the full time in
  // UTC for Product_Name and the local 16:40 for Status. Today becomes a day for Last_Inspection
  // and the first moment of the day for Last_Reading.
  const values = [
    "2026-03-05",
    midnight,
    "2026-03-05",
    "2026-03-05T15:40:00.000+0000",
    "TODAY ",
    "16:40",
    "012000000000022AAA",
    "005000000000002AAA",
  ];
  for (const id of [FILLER, PUMP, SEAL]) {
    expect(Object.values(device.read(`SELECT ${columns} FROM ${MACHINE} WHERE Id = '${id}'`)[0]!)).toEqual(values);
  }
  expect(logged().sort()).toEqual([FILLER, PUMP, SEAL]);
  await ask(ApplyFieldUpdate, { targetIds: [PUMP], mapName: "RETURNED", cascade: false });
  expect(linksOf([PUMP, SEAL]).map(([, , site]) => site)).toEqual([Site, Site]); // a part goes with its machine
  // A mere day in a field that also holds a time means the beginning of that day in Berlin, so
  // March 1 is stored as 23:00 UTC on February 28.
  const [read] = device.read(`SELECT ${last.targetField} AS time FROM ${MACHINE} WHERE Id = '${PUMP}'`);
  expect(read).toEqual({ time: "2026-02-28T23:00:00.000+0000" });
});

it("leaves alone what only the office may change or can't be stored, and says so", async () => {
  const mappingFields = [
    { targetField: name("Status"), value: "Inspected" },
    { targetField: name("Serial_Lot_Number"), value: "SN-1" },
  ];
  const mapping = { name: "INSPECTED", targetObjectName: MACHINE, mappingFields };
  device.device.run(insertInto("Configuration", { Type: "user", Value: JSON.stringify({ mappings: [mapping] }) }));
  // json('false') stores a real boolean. The plain text 'false' would count as true when
  // ApplyFieldUpdate filters the fields by updateable.
  device.device.run(`UPDATE SFObjectDescribe SET object_describe = (SELECT json_set(object_describe, fullkey || '.updateable', json('false'))
    FROM json_each(object_describe, '$.fields') WHERE value ->> 'name' = '${name("Status")}') WHERE object_name = '${MACHINE}'`);
  const look = () =>
    device.read(
      `SELECT ${name("Status")} AS status, ${name("Serial_Lot_Number")} AS serial FROM ${MACHINE} WHERE Id = '${PUMP}'`,
    )[0]!;
  const { status } = look();
  // One of the two named fields is usable, so the answer is false although the serial number is
  // stored.
  expect(await ask(ApplyFieldUpdate, { targetIds: [PUMP], mapName: "INSPECTED", cascade: false })).toBe(false);
  expect(look()).toEqual({ status, serial: "SN-1" });

  // The comma in the number and the slashes in the date make these values unfit for their fields.
  // That leaves 1 usable value for 3 named fields: the answer is false again, and the serial
  // number is still written.
  mapping.mappingFields = [
    { targetField: name("Serial_Lot_Number"), value: "SN-2" },
    { targetField: name("Wear"), value: "1,5" },
    { targetField: name("Date_Installed"), value: "01/02/2026" },
  ];
  device.device.run(update("Configuration", { Value: JSON.stringify({ mappings: [mapping] }) }, { Type: "user" }));
  expect(await ask(ApplyFieldUpdate, { targetIds: [PUMP], mapName: "INSPECTED", cascade: false })).toBe(false);
  expect(look()).toEqual({ status, serial: "SN-2" });
});

it("leaves a machine whole that the office's values take out of another one", async () => {
  const [plant, line] = ["a0S000000000001EAA", "a0B000000000001EAA"];
  // PUMP and SEAL come along to the line, so the test also sees that their sub-location is emptied
  // when they go to the plant.
  await edit({ Id: FILLER, [name("Sub_Location")]: line });
  const mappingFields = [
    { targetField: name("Parent"), value: "" },
    { targetField: name("Site"), value: plant },
  ];
  const mapping = { name: "SWAPPED", targetObjectName: MACHINE, mappingFields };
  device.device.run(insertInto("Configuration", { Type: "user", Value: JSON.stringify({ mappings: [mapping] }) }));
  // Through cascade SEAL gets the values of the map too, but withoutLinks takes the empty parent
  // out, or SEAL would drop out of PUMP. The move of PUMP adds that PUMP is now the topmost
  // machine of SEAL, and joined makes one edit of both.
  await ask(ApplyFieldUpdate, { targetIds: [PUMP], mapName: "SWAPPED", cascade: true });
  expect(linksOf([PUMP, SEAL])).toEqual([
    ["", "", plant, ""],
    [PUMP, PUMP, plant, ""],
  ]);
});
