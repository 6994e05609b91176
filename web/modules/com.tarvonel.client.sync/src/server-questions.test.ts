/*
 * Puts single questions to a test org through the sync manager and the plugin methods, and checks
 * both the answers and what ends up in the device's tables. One org and one device serve all
 * tests, which therefore run in order on what earlier ones left behind: rows, page set-ups,
 * dropped tables. Most downloads follow one pattern: register in SFProcessComponent what the
 * office has put on a page, fetch the record, then read the tables. A test that moves or is run
 * alone may lack the state it builds on.
 */
import { beforeAll, expect, it, vi } from "vitest";
import { Deferred } from "#lib/utils";
import { readRecord } from "./server-questions/search-result.ts";
import { pluginMethods } from "./server-questions.ts";
import { Office } from "./testing/office.ts";
import { startDevice } from "./testing/start-device.ts";

const MACHINE = "01t000000000001AAA";
const ORDER = "ZAVAZ__Service_Order__c";

const { org, device } = await startDevice();

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
});

it("finds on the server what the device lacks, in the form of a search on the device", async () => {
  // The third field is read through the company reference, so its key in the result joins both
  // names: `ZAVAZ__Company__c-Phone`.
  const fields = [
    { fieldName: "Name", displayType: "STRING" },
    { fieldName: "ZAVAZ__Company__c", displayType: "REFERENCE" },
    { fieldName: "Phone", displayType: "PHONE", parentReferenceName: "ZAVAZ__Company__c", parentName: "Account" },
    { fieldName: "ZAVAZ__City__c", displayType: "STRING" },
  ];
  const deleted = "a0W000000000004EAA"; // the server will hear of it with the next sync
  device.run(`DELETE FROM ${ORDER} WHERE Id = '${deleted}'`);
  // The order is gone from the device but still on the server, so only this log entry can tell the
  // search to leave it out.
  device.run(`INSERT INTO ClientSyncLog (Id, operation) VALUES ('${deleted}', 'delete')`);
  const found = await pluginMethods.getOnlineSearchResults({
    data: {
      ProcessId: "a2P000000000101EAA",
      ObjectId: "a2P000000000111EAA",
      Operator: "Contains",
      KeyWord: "harbour",
      RecordLimit: 25,
      searchDetail: { fields, detailObjectId: "orders", targetObjectName: "ZAVAZ__Service_Order__c" },
    },
  });
  const { MapStringMap, stringMap, totalCount } = (found as { data: Found }).data;
  expect(stringMap).toEqual([{ key: "SEARCH_OBJECT_ID", value: "orders" }]);
  // The total also counts hits that are not in the list, so it cannot serve as the list's length.
  expect(totalCount).toBeGreaterThan(MapStringMap.length);
  // For a reference, `value1` holds the id of the record referred to, and for the company's phone
  // that of the company. The phone is listed although it is empty, whereas the city, which was
  // asked for too, has no entry.
  expect(MapStringMap.find(({ Id }) => Id === "a0W000000000091EAA")!.valueMap).toEqual([
    { key: "Id", value: "a0W000000000091EAA" },
    { key: "Name", value: "WO-00091", value1: "a0W000000000091EAA", type: "STRING" },
    { key: "ZAVAZ__Company__c", value: "Harbour Clinic", value1: "001000000000002AAA", type: "REFERENCE" },
    { key: "ZAVAZ__Company__c-Phone", value: "", value1: "001000000000002AAA", type: "PHONE" },
    { key: "online", value: true },
  ]);
  const here = device.read<{ Id: string }>("SELECT Id FROM ZAVAZ__Service_Order__c").map(({ Id }) => Id);
  expect(MapStringMap.filter(({ Id }) => [...here, deleted].includes(Id))).toEqual([]);
  // An entry left here would mark the order as pending work, which the undoing of downloads passes
  // over.
  device.run("DELETE FROM ClientSyncLog");
});

it("tells a machine on the server from those that it is part of", () => {
  const [seal, pump, line] = ["a0I000000000003EAA", "a0I000000000002EAA", "a0I000000000001EAA"];
  const partOf = (parentReferenceName: string) => {
    return { fieldName: "Name", parentReferenceName, parentName: "ZAVAZ__Installed_Product__c" };
  };
  // All three fields are called Name, so the key cannot tell whose name an entry holds. The
  // record's own field stands between the two references on purpose.
  const fields = [partOf("ZAVAZ__Parent__r"), { fieldName: "Name" }, partOf("ZAVAZ__Top_Level__r")];
  const read = (names: [name: string, id: string][]) => {
    // Imitates an entry of the server's answer, with the id of the named record nested inside:
    // "Pump" comes with `a0I000000000002EAA`. The entry whose id equals that of the seal is the
    // record's own name.
    const valueMap = names.map(([value, id]) => ({ key: "Name", value, valueMap: [{ value: id }] }));
    return readRecord({ value: seal, valueMap }, { fields, detailObjectId: "machines" }).valueMap.map(
      ({ key, value }) => `${key}: ${value}`,
    );
  };
  const names = [
    "Id: a0I000000000003EAA",
    "ZAVAZ__Parent__r-Name: Pump",
    "Name: Seal",
    "ZAVAZ__Top_Level__r-Name: Line",
  ];
  expect(
    read([
      ["Pump", pump!],
      ["Seal", seal!],
      ["Line", line!],
    ]),
  ).toEqual([...names, "online: true"]);
  // Two entries for three fields: the id `NotApplicable` marks a parent that does not exist, and
  // neither it nor the absent top level gets a line in the result.
  expect(
    read([
      ["", "NotApplicable"],
      ["Seal", seal!],
    ]),
  ).toEqual([names[0], names[2], "online: true"]);
  // The empty parent must not shift the rest: "Line" still belongs to the top level and not to the
  // parent.
  expect(
    read([
      ["", "NotApplicable"],
      ["Seal", seal!],
      ["Line", line!],
    ]),
  ).toEqual([names[0], names[2], names[3], "online: true"]);
});

interface Found {
  MapStringMap: { Id: string; valueMap: object[] }[];
  stringMap: object[];
  totalCount: number;
}

it("leaves an order on the server whose lines cannot be stored", async () => {
  const recordId = "a0W000000000091EAA";
  // Makes the device refuse to store lines, so the download fails halfway. The refusal has to be
  // lifted afterwards, because later tests use the same device.
  device.refused = "INSERT INTO `ZAVAZ__Service_Order_Line__c`";
  const download = Promise.resolve(device.manager.downloadRecordOnDemand({ data: { recordId, objectName: ORDER } }));
  await expect(download).rejects.toMatchObject({ isSuccess: false });
  device.refused = undefined;
  const select = (table: string) => `SELECT Id FROM ${table}`;
  // Covers two traces at once: the order itself and its entry among the records fetched on demand.
  expect(device.read(`${select(ORDER)} WHERE Id = '${recordId}' UNION ${select("ClientDataOnDemand")}`)).toEqual([]);
});

it("brings a record with its lines, around what waits here, and takes it back when that was a mistake", async () => {
  const [recordId, objectName] = ["a0W000000000091EAA", "ZAVAZ__Service_Order__c"];
  const here = () => [
    device.read(`SELECT Name FROM ${objectName} WHERE Id = '${recordId}'`).length,
    device.read(`SELECT Id FROM ZAVAZ__Service_Order_Line__c WHERE ZAVAZ__Service_Order__c = '${recordId}'`).length,
    device.read("SELECT Id FROM ClientDataOnDemand").length,
  ];
  expect(here()).toEqual([0, 0, 0]);
  const download = async () => {
    const dodDefer = new Deferred();
    await device.manager.downloadRecordOnDemand({ data: { recordId, objectName }, dodDefer });
    // The promise's own resolve function is the reason for the rejection, so the download calls it
    // with the outcome. It is called only once records have been stored, hence the download is
    // awaited first; otherwise this promise would stay pending.
    return { cancel: () => new Promise((tell) => dodDefer.reject(tell)) };
  };
  // the power may go at any moment: an order without its lines would look as if it had none
  device.run("CREATE TABLE Arrivals (lines)");
  // Notes for each inserted order how many of its lines are already there. If the order came
  // first, the count would be 0 instead of the final number.
  device.run(`CREATE TRIGGER arrival AFTER INSERT ON ${objectName} BEGIN INSERT INTO Arrivals
    SELECT COUNT(*) FROM ZAVAZ__Service_Order_Line__c WHERE ZAVAZ__Service_Order__c = NEW.Id; END`);
  const asked = await download();
  const [orders, lines] = here();
  expect([orders, lines! > 0]).toEqual([1, true]);
  // A single row also shows that the order was inserted just once.
  expect(device.read("SELECT lines FROM Arrivals")).toEqual([{ lines }]);
  device.run("DROP TRIGGER arrival");

  expect(await asked.cancel()).toEqual({ success: true });
  expect(here()).toEqual([0, 0, 0]);

  await download();
  device.run(`UPDATE ${objectName} SET ZAVAZ__City__c = 'Kiel' WHERE Id = '${recordId}'`);
  // Makes the new city unsent work, which the second download must not overwrite. No later test
  // removes this entry, so order 91 counts as pending from here on.
  device.run(`INSERT INTO ClientSyncLog (Id, operation, record_type, new_values)
    VALUES ('${recordId}', 'update', 'master', '{"Id":"${recordId}","ZAVAZ__City__c":"Kiel"}')`);
  const second = await download();
  expect(device.read(`SELECT ZAVAZ__City__c AS city FROM ${objectName} WHERE Id = '${recordId}'`)).toEqual([
    { city: "Kiel" },
  ]);
  await second.cancel();
  // The order was on the device before the second download, so cancelling that one must not delete
  // it.
  expect(here()[0]).toBe(1);
});

it("brings a case with what the office has put on its page as lines", async () => {
  const [recordId, order] = ["500000000000002AAA", "a0W000000000008EAA"];
  device.run(`DELETE FROM ZAVAZ__Service_Order__c WHERE Id = '${order}'`);
  const lines = () =>
    device.read(`SELECT Id FROM ZAVAZ__Service_Order_Line__c WHERE ZAVAZ__Service_Order__c = '${order}'`);
  // Read before all lines are deleted, as the measure for the end: the order's lines have to come
  // back although only the case is asked for.
  const known = lines();
  device.run("DELETE FROM ZAVAZ__Service_Order_Line__c");
  // These rows stay after the test. The later example of a case with orders on its page depends on
  // them.
  device.run(`INSERT INTO SFProcessComponent (process_id, component_type, object_name, parent_column, layout_id) VALUES
    ('visit', 'TARGET', 'Case', '', ''),
    ('visit', 'TARGETCHILD', 'ZAVAZ__Service_Order__c', 'ZAVAZ__Case__c', 'orders'),
    ('visit', 'TARGETCHILD', 'ZAVAZ__Site__c', 'ZAVAZ__Parent__c', 'places')`);
  // the technician may no longer see places
  device.run("DELETE FROM SFObjectDescribe WHERE object_name = 'ZAVAZ__Site__c'");
  org.switches.mishaps.push({ kind: "forbidden", on: "ZAVAZ__Site__c" });
  // and has never seen warranties, but the server sends those of the order all the same
  device.run("DROP TABLE ZAVAZ__Warranty__c");
  // Reads the metadata again, since the statements above have changed which objects the device
  // knows.
  await device.readMetadata();
  const download = () =>
    Promise.resolve(device.manager.downloadRecordOnDemand({ data: { recordId, objectName: "Case" } }));
  // Fails once, so the first download is rejected as a whole and the second one can succeed.
  org.switches.mishaps.push({ kind: "service fails", on: "TX_FETCH", times: 1 });
  await expect(download()).rejects.toMatchObject({ error: "A trigger has failed" }); // without its lines it would look complete
  await download();
  org.switches.mishaps.pop();
  expect(device.read(`SELECT Id FROM ZAVAZ__Service_Order__c WHERE ZAVAZ__Case__c = '${recordId}'`)).toEqual([
    { Id: order },
  ]);
  expect(lines()).toEqual(known);
});

it("brings an order with the orders on its page, and these with their own lines", async () => {
  const [first, second, third] = ["a0W000000000091EAA", "a0W000000000008EAA", "a0W000000000001EAA"] as const;
  // The three orders form a ring: 91 lists 8, 8 lists 1, and 1 lists 91 again. The download ends
  // because it remembers the ids it has already come across, starting with the one asked for.
  const office = await Office.open(org);
  // each is listed on the page of the one before it, and the first on that of the last
  const pages = [
    [second, first],
    [third, second],
    [first, third],
  ] as const;
  for (const [Id, page] of pages) await office.change(ORDER, { Id, ZAVAZ__Visit_Note__c: page });
  device.run(`INSERT INTO SFProcessComponent (process_id, component_type, object_name, parent_column, layout_id) VALUES
    ('tour', 'TARGET', '${ORDER}', '', ''), ('tour', 'TARGETCHILD', '${ORDER}', 'ZAVAZ__Visit_Note__c', 'further')`);
  // An order without lines yields no group, so two rows mean that both further orders have brought
  // lines.
  const here = () =>
    device.read(`SELECT ${ORDER} AS id, COUNT(*) FROM ZAVAZ__Service_Order_Line__c
    WHERE ${ORDER} IN ('${second}', '${third}') GROUP BY 1`);
  device.run("DELETE FROM ZAVAZ__Service_Order_Line__c");
  await device.manager.downloadRecordOnDemand({ data: { recordId: first, objectName: ORDER } });
  // Cleared before the expectation, so that a failing check does not leave this page set-up to
  // later tests.
  device.run("DELETE FROM SFProcessComponent WHERE process_id = 'tour'");
  expect(here()).toHaveLength(2);
});

it("leaves the visits of colleagues out of the calendar that an order has on its page", async () => {
  const [recordId, visits] = ["a0W000000000091EAA", "ZAVAZ__KLOR_Event__c"];
  // Emptied first, so any visit found at the end must have come with the download.
  device.run(`DELETE FROM ${visits}`);
  const visit = { Id: "a0E000000000001EAA", ZAVAZ__Technician__c: "a0M000000000002EAA", ZAVAZ__WhatId__c: recordId };
  await (await Office.open(org)).change(visits, visit);
  device.run(`INSERT INTO SFProcessComponent (process_id, component_type, object_name, parent_column, layout_id) VALUES
    ('plan', 'TARGET', '${ORDER}', '', ''), ('plan', 'TARGETCHILD', '${visits}', 'ZAVAZ__WhatId__c', 'visits')`);
  await device.manager.downloadRecordOnDemand({ data: { recordId, objectName: ORDER } });
  device.run("DELETE FROM SFProcessComponent WHERE process_id = 'plan'");
  expect(device.read(`SELECT Id FROM ${visits}`)).toEqual([]);
});

it("brings a customer with the many people on its page, and without orders, which would lack their own lines", async () => {
  const recordId = "001000000000001AAA";
  for (const object of ["Contact", ORDER]) device.run(`DELETE FROM ${object}`);
  const office = await Office.open(org);
  for (let at = 0; at < 160; at++) await office.add("Contact", { AccountId: recordId, LastName: `Nurse ${at}` });
  org.switches.pageSize = 100; // so that the org names them in two pages
  org.switches.memory = 70_000; // too little for 150 of them
  const post = vi.spyOn(device.technician, "post");
  device.run(`INSERT INTO SFProcessComponent (process_id, component_type, object_name, parent_column, layout_id) VALUES
    ('customer', 'TARGET', 'Account', '', ''), ('customer', 'TARGETCHILD', 'Contact', 'AccountId', 'people'),
    ('customer', 'TARGETCHILD', '${ORDER}', 'ZAVAZ__Company__c', 'orders')`);
  await device.manager.downloadRecordOnDemand({ data: { recordId, objectName: "Account" } });
  device.run("DELETE FROM SFProcessComponent WHERE process_id = 'customer'");
  const people = device.read("SELECT AccountId AS name, COUNT(*) AS count FROM Contact GROUP BY AccountId");
  expect([people, device.read(`SELECT Id FROM ${ORDER}`)]).toEqual([[{ name: recordId, count: 163 }], []]);
  // Counts the ids of contacts in each request by their prefix `003`. Splitting gives one piece
  // more than there are ids, hence the subtraction.
  const sizes = post.mock.calls.map(([, body]) => JSON.stringify(body).split('"003').length - 1);
  post.mockRestore();
  org.switches.memory = Number.POSITIVE_INFINITY;
  // The 163 people, 160 of them added here, are asked for in batches of up to 150. The first batch
  // exceeds the org's memory and is repeated in halves of 75, and the remaining 13 follow.
  expect(sizes.filter((size) => size > 0)).toEqual([150, 75, 75, 13]);
});

it.each([
  ["an order", ORDER, "a0W000000000091EAA", "ZAVAZ__Service_Order_Line__c", "a0L000000000901EAA"],
  ["a case with orders on its page", "Case", "500000000000002AAA", ORDER, "a0W000000000008EAA"],
])("takes away what the office has deleted since from %s that is fetched once more", async (...example) => {
  const [, objectName, recordId, lines, line] = example;
  const fetchLine = async () => {
    await device.manager.downloadRecordOnDemand({ data: { recordId, objectName } });
    return device.read(`SELECT Id FROM ${lines} WHERE Id = '${line}'`);
  };
  // The line has to be there after the first download; otherwise its absence after the second
  // would prove nothing. Storing alone only adds or replaces rows, so lines that the server no
  // longer names need a step of their own.
  expect(await fetchLine()).toEqual([{ Id: line }]);
  await (await Office.open(org)).delete(lines, line);
  expect(await fetchLine()).toEqual([]);
});

it("asks once for a customer and all cases on its page, which have no lines of their own", async () => {
  const recordId = "001000000000001AAA";
  const office = await Office.open(org);
  for (const Subject of ["Leak", "Noise"]) await office.add("Case", { AccountId: recordId, Subject });
  // Takes the orders off the page of a case, as set up by an earlier test. With them, the cases
  // would have lines that themselves need fetching.
  device.run("DELETE FROM SFProcessComponent WHERE process_id = 'visit'");
  device.run(`INSERT INTO SFProcessComponent (process_id, component_type, object_name, parent_column, layout_id) VALUES
    ('customer', 'TARGET', 'Account', '', ''), ('customer', 'TARGETCHILD', 'Case', 'AccountId', 'cases')`);
  const post = vi.spyOn(device.technician, "post");
  await device.manager.downloadRecordOnDemand({ data: { recordId, objectName: "Account" } });
  device.run("DELETE FROM SFProcessComponent WHERE process_id = 'customer'");
  const questions = post.mock.calls.filter(([, body]) => JSON.stringify(body).includes("DATA_ON_DEMAND"));
  post.mockRestore();
  // A separate fetch for each case would add further questions of this kind.
  expect(questions).toHaveLength(1);
  expect(device.read("SELECT Id FROM `Case` WHERE Subject IN ('Leak', 'Noise')")).toHaveLength(2);
});

it("reads a feed to its end, with all comments, and writes into it", async () => {
  device.run("UPDATE MobileDeviceSettings SET value = '2' WHERE setting_id = 'Chatter Threads'");
  const read = async () => {
    const { data } = (await pluginMethods.getFeedInfo({ data: { recordId: MACHINE } })) as unknown as { data: Feed };
    return data.feedItems.map(({ body, capabilities }) => [body.text, capabilities.comments.page.items.length]);
  };
  expect(await read()).toHaveLength(2);

  // Has to come back unchanged, so the apostrophe, the quotes, the ampersand and the tags must
  // survive both writing and reading.
  const text = `Don't <b>tighten</b> "A&B"`;
  const posted = await pluginMethods.saveFeedInfo({ data: { recordId: MACHINE, text } });
  const feedItemId = (posted as { data: { id: string } }).data.id;
  for (let count = 1; count <= 5; count++) {
    await pluginMethods.saveFeedInfo({ data: { type: "comment", feedItemId, text: `${count}` } });
  }
  // The new post is first in the feed. Its 5 comments exceed the 2 in the setting, which therefore
  // does not limit how many are read.
  expect((await read())[0]).toEqual([text, 5]);
});

interface Feed {
  feedItems: { body: { text: string }; capabilities: { comments: { page: { items: object[] } } } }[];
}

it("says why there is no answer, also to a callback", async () => {
  const query = "SELECT Nothing FROM Account WHERE Name = 'a&b#+'";
  const heard: unknown[] = [];
  // Turns the rejection into a value, so that it can be compared with what the callback heard: the
  // same answer, exactly once.
  const failure = await pluginMethods
    .getServerRecords({ query, callback: (answer) => heard.push(answer) })
    .then(undefined, async (reason: unknown) => reason);
  expect(failure).toMatchObject({
    isSuccess: false,
    error: { isSuccess: false, error: expect.stringContaining("400") },
  });
  expect(heard).toEqual([failure]);

  const names = await pluginMethods.getServerRecords({
    query: "SELECT Name FROM Account WHERE Name = 'O\\'Neil & Sons'",
  });
  expect(names).toMatchObject({ isSuccess: true, data: { done: true } });
});

it("brings an order without its lines to a technician who may not see any", async () => {
  // Later tests would miss this table, so this one has to stay last.
  device.run("DROP TABLE ZAVAZ__Service_Order_Line__c");
  device.run("DELETE FROM SFObjectDescribe WHERE object_name = 'ZAVAZ__Service_Order_Line__c'");
  await device.readMetadata();
  const [recordId, objectName] = ["a0W000000000092EAA", ORDER];
  const download = device.manager.downloadRecordOnDemand({ data: { recordId, objectName } });
  expect(await download).toMatchObject({ isSuccess: true });
});
