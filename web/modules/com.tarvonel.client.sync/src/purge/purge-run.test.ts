/*
 * Runs a purge on a working device against an org that is started anew for each test, then checks
 * which ids are left in the device's tables. The setup dates all accounts and orders to 2020, so
 * age alone would condemn them. A test may add rows or change the server's answers before it
 * passes STEPS to `device.sync`. What survives shows what the purge spares: records that the
 * server lists, that are open, or that another kept record needs.
 */
import { afterEach, beforeEach, expect, it, onTestFinished } from "vitest";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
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
/**
 * The four questions form one entry ahead of the select and the deletion, because what the server
 * answers decides what may go. Tests pass a copy of the outer list, but the inner lists are
 * shared.
 */
const STEPS = [QUESTIONS, ["SyncCleanUpSelect"], ["DataPurge"]];

let org: Org;
let device: WorkingDevice;

beforeEach(async () => {
  org = await startOrg();
  device = await WorkingDevice.startAtNewOrg(org);
  device.device.run(insertInto("MobileDeviceSettings", { setting_id: "PURGE_REC_OLDER_THAN", value: "30" }));
  device.device.run(insertInto("Account", { Id: "001000000000999AAA", Name: "Of former days" }));
  // Without a WHERE this ages every row of both tables. It has to follow the insert above, so that
  // account 999, which only the device has, is old as well.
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
  // Account 999 is the one row that must go; the others are just as old, but the server lists
  // them.
  expect(idsIn("Account")).toEqual(accounts.filter((id) => !id.includes("999")));
  expect(idsIn(ORDER)).toEqual(orders);
});

it("keeps it also where the server names it by short ids", async () => {
  const { technician } = device.device;
  const { post } = technician;
  technician.post = async (path, body, headers) => {
    const answer = await post<never>(path, body, headers);
    // Shortens ids at any depth by treating the whole answer as text: `a0W000000000091EAA` becomes
    // `a0W000000000091`. The word boundaries keep longer words from being cut.
    const shortened = JSON.stringify(answer.body).replace(/\b(\w{15})[A-Z\d]{3}\b/g, "$1");
    return { ...answer, body: JSON.parse(shortened) as never };
  };
  const [accounts, orders] = [idsIn("Account"), idsIn(ORDER)];
  expect(await device.sync([...STEPS], "PURGE")).toBe(true);
  expect(idsIn("Account")).toEqual(accounts.filter((id) => !id.includes("999")));
  expect(idsIn(ORDER)).toEqual(orders);
});

it("takes an order that was fetched on demand with its lines, or leaves both, as while its page is open", async () => {
  const LastModifiedDate = "2020-01-01 08:00:00";
  const [old, young, open] = ["a0W000000000998AAA", "a0W000000000999AAA", "a0W000000000997AAA"];
  for (const Id of [old, open]) device.device.run(insertInto<string>(ORDER, { Id, LastModifiedDate }));
  SyncData.addOpenRecords("page", [open]);
  // The open records are held in an imported object that outlives this test's device, so they are
  // removed even if an expectation fails.
  onTestFinished(() => SyncData.removeOpenRecords("page"));
  device.device.run(insertInto<string>(ORDER, { Id: young, LastModifiedDate: new Date().toISOString().slice(0, 10) }));
  // the office has put contacts on the order's page, too, and orders on that of a case
  const OWN = "Contact";
  device.device.run(`INSERT INTO SFProcessComponent (process_id, component_type, object_name, parent_column, layout_id)
    VALUES ('visit', 'TARGET', '${ORDER}', '', ''), ('visit', 'TARGETCHILD', '${OWN}', 'AccountId', 'people'),
      ('case', 'TARGET', 'Case', '', ''), ('case', 'TARGETCHILD', '${ORDER}', 'ZAVAZ__Case__c', 'orders')`);
  for (const order of [old, young, open]) {
    // Lines and contacts are dated 2020 even for the young order, so only their order can save
    // them. Their ids derive from it: `a0W000000000999AAA` gives `a0L000000000999AAA` and
    // `a0C000000000999AAA`.
    device.device.run(insertInto<string>(LINE, { Id: order.replace("W", "L"), [ORDER]: order, LastModifiedDate }));
    device.device.run(insertInto<string>(OWN, { Id: order.replace("W", "C"), AccountId: order, LastModifiedDate }));
  }
  await device.sync([...STEPS], "PURGE");
  const left = [open, young].flatMap((order) => [order, order.replace("W", "L"), order.replace("W", "C")]);
  // Two surviving orders with a line and a contact each make 6 ids. The pattern ignores rows that
  // the org brought along, so the length proves that nothing of the old order is left; the next
  // check tells which six remain.
  expect([ORDER, LINE, OWN].flatMap(idsIn).filter((id) => /99[789]AAA/.test(id))).toHaveLength(left.length);
  expect([ORDER, LINE, OWN].flatMap(idsIn)).toEqual(expect.arrayContaining(left));
});

it("keeps what covers an order as long as the order itself, which would be charged in full without it", async () => {
  const [HISTORY, WARRANTY, CONTRACT, PRICE] = [
    "Entitlement_History",
    "Warranty",
    "Service_Contract",
    "Parts_Pricing",
  ].map((name) => `ZAVAZ__${name}__c`) as [string, string, string, string];
  // Maps each table to the columns that refer to others. The order of the keys is also the order
  // of the ids expected at the end.
  const columns = {
    [HISTORY]: [ORDER, WARRANTY, CONTRACT],
    [WARRANTY]: [],
    [CONTRACT]: [],
    [PRICE]: [CONTRACT],
  };
  for (const [table, references] of Object.entries(columns)) {
    device.device.run(`CREATE TABLE ${table} (${["Id", "LastModifiedDate", ...references].join(", ")})`);
    device.device.run(insertInto("SFObjectDescribe", { object_name: table, object_describe: "{}", label: table }));
  }
  const OLD = "2020-01-01 08:00:00";
  for (const [name, LastModifiedDate] of [
    ["gone", OLD],
    ["here", new Date().toISOString().slice(0, 10)],
  ] as const) {
    // The references are spread last, so a date among them replaces OLD. Only the order makes use
    // of that: everything that covers the order called "here" is old and survives through it
    // alone.
    const add = (table: string, Id: string, references = {}) =>
      device.device.run(insertInto<string>(table, { Id: `${Id} ${name}`, LastModifiedDate: OLD, ...references }));
    add(ORDER, "order", { LastModifiedDate });
    add(WARRANTY, "warranty");
    add(CONTRACT, "contract");
    add(PRICE, "price", { [CONTRACT]: `contract ${name}` });
    add(HISTORY, "by warranty", { [ORDER]: `order ${name}`, [WARRANTY]: `warranty ${name}`, [CONTRACT]: "" });
    add(HISTORY, "by contract", { [ORDER]: `order ${name}`, [WARRANTY]: "", [CONTRACT]: `contract ${name}` });
  }
  // a contract or its terms go only when nothing needs them any more, which takes several purges
  for (let purges = 0; purges < 3; purges++) await device.sync([...STEPS], "PURGE");
  expect(Object.keys(columns).flatMap(idsIn)).toEqual([
    "by warranty here",
    "by contract here",
    "warranty here",
    "contract here",
    "price here",
  ]);
});

it("keeps a manual for the other machines that it helps with", async () => {
  const [product] = device.read<{ Name: string }>("SELECT Name FROM Product2 LIMIT 1");
  const manual = { Name: "Manual", Type: "pdf", online: "false", parentId: "01t000000000999AAA" };
  device.device.run("INSERT INTO Product2 (Id, Name) VALUES ('01t000000000998AAA', 'Ölpumpe')");
  // The manuals' parent, product 999, is not added here, so the keywords have to save them.
  // "ölpumpe" must match "Ölpumpe", which takes a comparison that ignores case beyond ASCII, and
  // one Id contains a comma itself.
  const keywords = { helps: `old, ${product!.Name}`, "helps, too": "old, ölpumpe", idle: "old" };
  for (const [Id, Keywords] of Object.entries(keywords)) {
    device.device.run(insertInto<string>("Product_Troubleshoot_Documents", { Id, Keywords, ...manual }));
  }
  await device.sync([...STEPS], "PURGE");
  expect(idsIn("Product_Troubleshoot_Documents")).toEqual(["helps", "helps, too"]);
});

it("keeps the manual of a machine that is to be repaired where devices hold no machines among their products", async () => {
  const machine = "ZAVAZ__Product__c";
  const [order] = device.read<{ Id: string }>(`SELECT ${machine} AS Id FROM ${ORDER} WHERE ${machine} <> '' LIMIT 1`);
  // With the product gone and no keywords, the order's own machine column is the last link to the
  // manual.
  device.device.run(`DELETE FROM Product2 WHERE Id = '${order!.Id}'`);
  const manual = { Id: "manual", Name: "Manual", Keywords: "", online: "false", parentId: order!.Id };
  device.device.run(insertInto<string>("Product_Troubleshoot_Documents", manual));
  await device.sync([...STEPS], "PURGE");
  expect(idsIn("Product_Troubleshoot_Documents")).toEqual(["manual"]);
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
    // The quotes make the whole event name match. Requests for other events keep their real
    // answers.
    if (!ASKED.some((event) => String(body).includes(`"${event}"`))) return answer;
    // A successful answer that lists no records, unlike the missing answer in the test before:
    // here the purge may go on, and every account goes, since all are old and none is listed.
    const nothing = { success: true, valueMap: [{ key: "LAST_SYNC", value: "2026-01-01 08:00:00" }] };
    return { ...answer, body: nothing as never };
  };
  expect(await device.sync([...STEPS], "PURGE")).toBe(true);
  expect(idsIn("Account")).toEqual([]);
});
