import { afterAll, beforeEach, describe, expect, it, vi } from "vitest";
import { packageName } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { Http } from "#modules/com.tarvonel.client.asterwell.offline.model/src/http";
import type { SyncType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/sync-data";
import { type Org, startOrg } from "#org/org";
import { ExplorerDevice } from "./testing/explorer-device.ts";

const MACHINE = "a0I000000000001EAA";
const OTHER = "a0I000000000006EAA";
const HALL = "a0S000000000002EAA";

let org: Org;
let device: ExplorerDevice;

beforeEach(async () => {
  org ??= await startOrg();
  org.switches.pageSize = 1; // no answer comes whole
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
  expect(device.heard.filter(({ type }) => type === "step")).toHaveLength(device.service.totalStepCount);
  const tables = ["ZAVAZ__Site__c", "Product2", "Account", "RecordName"];
  expect([machines(), ...tables.map(names)]).toEqual([
    ["Dosing Pump No. 2001", "FM-20 No. 1001", "Seal Kit"],
    ["Filling Hall", "Northfield Plant"],
    ["Dosing Pump P-4", "Filling Machine FM-20", "Seal Kit SK-1"],
    ["Northfield Dairy"],
    ["Component", "Erik Lund", "Machine"],
  ]);
});

it.each(["ZAVAZ__Sub_Location__c", "Product2"])("works without %s for whom the office denies them", async (hidden) => {
  const withPlace = "a0I000000000005EAA";
  org.switches.mishaps = [`${hidden}/describe`, `FROM ${hidden}`].map((on) => ({ kind: "forbidden", on }));
  const types: SyncType[] = ["incremental", "initial", "config", "ib"];
  for (const type of types) {
    const values = { Id: HALL, ZAVAZ__City__c: `Before ${type}` };
    await SyncData.writeRecords([{ objectName: "ZAVAZ__Site__c", operation: "update", values }]);
    expect(await device.sync({ type, IBs: [withPlace] })).toMatchObject({ type: "complete" });
  }
  org.switches.mishaps = [];
  expect(device.questions).toEqual([]);
  expect(machines()).toEqual(["Control Panel No. 3001"]);
});

it("works without the fields that say what a machine belongs to, whose it is, what it is and what its plan is", async () => {
  const findTopmost = async () => (await ask("ASTERWELL.FIND_BY_IB", { fields: ["Name"] })).data;
  const topmost = await findTopmost();
  const fields = ["Top_Level__c", "Sub_Location__c", "Company__c", "Account__c", "Product__c", "GearlensTemplate__c"];
  const hidden = fields.map(packageName);
  org.switches.mishaps = [{ kind: "forbidden", on: hidden[0]! }];
  expect(await findTopmost()).toEqual(topmost);
  const { doGet } = Http.prototype;
  const asking = vi.spyOn(Http.prototype, "doGet").mockImplementation(async function (this: Http, ...question) {
    const answer = (await doGet.apply(this, question)) as { fields?: { name: string }[] };
    return { ...answer, fields: answer.fields?.filter(({ name }) => !hidden.includes(name)) };
  } as typeof doGet);
  for (const type of ["reset", "incremental"] as const) {
    expect(await device.sync({ type, IBs: [MACHINE] })).toMatchObject({ type: "complete" });
    const edit = { Id: MACHINE, Name: `After ${type}` };
    await SyncData.writeRecords([{ objectName: "ZAVAZ__Installed_Product__c", operation: "update", values: edit }]);
  }
  asking.mockRestore();
  org.switches.mishaps = [];
  expect(machines()).toEqual(["After incremental", "Dosing Pump No. 2001", "Seal Kit"]);
  expect(device.questions).toEqual([]);
});

it("fetches another machine with its plan, and leaves what the technician has typed, and all in its place", async () => {
  const inTable = () => device.read("SELECT Id FROM ZAVAZ__Installed_Product__c ORDER BY rowid");
  const before = inTable();
  rename(MACHINE, "Typed here");
  const end = await device.sync({ type: "ib", IBs: [MACHINE, OTHER] });
  expect(end).toEqual({ type: "complete", syncType: "ib", msg: "Sync completed" });
  expect(machines()).toEqual(["Dosing Pump No. 2001", "FM-20 No. 1003", "Seal Kit", "Typed here"]);
  expect(inTable()).toEqual([...before, { Id: OTHER }]);
  const [plan] = device.read<{ Value: string }>("SELECT Value FROM Configuration WHERE Type = 'template'");
  expect(JSON.parse(plan!.Value).template.product.productIcon).toBe("pump.png");
});

it("keeps the unsent work of a technician whom the office has given another user name", async () => {
  Object.assign(device.answers["LOGININFO"]!, { IdentityURL: "https://login.example/id/00D1/0051" });
  await device.sync({ type: "ib", IBs: [MACHINE] });
  rename(MACHINE, "Typed here");
  Object.assign(device.answers["LOGININFO"]!, { UserName: "erik@demo.example" });
  expect(await device.service.hasUserChanged()).toBe(false);
  await device.sync({ type: "initial", IBs: [OTHER] });
  expect(machines()).toContain("Typed here");
});

it("makes room for a field that the office has added, and keeps the state of the screen", async () => {
  device.run("INSERT INTO Configuration (Type, `Key`, Value) VALUES ('state', '', '{}')");
  org.happen("the configuration changes");
  await device.sync({ type: "config" });
  expect(device.read("SELECT Type FROM Configuration ORDER BY Type")).toEqual([{ Type: "state" }, { Type: "user" }]);
  expect((await device.sync({ type: "ib", IBs: [OTHER] })).type).toBe("complete");
  expect(machines()).toHaveLength(4);
  org.happen("everything begins anew");
});

it("brings what stands in a field that the technician may see from now on, and leaves the rest as it is", async () => {
  const read = () => device.read("SELECT Name, ZAVAZ__Status__c, ZAVAZ__Company__c FROM ZAVAZ__Installed_Product__c");
  rename(MACHINE, "Typed here");
  const before = read();
  for (const field of ["Status__c", "Company__c"])
    device.run(`ALTER TABLE ZAVAZ__Installed_Product__c DROP COLUMN ZAVAZ__${field}`);
  await device.sync({ type: "config" });
  expect(read()).toEqual(before);
  expect(device.read("SELECT name FROM sqlite_master WHERE name LIKE 'TEMP%'")).toEqual([]);
});

it("brings the plans of its machines anew with the configuration", async () => {
  await device.sync({ type: "ib", IBs: [OTHER] });
  const readPlans = () => device.read("SELECT * FROM Configuration WHERE Type = 'template'").map(({ Value }) => Value);
  const plans = readPlans();
  device.run(`UPDATE Configuration SET Value = '{"sfdcId":"' || \`Key\` || '"}' WHERE Type = 'template'`);
  await device.sync({ type: "config" });
  expect(readPlans()).toEqual(plans);
});

it("brings a machine of a new work order with all its parts, however old they are", async () => {
  await device.sync({ type: "reset", IBs: [OTHER] });
  device.answers["CHECKEXTERNAL"] = '[{"Installed":"true"}]';
  device.answers["DATAACCESSAPI"] = workOrderAt(HALL);
  await device.sync({ type: "incremental" });
  const atHall = ["Control Panel No. 3001", "Dosing Pump No. 2001", "FM-20 No. 1001", "Seal Kit"];
  expect(machines()).toEqual([...atHall, "FM-20 No. 1003"].sort());
});

describe("a purge", () => {
  beforeEach(async () => {
    await device.sync({ type: "ib", IBs: [OTHER, "a0I000000000004EAA"] });
    device.answers["CHECKEXTERNAL"] = '[{"Installed":"true"}]';
  });

  it("leaves the machines of the technician's work orders, and those with unsent changes", async () => {
    rename(OTHER, "Typed here");
    device.answers["DATAACCESSAPI"] = workOrderAt(HALL);
    const end = await device.sync({ type: "purge" });
    expect(end.type).toBe("complete");
    expect(machines()).toEqual(["Dosing Pump No. 2001", "FM-20 No. 1001", "Seal Kit", "Typed here"]);
    expect(names("Account")).toEqual(["Harbour Clinic", "Northfield Dairy"]);
  });

  it.each([
    ["refuses", '["Response Code : 0"]'],
    ["breaks off", workOrderAt(HALL).replace("]]", "")],
  ])("deletes nothing when the other application %s", async (_, reply) => {
    device.answers["DATAACCESSAPI"] = reply;
    expect((await device.sync({ type: "purge" })).type).toBe("canceled");
    expect(machines()).toHaveLength(5);
  });
});

it("ends when the technician gives up waiting, tells so once, and can begin anew", async () => {
  device.isConnected = false;
  const heard = device.heard.length;
  await device.sync({ type: "reset", IBs: [OTHER] });
  await device.comeToRest();
  expect(device.heard.slice(heard).filter(({ type }) => type === "canceled" || type === "error")).toHaveLength(1);
  expect([machines().length, device.questions]).toEqual([3, ["Connection Error"]]);
  device.isConnected = true;
  await device.sync({ type: "reset", IBs: [OTHER] });
  expect(machines()).toEqual(["FM-20 No. 1003"]);
});

it("goes on where it stopped when the connection is back", async () => {
  device.choice = "onRetry";
  device.isConnected = false;
  const end = device.sync({ type: "ib", IBs: [OTHER] });
  while (device.questions.length === 0) await new Promise((pass) => setTimeout(pass, 5));
  device.isConnected = true;
  expect((await end).type).toBe("complete");
});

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
    for (let requests = 1; states.size < 2; requests += 3) {
      device.requestsLeft = requests;
      device.service.start({ type, IBs: [OTHER] });
      await device.comeToRest();
      const isOver = device.requestsLeft > 0;
      await device.losePower();
      device.restart();
      states.add(contents());
      expect(names("ZAVAZ__Installed_Product__c")).toContain("Typed here");
      if (isOver) break;
    }
    await device.sync({ type, IBs: [OTHER] });
    expect([...states]).toEqual([before, contents()]);
  },
);

function names(table: string): unknown[] {
  return device.read(`SELECT Name FROM ${table} ORDER BY Name`).map(({ Name }) => Name);
}

function machines(): unknown[] {
  return names("ZAVAZ__Installed_Product__c");
}

/** What the other application answers. */
function workOrderAt(place: string): string {
  return JSON.stringify(["Response Code : 1", `Output : ${JSON.stringify([[`ZAVAZ__Site__c:${place}`]])}`]);
}

function rename(id: string, name: string): void {
  device.run(`UPDATE ZAVAZ__Installed_Product__c SET Name = '${name}' WHERE Id = '${id}'`);
  device.run(
    `INSERT INTO ClientSyncLog (Id, ObjectName, Operation) VALUES ('${id}', 'ZAVAZ__Installed_Product__c', 'update')`,
  );
}

/** All that the device knows, but for the times of syncs, and what a run that was broken off has left for the next. */
function contents(): string {
  const tables = device.read<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'TEMP%' AND name <> 'ClientCache' ORDER BY name",
  );
  const rowsOf = (table: string) => device.read(`SELECT * FROM ${table}`).map((row) => JSON.stringify(row));
  return tables.map(({ name }) => [name, ...rowsOf(name).sort()].join("\n")).join("\n");
}
