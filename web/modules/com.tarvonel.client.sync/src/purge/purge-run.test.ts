import { afterEach, beforeEach, expect, it } from "vitest";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Org, startOrg } from "#org/org";
import { LINE, ORDER, WorkingDevice } from "../upload/testing/working-device.ts";
import "../upload.ts";
import "../purge.ts";

const QUESTIONS = [
  "SyncGetEventsPurge",
  "SyncGetDownloadCriteriaPurge",
  "SyncGetAdvDownloadCriteriaPurge",
  "SyncGetPriceDataPurge",
];
const STEPS = [QUESTIONS, ["SyncCleanUpSelect"], ["DataPurge"]];

let org: Org;
let device: WorkingDevice;

beforeEach(async () => {
  org = await startOrg();
  device = await WorkingDevice.start(org);
  device.device.run(insertInto("MobileDeviceSettings", { setting_id: "PURGE_REC_OLDER_THAN", value: "30" }));
  device.device.run(insertInto("Account", { Id: "001000000000999AAA", Name: "Of former days" }));
  for (const table of ["Account", ORDER])
    device.device.run(`UPDATE ${table} SET LastModifiedDate = '2020-01-01 08:00:00'`);
});
afterEach(async () => {
  device.stop();
  await org.stop();
});

const idsIn = (table: string) => device.read<{ Id: string }>(`SELECT Id FROM ${table}`).map(({ Id }) => Id);

it("keeps what the server still lists, however old it is", async () => {
  const [accounts, orders] = [idsIn("Account"), idsIn(ORDER)];
  expect(await device.sync([...STEPS], "PURGE")).toBe(true);
  expect(idsIn("Account")).toEqual(accounts.filter((id) => !id.includes("999")));
  expect(idsIn(ORDER)).toEqual(orders);
});

it("keeps it also where the server names it by short ids", async () => {
  const { technician } = device.device;
  const { post } = technician;
  technician.post = async (path, body, headers) => {
    const answer = await post<never>(path, body, headers);
    const shortened = JSON.stringify(answer.body).replace(/\b(\w{15})[A-Z\d]{3}\b/g, "$1");
    return { ...answer, body: JSON.parse(shortened) as never };
  };
  const [accounts, orders] = [idsIn("Account"), idsIn(ORDER)];
  expect(await device.sync([...STEPS], "PURGE")).toBe(true);
  expect(idsIn("Account")).toEqual(accounts.filter((id) => !id.includes("999")));
  expect(idsIn(ORDER)).toEqual(orders);
});

it("takes an order that was fetched on demand with its lines, or leaves both", async () => {
  const LastModifiedDate = "2020-01-01 08:00:00";
  const [old, young] = ["a0W000000000998AAA", "a0W000000000999AAA"];
  device.device.run(insertInto<string>(ORDER, { Id: old, LastModifiedDate }));
  device.device.run(insertInto<string>(ORDER, { Id: young, LastModifiedDate: new Date().toISOString().slice(0, 10) }));
  // the office has put contacts on the order's page, too, and orders on that of a case
  const OWN = "Contact";
  device.device.run(`INSERT INTO SFProcessComponent (process_id, component_type, object_name, parent_column, layout_id)
    VALUES ('visit', 'TARGET', '${ORDER}', '', ''), ('visit', 'TARGETCHILD', '${OWN}', 'AccountId', 'people'),
      ('case', 'TARGET', 'Case', '', ''), ('case', 'TARGETCHILD', '${ORDER}', 'ZAVAZ__Case__c', 'orders')`);
  for (const order of [old, young]) {
    device.device.run(insertInto<string>(LINE, { Id: order.replace("W", "L"), [ORDER]: order, LastModifiedDate }));
    device.device.run(insertInto<string>(OWN, { Id: order.replace("W", "C"), AccountId: order, LastModifiedDate }));
  }
  await device.sync([...STEPS], "PURGE");
  expect([ORDER, LINE, OWN].flatMap(idsIn).filter((id) => /99[89]AAA/.test(id))).toEqual([
    young,
    young.replace("W", "L"),
    young.replace("W", "C"),
  ]);
});

it("keeps a manual for the other machines that it helps with", async () => {
  const [product] = device.read<{ Name: string }>("SELECT Name FROM Product2 LIMIT 1");
  const manual = { Name: "Manual", Type: "pdf", online: "false", parentId: "01t000000000999AAA" };
  for (const [Id, Keywords] of Object.entries({ helps: `old, ${product!.Name}`, idle: "old" })) {
    device.device.run(insertInto<string>("Product_Troubleshoot_Documents", { Id, Keywords, ...manual }));
  }
  await device.sync([...STEPS], "PURGE");
  expect(idsIn("Product_Troubleshoot_Documents")).toEqual(["helps"]);
});

const ASKED = ["EVENT_SYNC", "GET_UPDATE", "DOWNLOAD_CREITERIA_SYNC", "ADV_DOWNLOAD_CRITERIA", "PRICE_CALC_DATA"];

it.each(ASKED)("deletes nothing when the server has nothing to say to %s", async (on) => {
  org.switches.mishaps = [{ kind: "nothing to say", on }];
  const accounts = idsIn("Account");
  expect(await device.sync([...STEPS], "PURGE")).toBe(false);
  expect(idsIn("Account")).toEqual(accounts);
});

it("does its work also where the office has set up no criteria and no prices, and nobody has appointments", async () => {
  const { technician } = device.device;
  const { post } = technician;
  technician.post = async (path, body, headers) => {
    const answer = await post<never>(path, body, headers);
    if (!ASKED.some((event) => String(body).includes(`"${event}"`))) return answer;
    const nothing = { success: true, valueMap: [{ key: "LAST_SYNC", value: "2026-01-01 08:00:00" }] };
    return { ...answer, body: nothing as never };
  };
  expect(await device.sync([...STEPS], "PURGE")).toBe(true);
  expect(idsIn("Account")).toEqual([]);
});
