/*
 * Runs real syncs between a simulated device and a test org, then checks the device's tables, the
 * org's records, the events heard and the questions put to the technician. All tests share one
 * org, but each starts with a new device that an initial sync has filled with MACHINE and its
 * parts. A test that hides fields, forbids requests or changes records in the org therefore has to
 * undo this before the next one. The helpers between and below the tests alter describes, read
 * tables by SQL and build the answers of Ferrodesk.
 */
import { afterAll, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { Deferred, packageName } from "#lib/utils";
import { newIdFor } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/new-ids";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { explorer } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer";
import { Http } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import type { SyncType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { DataAccess } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/laptop-requests";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { findObject } from "#org/crm/objects";
import { Rights } from "#org/crm/rights";
import { type Org, startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import { addNewColumns } from "./own-tables.ts";
import { ExplorerDevice } from "./testing/explorer-device.ts";

const MACHINE = "a0I000000000001EAA";
const OTHER = "a0I000000000006EAA";
const HALL = "a0S000000000002EAA";

let org: Org;
let device: ExplorerDevice;

beforeEach(async () => {
  // Only the first test starts the org. Switches, records and describes that a test changes are
  // still changed in the next one unless they are put back.
  org ??= await startOrg();
  org.switches.pageSize = 1; // so that every result has several pages
  device?.stop();
  device = await ExplorerDevice.start(org);
  await device.sync({ type: "initial", IBs: [MACHINE] });
});

afterAll(async () => {
  device.stop();
  await org.stop();
});

it("fills an empty database with a machine and all that belongs to it", () => {
  expect(device.heard.at(-1)).toMatchObject({ type: "complete", syncType: "initial" });
  // The service announces totalStepCount for the screen's progress, so a run has to report exactly
  // as many steps as it has promised.
  expect(device.heard.filter(({ type }) => type === "step")).toHaveLength(device.service.totalStepCount);
  const tables = ["ZAVAZ__Site__c", "Product2", "Account", "RecordName"];
  // Only MACHINE was asked for, which is FM-20 No. 1001; the pump and the seal kit come along as
  // its parts. The lists are in alphabetical order because names() sorts by Name.
  expect([machines(), ...tables.map(names)]).toEqual([
    ["Dosing Pump No. 2001", "FM-20 No. 1001", "Seal Kit"],
    ["Filling Hall", "Northfield Plant"],
    ["Dosing Pump P-4", "Filling Machine FM-20", "Seal Kit SK-1"],
    ["Northfield Dairy"],
    ["Component", "Erik Lund", "Machine"],
  ]);
});

it("keeps what was typed with an earlier version, whose log of changes had fewer columns", async () => {
  // Unlike the helper of the same name at the end, this one writes through SyncData, so the log of
  // changes is filled by the code under test.
  const rename = (Name: string) =>
    SyncData.writeRecords([
      { objectName: "ZAVAZ__Installed_Product__c", operation: "update", values: { Id: MACHINE, Name } },
    ]);
  await rename("Typed before");
  // Gives the log the shape it had before. addNewColumns must bring the column back without losing
  // the row that was logged in the meantime, or the first change would never be sent.
  device.run("ALTER TABLE ClientSyncLog DROP COLUMN Pending");
  await addNewColumns();
  expect(device.read("SELECT Id, Pending FROM ClientSyncLog")).toEqual([{ Id: MACHINE, Pending: "" }]);
  await rename("Typed later");
  expect(await device.sync({ type: "incremental" })).toMatchObject({ type: "complete" });
  expect(machines()).toContain("Typed later");
  org.happen("everything begins anew");
});

it("syncs although one who listens fails each time", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  device.service.bind("SYNC.STATUS", () => {
    throw new Error("broken");
  });
  for (const syncType of ["config", "ib"] as const) {
    device.service.start({ type: syncType, IBs: [MACHINE] });
    // start returns nothing to wait for, so the test polls what was heard. The type has to match
    // too: when the second round begins, the last event is still the completion of the config run.
    await vi.waitFor(() => expect(device.heard.at(-1)).toMatchObject({ type: "complete", syncType }), 5000);
  }
  log.mockRestore();
});

it("brings customers of whom the office notes more than the address of one question can name", async () => {
  const customers = findObject("Account")!;
  // The names have 41 to 43 characters, so 400 of them come to about 17,000 characters even before
  // they are separated by commas.
  const noted = Array.from({ length: 400 }, (_, n) => ({
    ...customers.field("Phone")!,
    name: `Noted_by_the_office_of_this_customer_${n}__c`,
  }));
  customers.fields.push(...noted);
  // Looks each name up in the present list, without regard to case, so that the fields pushed
  // above are found as well.
  const finding = vi
    .spyOn(customers, "field")
    .mockImplementation((wanted) => customers.fields.find(({ name }) => name.toLowerCase() === wanted.toLowerCase()));
  // The first and the last of the 400 fields are checked together. If they are fetched by separate
  // questions, the answers still have to end up in one row.
  const [first, last] = [noted[0]!.name, noted.at(-1)!.name];
  const customer = { Id: "001000000000001AAA", Phone: "1", [first]: "2", [last]: "3" };
  await (await Office.open(org)).change("Account", customer);
  for (const type of ["config", "reset"] as const) await device.sync({ type, IBs: [MACHINE] });
  expect(device.questions).toEqual([]);
  expect(device.read(`SELECT ${Object.keys(customer)} FROM Account`)).toEqual([customer]);
  // Cuts off the added fields again, which works because they were pushed to the end of the list.
  // The org is shared, so later tests would otherwise see them.
  customers.fields.length -= noted.length;
  finding.mockRestore();
  org.happen("everything begins anew");
});

const HIDDEN = ["ZAVAZ__Site__c", "ZAVAZ__Sub_Location__c", "Product2", "Account"];

it.each(HIDDEN)("works without %s for whom the office denies them", async (hidden) => {
  const withPlace = "a0I000000000005EAA";
  device.answers["CHECKEXTERNAL"] = '[{"Installed":"true"}]';
  device.answers["DATAACCESSAPI"] = workOrderAt(HALL);
  // Forbids both ways to the object. For Account these are the requests with "Account/describe"
  // and those with "FROM Account".
  org.switches.mishaps = [`${hidden}/describe`, `FROM ${hidden}`].map((on) => ({ kind: "forbidden", on }));
  // The edit needs a record that the technician may still see: a customer, or a place in the round
  // where customers are hidden.
  const [objectName, Id] = hidden === "Account" ? ["ZAVAZ__Site__c", HALL] : ["Account", "001000000000001AAA"];
  const types: SyncType[] = ["incremental", "initial", "config", "ib"];
  for (const type of types) {
    // Written anew before each run, so that every type of sync meets an unsent change while the
    // object is hidden.
    await SyncData.writeRecords([{ objectName, operation: "update", values: { Id, Name: `Before ${type}` } }]);
    expect(await device.sync({ type, IBs: [withPlace] })).toMatchObject({ type: "complete" });
  }
  await expect(newIdFor(hidden)).rejects.toThrow("may not see");
  org.switches.mishaps = [];
  expect(device.questions).toEqual([]);
  // The initial run in the middle has replaced MACHINE and its parts, so only the machine of
  // withPlace is left.
  expect(machines()).toEqual(["Control Panel No. 3001"]);
});

it("sends what was typed into a place as soon as the office shows places again", async () => {
  const values = { Id: HALL, Name: "Typed here", ZAVAZ__City__c: "" };
  await SyncData.writeRecords([{ objectName: "ZAVAZ__Site__c", operation: "update", values }]);
  org.switches.mishaps = ["ZAVAZ__Site__c/describe", "FROM ZAVAZ__Site__c"].map((on) => ({ kind: "forbidden", on }));
  // The configuration sync learns that places are hidden, and the incremental one then meets a
  // change that it can't send. Neither may throw the change away.
  for (const type of ["config", "incremental"] as const) await device.sync({ type });
  org.switches.mishaps = [];
  // The order matters: config learns of the places again, incremental sends the change, and reset
  // replaces the device's data by the org's. What is read afterwards has therefore really reached
  // the org.
  for (const type of ["config", "incremental", "reset"] as const) await device.sync({ type, IBs: [MACHINE] });
  const select = `SELECT Name, ZAVAZ__City__c FROM ZAVAZ__Site__c WHERE Id = '${HALL}'`;
  expect(device.read(select)).toEqual([{ Name: "Typed here", ZAVAZ__City__c: "" }]);
  org.happen("everything begins anew");
});

it.each([
  ["in a configuration sync", ["config", "incremental"]],
  ["in the sync that would send it", ["incremental"]],
] as const)(
  "sends what was typed into a field that was hidden since, %s, as soon as it is shown again",
  async (_, types) => {
    const [field, objectName] = ["ZAVAZ__Status__c", "ZAVAZ__Installed_Product__c"];
    const status = () =>
      device.read<{ status: string }>(`SELECT ${field} AS status FROM ${objectName} WHERE Id = '${MACHINE}'`);
    const type = (values: object) =>
      SyncData.writeRecords([{ objectName, operation: "update", values: { Id: MACHINE, ...values } }]);
    await type({ [field]: "Retired", Name: "Typed here" });
    const hiding = hide([field]);
    // Within this loop, type is the kind of sync and hides the function of the same name above.
    for (const type of types) await device.sync({ type });
    const office = await Office.open(org);
    await office.change(objectName, { Id: MACHINE, Name: "From the office" });
    await device.sync({ type: "incremental" });
    expect(machines()).toContain("From the office"); // the visible fields are still updated
    // A later edit of a visible field adds to the log while the status still waits there. Sending
    // the new name must not make the sync forget the older value of the hidden field.
    await type({ Name: "Typed later" });
    await device.sync({ type: "incremental" });
    hiding.mockRestore();
    // The reset at the end fetches the machine from the org, so "Retired" and "Typed later" are
    // found only if both were sent before.
    for (const type of ["config", "incremental", "reset"] as const) await device.sync({ type, IBs: [MACHINE] });
    expect([status(), machines()]).toEqual([[{ status: "Retired" }], expect.arrayContaining(["Typed later"])]);
    org.happen("everything begins anew");
  },
);

it("asks about a hidden field that others have changed before it is shown again", async () => {
  const [field, objectName] = ["ZAVAZ__Status__c", "ZAVAZ__Installed_Product__c"];
  const values = { Id: MACHINE, [field]: "Retired" };
  await SyncData.writeRecords([{ objectName, operation: "update", values }]);
  const hiding = hide([field]);
  await device.sync({ type: "config" });
  // Both sides now have their own value, "Retired" on the device and "Ordered" in the org. The
  // incremental sync that follows brings the record's other fields up to date, and the difference
  // must still be noticed afterwards.
  await (await Office.open(org)).change(objectName, { Id: MACHINE, [field]: "Ordered" });
  await device.sync({ type: "incremental" }); // updates the record's visible fields
  hiding.mockRestore();
  for (const type of ["config", "incremental"] as const) await device.sync({ type });
  expect(device.read("SELECT Id, Type FROM ClientSyncConflict")).toEqual([{ Id: MACHINE, Type: "conflict" }]);
  org.happen("everything begins anew");
});

it("sends new machines, and one that was refused, without a field that the office has hidden since, and that when it is shown again", async () => {
  const [field, objectName] = ["ZAVAZ__Status__c", "ZAVAZ__Installed_Product__c"];
  const write = (operation: "insert" | "update", Id: string, values: object) =>
    SyncData.writeRecords([{ objectName, operation, values: { Id, ...values } }]);
  await write("insert", "a0I_local_1_1", { Name: "New here" });
  await write("update", "a0I_local_1_1", { [field]: "Ordered" }); // the only later change to it
  await write("update", MACHINE, { [field]: "Retired", Name: "Typed here" });
  // The row says that the org has refused the machine and that the technician wants to send it
  // again, so this record takes another way through the sync than the new one.
  const refusal = { Id: MACHINE, ObjectName: objectName, Type: "error", Action: "CLIENT_OVERRIDE" };
  // An array in a template is joined with commas, so the column list reads
  // Id,ObjectName,Type,Action. The values are joined in the same order, each in quotes.
  device.run(
    `INSERT INTO ClientSyncConflict (${Object.keys(refusal)}) VALUES ('${Object.values(refusal).join("', '")}')`,
  );
  const hiding = hide([field]);
  // hide changes only what the describes say. This makes the org itself refuse requests that name
  // the field, so the sync fails if it sends the field in spite of the describe.
  org.switches.mishaps = [{ kind: "forbidden", on: field }];
  await device.sync({ type: "incremental" });
  hiding.mockRestore();
  org.switches.mishaps = [];
  expect(device.read("SELECT Message FROM ClientSyncConflict")).toEqual([]);
  // Asks the org and not the device, because the device would show the typed values even if they
  // had never been sent. Sorted by name, "New here" comes before "Typed here".
  const atOrg = async () =>
    (await signIn(org)).query(`SELECT Name, ${field} FROM ${objectName} WHERE Name LIKE '% here' ORDER BY Name`);
  expect(await atOrg()).toMatchObject([{ Name: "New here", [field]: null }, { Name: "Typed here" }]);
  for (const type of ["config", "incremental"] as const) await device.sync({ type });
  // The values follow only now: "Ordered" for the new machine and "Retired" for the refused one.
  // They had to stay in the log after the rest of each record was sent.
  expect(await atOrg()).toMatchObject([{ [field]: "Ordered" }, { [field]: "Retired" }]);
  org.happen("everything begins anew");
});

it.each([
  ["objects", () => HIDDEN],
  ["fields that lead to them", () => ["Site__c", "Company__c", "Account__c", "Product__c"].map(packageName)],
])("brings places, customers and products when the office shows their %s later", async (what, hidden) => {
  // There are two ways to hide the same records. Either the describe of the object is forbidden,
  // or it stays visible and the fields that refer to it are missing from the describes.
  const hiding = what === "objects" ? undefined : hide(hidden());
  if (!hiding) org.switches.mishaps = hidden().map((on) => ({ kind: "forbidden", on: `${on}/describe` }));
  await device.sync({ type: "reset", IBs: [MACHINE] });
  const known = () => ["ZAVAZ__Site__c", "Account", "Product2"].map((table) => names(table).length);
  // A configuration sync that finds everything still hidden must not leave the mark IsAllDue
  // behind, and there is nothing new to bring yet.
  await device.sync({ type: "config" });
  expect(device.read("SELECT Value FROM ClientCache WHERE Key = 'IsAllDue'")).toEqual([]);
  expect(known()).toEqual([0, 0, 0]);
  hiding?.mockRestore();
  org.switches.mishaps = [];
  for (const type of ["config", "incremental"] as const) await device.sync({ type });
  // These are the numbers that the first test lists by name: two places, one customer and three
  // products.
  expect(known()).toEqual([2, 1, 3]);
});

it("brings the customer of a machine when the office shares that record with the technician later", async () => {
  const sharing = vi.spyOn(Rights.prototype, "viewOf");
  // All records can be seen except this one customer. The describes are unchanged, so no
  // configuration sync can tell that the record becomes visible later; the incremental one has to
  // find it by itself.
  sharing.mockReturnValue(({ Id }) => Id !== "001000000000001AAA");
  await device.sync({ type: "reset", IBs: [MACHINE] });
  // Restored before the first expectation, so that a failing test doesn't leave the org's rights
  // changed for the next one.
  sharing.mockRestore();
  expect(names("Account")).toEqual([]);
  await device.sync({ type: "incremental" });
  expect(names("Account")).toEqual(["Northfield Dairy"]);
});

/** Hides fields from the technician until the spy is restored. */
function hide(hidden: string[]) {
  // flatMap drops a field for which an empty list is returned and keeps one that is returned as it
  // is.
  return describeWith((field) => (hidden.includes(field.name) ? [] : field));
}

/** Changes the org's describes until the spy is restored. */
function describeWith(change: (field: { name: string }) => object) {
  // The original method is taken before the spy replaces it; the spy would otherwise call itself
  // without end. It needs a function with its own this, so that the request runs on the Http
  // object that was asked.
  const { get } = Http.prototype;
  const asking = vi.spyOn(Http.prototype, "get").mockImplementation(async function (this: Http, ...question) {
    const answer = (await get.apply(this, question)) as { fields?: { name: string }[] };
    return { ...answer, fields: answer.fields?.flatMap(change) };
  } as typeof get);
  // Restores the method even if the test fails before its own mockRestore. For this, describeWith
  // and hide have to be called while a test is running.
  onTestFinished(() => asking.mockRestore());
  return asking;
}

it("works without the fields that say what a machine belongs to, whose it is, what it is and what its plan is", async () => {
  const findTopmost = async () => (await ask("ASTERWELL.FIND_BY_IB", { fields: ["Name"] })).data;
  const topmost = await findTopmost();
  const fields = ["Top_Level__c", "Sub_Location__c", "Company__c", "Account__c", "Product__c", "GearlensTemplate__c"];
  const hidden = fields.map(packageName);
  // First the org refuses a request that names the field for the topmost machine, while the
  // describes still show it. The list must then be the same as before.
  org.switches.mishaps = [{ kind: "forbidden", on: hidden[0]! }];
  expect(await findTopmost()).toEqual(topmost);
  const asking = hide(hidden);
  for (const type of ["reset", "incremental"] as const) {
    expect(await device.sync({ type, IBs: [MACHINE] })).toMatchObject({ type: "complete" });
    const edit = { Id: MACHINE, Name: `After ${type}` };
    await SyncData.writeRecords([{ objectName: "ZAVAZ__Installed_Product__c", operation: "update", values: edit }]);
  }
  asking.mockRestore();
  org.switches.mishaps = [];
  // "After reset" was sent by the incremental run and then overwritten by the last edit. The two
  // parts are there although the field that names their topmost machine was hidden during the
  // reset.
  expect(machines()).toEqual(["After incremental", "Dosing Pump No. 2001", "Seal Kit"]);
  expect(device.questions).toEqual([]);
});

it("fetches another machine with its plan, and leaves what the technician has typed, and all in its place", async () => {
  // A row that is deleted and inserted anew gets another rowid and could change its place in this
  // order. The comparison below therefore shows that the rows already on the device were left
  // alone and OTHER was added after them.
  const inTable = () => device.read("SELECT Id FROM ZAVAZ__Installed_Product__c ORDER BY rowid");
  const before = inTable();
  rename(MACHINE, "Typed here");
  const end = await device.sync({ type: "ib", IBs: [MACHINE, OTHER] });
  // toEqual passes over isAutomatic, which is undefined here. It would fail on a state, which the
  // service adds only to the end of runs without steps.
  expect(end).toEqual({ type: "complete", syncType: "ib", msg: "Sync completed" });
  expect(machines()).toEqual(["Dosing Pump No. 2001", "FM-20 No. 1003", "Seal Kit", "Typed here"]);
  expect(inTable()).toEqual([...before, { Id: OTHER }]);
  const [plan] = device.read<{ Value: string }>("SELECT Value FROM Configuration WHERE Type = 'template'");
  // The picture's name is put together from the document's DeveloperName and Type: "pump" and
  // "png" give "pump.png".
  expect(JSON.parse(plan!.Value).template.product.productIcon).toBe("pump.png");
});

it("keeps the unsent work of a technician whom the office has given another user name", async () => {
  // The address must be stored by a sync before the user name changes. hasUserChanged then
  // compares its last two parts, here "00D1/0051", and finds the same technician behind the new
  // name.
  Object.assign(device.answers["LOGININFO"]!, { IdentityURL: "https://login.example/id/00D1/0051" });
  await device.sync({ type: "ib", IBs: [MACHINE] });
  rename(MACHINE, "Typed here");
  Object.assign(device.answers["LOGININFO"]!, { UserName: "erik@demo.example" });
  expect(await device.service.hasUserChanged()).toBe(false);
  await device.sync({ type: "initial", IBs: [OTHER] });
  expect(machines()).toContain("Typed here");
});

it("speaks the technician's language after a first sync, though there was no network when the page was opened", async () => {
  device.stop();
  device = await ExplorerDevice.start(org, "de@demo.example");
  device.isConnected = false;
  // The failed request is only reported, and the reading that follows falls back to an empty list.
  // The page can thus open without texts.
  expect(await device.service.getTranslations(true)).toEqual([]);
  device.isConnected = true;
  await device.sync({ type: "initial", IBs: [MACHINE] });
  // With false nothing is fetched, so this text can only come from what the initial sync has
  // stored.
  expect(await device.service.getTranslations(false)).toContainEqual(
    expect.objectContaining({ value: "Suchen und holen" }),
  );
});

it("doesn't count as filled while it can't say whose its data are: the next start would replace what was typed", async () => {
  device.stop();
  device = await ExplorerDevice.start(org);
  device.refused = "LOGININFO";
  // LastConfigSyncTime is what marks a device as filled. A run that can't find out who is signed
  // in has to end before it is stored, which the rejected promise below shows.
  expect((await device.sync({ type: "initial", IBs: [MACHINE] })).type).toBe("canceled");
  await expect(device.service.getLastConfigSyncDetails()).rejects.toThrow("never filled");
});

it("keeps which values the record types allow when a configuration sync can't ask for them", async () => {
  const read = () => device.read("SELECT object_name, object_layout_describe FROM SFObjectLayoutDescribe");
  const before = read();
  expect(before).toHaveLength(1);
  for (const kind of ["cut", "foreign network"] as const) {
    org.switches.mishaps = [{ kind, on: "describeLayout", times: 1 }];
    await device.sync({ type: "config" });
    expect(read()).toEqual(before);
  }
  await device.sync({ type: "config" });
  expect(read()).toEqual(before);
});

it("finds machines although the office has taken away a field that the list shows and searches", async () => {
  const [fields, searchFields] = [["Name", "Colour__c"], ["Colour__c"]];
  // Colour__c is the only field to search, yet "1003" finds the machine by its name, and the row
  // simply lacks the missing column.
  const { data } = await ask("ASTERWELL.FIND_BY_IB", { fields, searchFields, text: "1003" });
  expect([data, device.questions]).toEqual([[{ Name: "FM-20 No. 1003" }], []]);
});

it("makes room for a field that the office has added, and keeps the state of the screen", async () => {
  device.run("INSERT INTO Configuration (Type, `Key`, Value) VALUES ('state', '', '{}')");
  org.happen("the configuration changes");
  await device.sync({ type: "config" });
  // The sync fetches the rest of the table's rows from the org, but the state of the screen exists
  // only on the device and would be lost if the whole table were replaced.
  expect(device.read("SELECT Type FROM Configuration ORDER BY Type")).toEqual([{ Type: "state" }, { Type: "user" }]);
  // This run writes machines with the added field, so it fails if the configuration sync hasn't
  // given the table a column for it. The three machines from the start and OTHER make four.
  expect((await device.sync({ type: "ib", IBs: [OTHER] })).type).toBe("complete");
  expect(machines()).toHaveLength(4);
  org.happen("everything begins anew");
});

// In the first case a reset empties the device while the fields are hidden, so it has never had
// their values. In the second it had them once and only the describes have changed.
it.each([
  ["for the first time", "reset"],
  ["again", "config"],
] as const)(
  "brings what stands in a field that the technician may see %s, and leaves the rest as it is",
  async (_, type) => {
    const read = () =>
      device.read("SELECT Name, ZAVAZ__Status__c, ZAVAZ__Company__c FROM ZAVAZ__Installed_Product__c ORDER BY Id");
    const before = read();
    const hiding = hide(["ZAVAZ__Status__c", "ZAVAZ__Company__c"]);
    await device.sync({ type, IBs: [MACHINE] });
    hiding.mockRestore();
    device.run("UPDATE ZAVAZ__Installed_Product__c SET ZAVAZ__Company__c = ''"); // as if the org hadn't sent the field since
    rename(MACHINE, "Typed here");
    await device.sync({ type: "config" });
    // Sorted by Id, MACHINE comes first. Its unsent name must survive while the two fields are
    // filled again, and the other rows must be just as before.
    expect(read()).toEqual([{ ...before[0], Name: "Typed here" }, ...before.slice(1)]);
    expect(device.read("SELECT name FROM sqlite_master WHERE name LIKE 'TEMP%'")).toEqual([]);
  },
);

/**
 * Unlike hide, this leaves the field visible: its value can still be read but no longer be
 * written.
 */
function closeStatus() {
  return describeWith((field) => ({
    ...field,
    ...(field.name === "ZAVAZ__Status__c" && { createable: false, updateable: false }),
  }));
}

it.each([
  ["in a configuration sync", MACHINE, ["config", "incremental"]],
  ["in the sync that would send it", MACHINE, ["incremental"]],
  ["in a configuration sync, of a new machine", "a0I_local_1_1", ["config", "incremental"]],
  ["in the sync that would send it, of a new machine", "a0I_local_1_1", ["incremental"]],
] as const)("says what was typed in a field that the office has closed since, %s", async (_, Id, types) => {
  const write = (operation: "insert" | "update", values: object) =>
    SyncData.writeRecords([{ objectName: "ZAVAZ__Installed_Product__c", operation, values: { Id, ...values } }]);
  if (Id !== MACHINE) await write("insert", { Name: "New" });
  await write("update", { Name: "Typed here", ZAVAZ__Status__c: "Retired" });
  const closing = closeStatus();
  for (const type of types) await device.sync({ type });
  // The machine is looked up by name because a new one no longer has its local id once the org has
  // stored it.
  const [typed] = device.read("SELECT Id FROM ZAVAZ__Installed_Product__c WHERE Name = 'Typed here'");
  expect(device.read("SELECT Id, Type, Message FROM ClientSyncConflict")).toEqual([
    { ...typed, Type: "error", Message: expect.stringMatching(/Status "Retired"$/) },
  ]);
  // The technician chooses to send the record again. As the status can't be written any more, only
  // the name can go, and the entry has to disappear together with the log's.
  device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_OVERRIDE'");
  const there = { Id: String(typed!["Id"]), ZAVAZ__Status__c: "Shipped" }; // the technician needn't be asked about this
  await (await Office.open(org)).change("ZAVAZ__Installed_Product__c", there);
  await device.sync({ type: "incremental" });
  closing.mockRestore();
  expect(device.read("SELECT Id FROM ClientSyncLog UNION ALL SELECT Id FROM ClientSyncConflict")).toEqual([]);
  // Fetches the machine from the org once more, which shows that the name was accepted although
  // the status was not.
  await device.sync({ type: "reset", IBs: [String(typed!["Id"])] });
  expect(machines()).toContain("Typed here");
  org.happen("everything begins anew");
});

it.each([
  ["conflict", ""],
  ["conflict", "SERVER_OVERRIDE"],
  ["error", "CLIENT_OVERRIDE"],
])("says so also where the record waits for something else: %s %s", async (Type, Action) => {
  const values = { Id: MACHINE, ZAVAZ__Status__c: "Retired" };
  await SyncData.writeRecords([{ objectName: "ZAVAZ__Installed_Product__c", operation: "update", values }]);
  device.run(
    `INSERT INTO ClientSyncConflict (Id, Type, Message, Action) VALUES ('${MACHINE}', '${Type}', 'Why', '${Action}')`,
  );
  const closing = closeStatus();
  for (const type of ["config", "incremental"] as const) await device.sync({ type });
  closing.mockRestore();
  // The sentence about the status is added to the message that was already there, as in "Why; ...
  // Status "Retired"". An override chosen before doesn't remain, since it was chosen without
  // knowing this.
  expect(device.read("SELECT Type, Message, Action FROM ClientSyncConflict")).toEqual([
    { Type, Message: expect.stringMatching(/^Why; .* Status "Retired"$/), Action: "" },
  ]);
  await device.sync({ type: "reset", IBs: [MACHINE] });
  org.happen("everything begins anew");
});

it("gives a number that the office makes a text its zeros back, and those that are typed from then on", async () => {
  const field = "ZAVAZ__Serial_Lot_Number__c";
  const asNumber = describeWith((each) => ({ ...each, ...(each.name === field && { type: "double" }) }));
  const write = (Id: string, text: string) =>
    SyncData.writeRecords([
      { objectName: "ZAVAZ__Installed_Product__c", operation: "update", values: { Id, [field]: text } },
    ]);
  const [PUMP, SEAL] = ["a0I000000000002EAA", "a0I000000000003EAA"] as const;
  // The pump's number is typed, sent and fetched again while the describes call the field a
  // number. The seal's is typed after that and is still unsent when the field becomes a text.
  await write(PUMP, "0012");
  await device.sync({ type: "incremental" });
  await device.sync({ type: "reset", IBs: [MACHINE] });
  await write(SEAL, "12");
  asNumber.mockRestore();
  // With the field a text again, the pump must get "0012" back from the org, while the seal keeps
  // "12", as it was typed without zeros. "0077" is written only afterwards and must not be taken
  // for a number.
  await device.sync({ type: "config" });
  await write(MACHINE, "0077");
  const numbers = () => device.read(`SELECT ${field} AS number FROM ZAVAZ__Installed_Product__c ORDER BY Id`);
  const expected = ["0077", "0012", "12"].map((number) => ({ number }));
  expect(numbers()).toEqual(expected);
  // Sending the changes and reading the org's answer must not cut the zeros off again, so the same
  // three values are expected twice.
  await device.sync({ type: "incremental" });
  expect(numbers()).toEqual(expected);
  org.happen("everything begins anew");
});

it("brings the plans of its machines anew with the configuration, except for one that the org can't send", async () => {
  await device.sync({ type: "ib", IBs: [OTHER] });
  const readPlans = () => device.read("SELECT * FROM Configuration WHERE Type = 'template'").map(({ Value }) => Value);
  const plans = readPlans();
  const broken = '{"sfdcId":"a7G000000000009AAA"}';
  device.run(`INSERT INTO Configuration (Type, Key, Value) VALUES ('template', 'a7G000000000009AAA', '${broken}')`);
  // Reduces every stored plan to its id, so that a plan that was fetched anew can be told from one
  // that was left alone.
  device.run(`UPDATE Configuration SET Value = '{"sfdcId":"' || \`Key\` || '"}' WHERE Type = 'template'`);
  org.switches.mishaps = [{ kind: "trigger fails", on: "a7G000000000009AAA" }];
  await device.sync({ type: "config" });
  org.switches.mishaps = [];
  // The real plans have their full content again. The one that the org can't send keeps the
  // reduced value; it is neither deleted nor does it stop the others.
  expect(readPlans().toSorted()).toEqual([...plans, broken].toSorted());
  expect(device.questions).toEqual([]);
});

it("brings a machine of a new work order with all its parts, however old they are", async () => {
  await device.sync({ type: "reset", IBs: [OTHER] });
  device.answers["CHECKEXTERNAL"] = '[{"Installed":"true"}]';
  device.answers["DATAACCESSAPI"] = workOrderAt(HALL);
  // An incremental sync asks for what has changed since the last one, and the machines in the hall
  // haven't. They have to be fetched because the work order names their place, not because of
  // their age.
  await device.sync({ type: "incremental" });
  const atHall = ["Control Panel No. 3001", "Dosing Pump No. 2001", "FM-20 No. 1001", "Seal Kit"];
  expect(machines()).toEqual([...atHall, "FM-20 No. 1003"].sort());
});

it.each(["incremental", "purge", "reset"] as const)(
  "comes to its end in a run of %s when a work order is for a place and a customer that the org hasn't got yet",
  async (type) => {
    device.answers["CHECKEXTERNAL"] = '[{"Installed":"true"}]';
    // Ids with _local_ were given by the device, so the org can't find a record by them. The run
    // has to get by without these two.
    device.answers["DATAACCESSAPI"] = workOrder("ZAVAZ__Site__c:a0S_local_1_1", "ZAVAZ__Company__c:001_local_1_1");
    expect(await device.sync({ type })).toMatchObject({ type: "complete" });
  },
);

it.each<{ what: string; type?: SyncType; IBs?: string[]; order?: string; on: string }>([
  { what: "products", on: "FROM Product2" },
  { what: "places of work orders", order: workOrderAt(HALL), on: "SELECT Id, ZAVAZ__Parent__c FROM" },
  {
    what: "customers' places",
    IBs: [],
    order: workOrder("ZAVAZ__Company__c:001000000000001AAA"),
    on: "WHERE ZAVAZ__Account__c",
  },
  { what: "records for Ferrodesk", type: "insert_local_records", on: "Gearlens" },
])("asks nobody if the connection breaks while a sync that nobody here has started exchanges $what", async (run) => {
  const { type = "incremental", IBs = [MACHINE], order = workOrder(), on } = run;
  const machine = "a0I_local_1_1";
  // This run has to succeed, so the connection is cut only afterwards. IBs decides whether the
  // device holds MACHINE or, with an empty list, no machine that was asked for.
  await device.sync({ type: "reset", IBs });
  device.answers["CHECKEXTERNAL"] = '[{"Installed":"true"}]';
  device.answers["DATAACCESSAPI"] = order;
  const values = { Id: machine, Name: "Fan" };
  // A run for Ferrodesk sends new records, so it needs one that waits. The incremental run reaches
  // its request without any.
  if (type !== "incremental")
    await SyncData.writeRecords([{ objectName: "ZAVAZ__Installed_Product__c", operation: "insert", values }]);
  // isAutomatic is true only for the incremental run. The one for Ferrodesk must ask nobody
  // either, because SyncRun takes this from its type.
  const asked = { type, recordIds: [machine], isAutomatic: type === "incremental" };
  org.switches.mishaps = [{ kind: "cut", on }];
  expect(await device.sync(asked)).toMatchObject({ type: "canceled" });
  expect(device.questions).toEqual([]);
  org.switches.mishaps = [];
  // The same order succeeds once the connection is back, so the run that broke off has left
  // nothing behind that stands in its way.
  expect(await device.sync(asked)).toMatchObject({ type: "complete" });
});

it("leaves unsent work within its machine when a first sync brings another one", async () => {
  const [part] = device.read<{ Id: string }>("SELECT Id FROM ZAVAZ__Installed_Product__c WHERE Name = 'Seal Kit'");
  rename(part!.Id, "Typed here");
  await device.sync({ type: "initial", IBs: [OTHER] });
  // Only the seal kit was edited and only OTHER was asked for, yet the whole machine above the
  // part is brought too. Otherwise the unsent part would be left without the machine to which it
  // belongs.
  expect(machines()).toEqual(["Dosing Pump No. 2001", "FM-20 No. 1001", "FM-20 No. 1003", "Typed here"]);
});

it("takes back in Ferrodesk what a reset discards, and unlocks it", async () => {
  // Two edits of one record, so that the first typed name isn't taken for the original one.
  // Ferrodesk has to get back what stood there before both.
  for (const Name of ["Typed", "Typed here"]) {
    const values = { Id: MACHINE, Name };
    await SyncData.writeRecords([{ objectName: "ZAVAZ__Installed_Product__c", operation: "update", values }]);
  }
  // Lets the work that the edits have started come to its end before the requests are recorded.
  await device.comeToRest();
  device.answers["CHECKEXTERNAL"] = '[{"Installed":"true"}]';
  const requests = vi.spyOn(Facade, "createDataAccessAPIRequest");
  const execute = vi.fn(async (_: DataAccess) => ({ data: "" }));
  requests.mockReturnValue({ execute } as never);
  await device.sync({ type: "reset", IBs: [OTHER] });
  requests.mockRestore();
  // Each call has one argument, so flat turns the list of argument lists into a list of requests.
  // Those that only read are left out.
  const changes = execute.mock.calls.flat().filter(({ method }) => method !== "SELECT");
  // The old value goes back before the lock is released. As the lengths of the lists are compared
  // too, there must be one update for the two edits.
  expect(changes).toMatchObject([
    { method: "UPDATE", fields: [{ name: "Name", value: "FM-20 No. 1001" }], criteria: [{ value: MACHINE }] },
    { method: "CLEARLOCKS", recordIds: [MACHINE] },
  ]);
});

describe("a purge", () => {
  // Runs after the outer beforeEach, so the device holds five machines: the three from the start
  // and the two fetched here.
  beforeEach(async () => {
    await device.sync({ type: "ib", IBs: [OTHER, "a0I000000000004EAA"] });
    device.answers["CHECKEXTERNAL"] = '[{"Installed":"true"}]';
  });

  it("leaves the machines of the technician's work orders, and those with unsent changes", async () => {
    rename(OTHER, "Typed here");
    device.answers["DATAACCESSAPI"] = workOrderAt(HALL);
    const end = await device.sync({ type: "purge" });
    expect(end.type).toBe("complete");
    // The hall keeps MACHINE and its parts, and the unsent name keeps OTHER. Of the five, only the
    // machine that has neither reason is gone.
    expect(machines()).toEqual(["Dosing Pump No. 2001", "FM-20 No. 1001", "Seal Kit", "Typed here"]);
    expect(names("Account")).toEqual(["Harbour Clinic", "Northfield Dairy"]);
  });

  it.each([
    ["refuses", '["Response Code : 0"]'],
    ["breaks off", workOrderAt(HALL).replace("]]", "")],
  ])("deletes nothing when Ferrodesk %s", async (_, reply) => {
    device.answers["DATAACCESSAPI"] = reply;
    expect((await device.sync({ type: "purge" })).type).toBe("canceled");
    expect(machines()).toHaveLength(5);
  });
});

it("keeps what waits in a field that the office hides while it shows another one", async () => {
  const before = hide(["ZAVAZ__Status__c"]);
  await device.sync({ type: "reset", IBs: [MACHINE] });
  before.mockRestore();
  const values = { Id: MACHINE, ZAVAZ__Wear__c: "12" };
  await SyncData.writeRecords([{ objectName: "ZAVAZ__Installed_Product__c", operation: "update", values }]);
  // Between the two configuration syncs, one field appears and the other disappears. Bringing the
  // values of the status mustn't overwrite the wear that can't be sent at the moment.
  const hiding = hide(["ZAVAZ__Wear__c"]);
  await device.sync({ type: "config" });
  hiding.mockRestore();
  await device.sync({ type: "config" });
  const wear = `SELECT ZAVAZ__Wear__c AS wear FROM ZAVAZ__Installed_Product__c WHERE Id = '${MACHINE}'`;
  // Typed as the text "12" but read as the number 12, since the column holds numbers.
  expect(device.read(wear)).toEqual([{ wear: 12 }]);
  org.happen("everything begins anew");
});

it("ends when the technician gives up waiting, tells so once, and can begin anew", async () => {
  device.isConnected = false;
  const heard = device.heard.length;
  await device.sync({ type: "reset", IBs: [OTHER] });
  // Waits for whatever the run still does after its end, so that a second report would be counted
  // as well.
  await device.comeToRest();
  // Giving up is told as canceled alone: the service reports no error for a request that the
  // technician has canceled.
  expect(device.heard.slice(heard).filter(({ type }) => type === "canceled" || type === "error")).toHaveLength(1);
  expect([machines().length, device.questions]).toEqual([3, ["Connection Error"]]);
  device.isConnected = true;
  await device.sync({ type: "reset", IBs: [OTHER] });
  expect(machines()).toEqual(["FM-20 No. 1003"]);
});

it("says what went wrong when the technician has left the field", async () => {
  const [left, showQuickMessage] = [new Deferred(), vi.fn()];
  Object.assign(explorer(), { workEnds: () => left, showQuickMessage });
  // Without this time an incremental sync can't tell what is new, so it fails with a message that
  // the technician should see.
  device.run("DELETE FROM ClientCache WHERE Key = 'LastDataSyncTime'");
  await device.sync({ type: "incremental" });
  // The message has to wait until workEnds is fulfilled, which happens only with the resolve
  // below.
  expect(showQuickMessage).not.toHaveBeenCalled();
  left.resolve();
  await vi.waitFor(() => expect(showQuickMessage).toHaveBeenCalledWith("error", expect.stringContaining("first data")));
});

it("goes on where it stopped when the connection is back", async () => {
  device.choice = "onRetry";
  device.isConnected = false;
  const end = device.sync({ type: "ib", IBs: [OTHER] });
  // The network comes back only after the technician has been asked, so the run really has to
  // continue from a failed request.
  while (device.questions.length === 0) await new Promise((pass) => setTimeout(pass, 5));
  device.isConnected = true;
  expect((await end).type).toBe("complete");
});

// An incremental sync has no steps to show, so it can wait behind another run or let another one
// wait. ib and config both show steps, so config is ignored while ib is running.
it.each<[asked: SyncType[], run: SyncType[]]>([
  [
    ["ib", "incremental", "config"],
    ["ib", "incremental"],
  ],
  [
    ["incremental", "config"],
    ["incremental", "config"],
  ],
])("runs one sync after the other when asked for %s", async (asked, run) => {
  const heard = device.heard.length;
  // All are started without a pause, so each one after the first finds a run that is still active.
  for (const type of asked) device.service.start({ type });
  await device.comeToRest();
  const ends = device.heard.slice(heard).filter(({ type }) => type === "complete");
  expect(ends.map(({ syncType }) => syncType)).toEqual(run);
});

it.each(["ib", "initial", "purge"] as const)(
  "has the old data or the new, whenever the power goes in a run of %s",
  async (type) => {
    await device.sync({ type: "ib", IBs: ["a0I000000000004EAA"] });
    rename("a0I000000000002EAA", "Typed here");
    const before = contents();
    const states = new Set<string>();
    // Each round lets the run make three more requests than the last, 1, 4, 7 and so on, before
    // the power goes. This ends when the device has been seen in a second state or a run has
    // finished.
    for (let requests = 1; states.size < 2; requests += 3) {
      device.requestsLeft = requests;
      device.service.start({ type, IBs: [OTHER] });
      await device.comeToRest();
      // If requests are left over, the run has come to its end by itself and more of them would
      // change nothing.
      const isOver = device.requestsLeft > 0;
      await device.losePower();
      device.restart();
      states.add(contents());
      expect(names("ZAVAZ__Installed_Product__c")).toContain("Typed here");
      if (isOver) break;
    }
    await device.sync({ type, IBs: [OTHER] });
    // A set keeps the order of insertion, so the first state must be the old data. The second must
    // equal the result of a full run; one that was stored by halves would be the second state and
    // differ from it.
    expect([...states]).toEqual([before, contents()]);
  },
);

function names(table: string): unknown[] {
  return device.read(`SELECT Name FROM ${table} ORDER BY Name`).map(({ Name }) => Name);
}

function machines(): unknown[] {
  return names("ZAVAZ__Installed_Product__c");
}

/** An answer of Ferrodesk. */
function workOrder(...values: string[]): string {
  // Ferrodesk's output is JSON within a string of JSON, hence the two calls. Values "A:1" and
  // "B:2" give the output [["A:1","B:2"]], one row with two columns, and no values give an empty
  // row.
  return JSON.stringify(["Response Code : 1", `Output : ${JSON.stringify([values])}`]);
}

function workOrderAt(place: string): string {
  return workOrder(`ZAVAZ__Site__c:${place}`);
}

/**
 * Changes the row and the log directly. Without the entry in the log the new name wouldn't count
 * as unsent, and a sync could replace it with the org's.
 */
function rename(id: string, name: string): void {
  device.run(`UPDATE ZAVAZ__Installed_Product__c SET Name = '${name}' WHERE Id = '${id}'`);
  device.run(
    `INSERT INTO ClientSyncLog (Id, ObjectName, Operation) VALUES ('${id}', 'ZAVAZ__Installed_Product__c', 'update')`,
  );
}

/** Everything on the device, except the times of syncs and what an interrupted run has left for the next one. */
function contents(): string {
  const tables = device.read<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'TEMP%' AND name <> 'ClientCache' ORDER BY name",
  );
  // Rows are compared as sorted text, so only their content counts and not the order in which a
  // run has stored them.
  const rowsOf = (table: string) => device.read(`SELECT * FROM ${table}`).map((row) => JSON.stringify(row));
  return tables.map(({ name }) => [name, ...rowsOf(name).sort()].join("\n")).join("\n");
}
