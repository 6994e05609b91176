/*
 * Checks the operations that find, look up, name and create records, each asked through `ask` on
 * one started device with its sample data. All tests share that database and the flag
 * `isEmbedded`. The order matters: the test with the remote answer renames the stored machines,
 * leaves the flag at false and keeps Client.execute replaced, so tests that rely on the machines'
 * names have to come before it.
 */
import { beforeAll, describe, expect, it, vi } from "vitest";
import { accessData } from "#container/laptop/data-access";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import type { AbstractClient, Command } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { CreateRecords } from "../operations/create-records.ts";
import { FindProducts } from "../operations/find-products.ts";
import { GetIBReferenceField } from "../operations/get-ib-reference-field.ts";
import { GetLookupConfig } from "../operations/get-lookup-config.ts";
import { GetRecords } from "../operations/get-records.ts";
import type { Values } from "../requests.ts";

const { device } = await startDevice();
/**
 * The application reads this at each call, so a test can switch it while the device runs.
 */
let isEmbedded = true;

const MACHINES = "ZAVAZ__Installed_Product__c";
/**
 * The site is described as a reference, so a search looks at the name of the site, and the rows
 * show that name in place of the id.
 */
const machineFields = {
  fields: ["Id", "Name", "ZAVAZ__Site__c"],
  searchFields: ["ZAVAZ__Site__c", "ZAVAZ__Serial_Lot_Number__c"],
  fieldsDescribe: { ZAVAZ__Site__c: { name: "ZAVAZ__Site__c", type: "reference" } },
};

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
  Object.assign(device.application, { isAppEmbedded: () => isEmbedded, getSearchResultsLimit: () => 250 });
  // The names differ just where a pattern, a quote or an umlaut could go wrong: "50%" must find
  // the glycol but not the litres.
  for (const Name of ["50% Glycol", "50 Litres", "O'Ring", "Äußerer Ring"])
    device.run(insertInto("Product2", { Id: Name, Name }));
});

const namesOf = (rows: object[]) => rows.map((row) => (row as { Name: unknown }).Name);

describe("products", () => {
  const find = (text?: string) => {
    return ask(FindProducts, { text, displayFields: ["Id", "Name"], searchFields: ["Name"], fieldsDescribe: {} });
  };

  // An underscore stands for any single character in an SQL pattern. Taken literally it finds
  // nothing, since no product's name has one.
  it.each([
    ["pump", ["Dosing Pump P-4"]],
    ["O'R", ["O'Ring"]],
    ["50%", ["50% Glycol"]],
    ["_", []],
  ])("are found by %s", async (text, names) => {
    expect(namesOf(await find(text))).toEqual(names);
  });

  it("come in the order of their names, and not all at once", async () => {
    const names = namesOf(await find());
    // This is the limit that the application reports in beforeAll.
    expect(names).toHaveLength(250);
    // The blank sorts before the percent sign, and Ä sorts as A rather than after Z.
    expect(names.slice(0, 3)).toEqual(["50 Litres", "50% Glycol", "Äußerer Ring"]);
  });
});

describe("records", () => {
  it.each([
    ["the name of what they refer to", "Filling", ["Dosing Pump No. 2001", "FM-20 No. 1001", "Seal Kit"]],
    ["another field", "1002", ["FM-20 No. 1002"]],
  ])("are found by %s", async (_what, text, names) => {
    const found = await ask(GetRecords, { ...machineFields, objectName: MACHINES, text });
    // More machines may match than are listed, so the next check makes sure that none of them
    // belongs to another site.
    expect(namesOf(found)).toEqual(expect.arrayContaining(names));
    expect(found.every((row) => text === "1002" || row["ZAVAZ__Site__c"] === "Filling Hall")).toBe(true);
  });

  it("are found by a new place that the org doesn't know yet", async () => {
    vi.stubGlobal("parent", { KLOR });
    const create = (objectName: string, record: Values) => ask(CreateRecords, { objectName, records: [record] });
    const [place] = await create("ZAVAZ__Site__c", { Name: "New hall" });
    // The machine refers to the new site by the id that creating it returned.
    await create(MACHINES, { Name: "Fan", ZAVAZ__Site__c: place!.Id });
    vi.unstubAllGlobals();
    const found = await ask(GetRecords, { ...machineFields, objectName: MACHINES, text: "new hall" });
    // The lower-case text finds the site, and the row shows the site's name, not that id.
    expect(found).toMatchObject([{ Name: "Fan", ZAVAZ__Site__c: "New hall" }]);
  });

  it("give their names for their ids, and none when they are gone", async () => {
    const nameOf = (id: string) => ask(GetRecords, { objectName: "SFRecordName", fields: ["Id", "Name"], id });
    expect(namesOf(await nameOf("a0S000000000002EAA"))).toEqual(["Filling Hall"]);
    // The whole text is compared as one id. If it became part of the statement, its condition
    // would hold for every record.
    expect(await nameOf("a0S' OR '1'='1")).toEqual([]);
  });

  it("come from Ferrodesk, too, and are taken once", async () => {
    const { Client } = KLOR.Package("com.tarvonel.client.nativeservice") as unknown as {
      Client: typeof AbstractClient;
    };
    // Kept before the spy replaces it, since the spy passes all other commands on to it.
    const execute = Client.execute;
    vi.spyOn(Client, "execute").mockImplementation((command: Command) => {
      if (command.type !== "DATAACCESSAPI") return execute.call(Client, command);
      // Renaming happens only when the remote side is asked, after the device's own rows were
      // read. The answer thus holds the same ids under other names, plus one machine that the
      // device didn't have.
      device.run(`UPDATE ${MACHINES} SET Name = 'Over there: ' || Name`);
      device.run(insertInto(MACHINES, { Id: "a0I000000000077EAA", Name: "Lift: 7" }));
      const data = accessData(device as never, command.method!, command.parameters!);
      command.callback!.handler.call(command.callback!.context, { success: true, data });
    });
    isEmbedded = false;
    const search = { objectName: MACHINES, fields: ["Id", "Name"] };
    const own = namesOf(await ask(GetRecords, search));
    // The expected list has each of the device's machines once, under its old name, so the
    // device's own row wins over the remote one. The new machine is sorted in by name, just before
    // "Seal Kit".
    const all = own.toSpliced(own.indexOf("Seal Kit"), 0, "Lift: 7");
    expect(namesOf(await ask(GetRecords, { ...search, doQueryQDL: true }))).toEqual(all);
  });
});

it("looks up as the office has set it up", async () => {
  const found = await ask(GetLookupConfig, { objectName: "Contact", keyword: "anna", searchOperator: "sw" });
  expect(found.displayCols).toContain("Name");
  expect(found.data).toMatchObject([{ Name: "Anna Brandt" }]);
  // An object without a lookup gives an empty object, not an error.
  expect(await ask(GetLookupConfig, { objectName: "Nobody__c" })).toEqual({});
});

it("shows another field in the place of an id", async () => {
  const kConfigDict = {
    fieldName: "ZAVAZ__Site__c",
    relatedObjectName: "ZAVAZ__Site__c",
    fKeyNameField: "Name",
  } as never;
  // An id without a record is left out of `rData` instead of being listed with an empty value.
  expect(await ask(GetIBReferenceField, { kIds: ["a0S000000000002EAA", "gone"], kConfigDict })).toEqual({
    rField: "ZAVAZ__Site__c",
    rData: { a0S000000000002EAA: { Id: "a0S000000000002EAA", Name: "Filling Hall" } },
  });
});
