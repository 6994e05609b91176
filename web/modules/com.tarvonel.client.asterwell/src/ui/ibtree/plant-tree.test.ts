/*
 * Runs the path from stored rows to the finished tree: SQL statements change a test device, the
 * model's requests read it, and plantTree turns the answer into nodes that are compared as
 * indented text. The tests share one device, which is opened before each of them. Within a test
 * the changes add up, so a later expectation depends on the statements before it.
 */
import { beforeEach, expect, it } from "vitest";
import type { FilterExpression } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { FetchToplevelAccounts } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/fetch-toplevel-accounts";
import { GetMoreIBs } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/get-more-ibs";
import { GetTopLevelIBs } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/get-top-level-ibs";
import { treeFields } from "#modules/com.tarvonel.client.asterwell.offline.model/src/tree/hidden-fields";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { dayOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/date-words";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import type { IBNode } from "./node.ts";
import { plantTree } from "./plant-tree.ts";

const DAIRY = "001000000000001AAA";

const { device } = await startDevice();

beforeEach(async () => {
  await device.open();
  await device.readMetadata();
});

/** A customer's tree as text, with each node indented below its parent. */
async function treeOf(accountId: string, filters?: FilterExpression[]): Promise<string> {
  // Each level adds two spaces, so a name after four spaces is on the third level, such as a
  // machine in a hall of a plant. The dots mark a machine with parts that are still to be read.
  const lines = (nodes: IBNode[], indent = ""): string[] =>
    nodes.flatMap(({ text, children, hasUnreadParts }) => [
      `${indent}${text}${hasUnreadParts ? " ..." : ""}`,
      ...lines(children, `${indent}  `),
    ]);
  return lines(plantTree(await ask(GetTopLevelIBs, { accountId, filters }))).join("\n");
}

const MACHINES = "ZAVAZ__Installed_Product__c";

/**
 * Inside the template string the array becomes a comma-separated list, as SET needs it. The
 * machine must be a single digit, since it fills one place of an 18-character id.
 */
const set = (machine: number, values: Record<string, string>) => {
  const assignments = Object.entries(values).map(([field, value]) => `ZAVAZ__${field}__c = '${value}'`);
  device.run(`UPDATE ${MACHINES} SET ${assignments} WHERE Id = 'a0I00000000000${machine}EAA'`);
};

/**
 * Name gets no package prefix. For another field without one, such as OwnerId, the caller
 * overwrites the field in the result.
 */
const asks = (field: string, condition: string, value?: string | number): FilterExpression => ({
  exprType: "expression",
  field: field === "Name" ? field : `ZAVAZ__${field}__c`,
  condition,
  value,
});
const group = (operator: FilterExpression["operator"], ...children: FilterExpression[]): FilterExpression => ({
  exprType: "operator",
  operator,
  children,
});

it("reads of thousands of machines and customers only what the tree shows, since each may have hundreds of fields", async () => {
  const customers = await ask(FetchToplevelAccounts, undefined);
  const { ibs } = await ask(GetTopLevelIBs, { accountId: DAIRY, fields: treeFields(MACHINES) });
  // Only the first record of each list is looked at. If either list were empty, Object.keys would
  // throw, so the test can't pass without data.
  const fields = new Set([customers, ibs].flatMap((records) => Object.keys(records[0]!)));
  expect(fields).toContain("Name");
  expect(fields).not.toContain("CreatedDate");
});

it("leaves what passes all filters, on each level", async () => {
  const [yesterday, today, tomorrow] = ["Yesterday", "Today", "Tomorrow"].map(dayOf);
  set(1, { Wear: "5", Last_Inspection: yesterday!, Last_Reading: `${yesterday} 18:00:00` });
  set(5, { Last_Inspection: tomorrow!, Last_Reading: `${tomorrow} 18:00:00` });
  set(4, { Last_Inspection: today!, Product: "leased" });
  // the device only knows the product's name
  device.run("INSERT INTO SFRecordName (Id, Name) VALUES ('leased', 'Leased Filler')");
  const first = asks("Name", "Contains", "1001");
  const second = asks("Name", "Contains", "1002");
  // Wear is 5 for 1001, 35 for 1002 and empty for 3001. It is compared as a number: as text, 35
  // would come before 9, and 1002 would pass as less. A comparison with an empty value is left
  // out, not counted as true, or the Or that contains one would let more than 1002 through. A
  // negated condition keeps machines whose field is empty, such as 3001. The underscore in FM_20
  // and the quotes in the Status value stand for themselves.
  const cases: [FilterExpression[], machines: string][] = [
    [[asks("Name", "startswith", "FM-20")], "1001 1002"],
    [[asks("Name", "Starts With", "FM_20")], ""],
    [[asks("Name", "Does Not Contain", "FM-20")], "3001"],
    [[asks("Status", "Not Equal", "Retired' OR '1")], "1001 1002 3001"],
    [[asks("Wear", "Less Than", 9)], "1001"],
    [[asks("Wear", "Greater Than", "9")], "1002"],
    [[asks("Wear", "Greater Than", "")], "1001 1002 3001"],
    [[asks("Wear", "Is Null")], "3001"],
    [[asks("Last_Inspection", "Less or Equal To", "TODAY")], "1001 1002"],
    [[asks("Last_Inspection", "Equals", "Today")], "1002"],
    [[asks("Last_Reading", "Less Than", "KLOR.TODAY")], "1001"],
    [[asks("Site", "Equals", "Filling Hall")], "1001 3001"],
    [[asks("Product", "Equals", "Leased Filler")], "1002"],
    [[asks("Product", "Does Not Contain", "Panel")], "1001 1002"],
    [[{ ...asks("Name", "Equals", "KLOR.CURRENTUSER"), field: "OwnerId" }, second], "1002"],
    [[asks("Parent", "Is Null"), first], "1001"],
    [[asks("Taken_Away", "Equals", "x"), first], "1001"],
    [[asks("Sub_Location", "Is Null")], "1001 1002"],
    [[asks("Sub_Location", "Not Equal", "Line 2")], "1001 1002"],
    [[first, second].map((child) => group("Not And", child)), "3001"],
    [[group("Not Or", first, second)], "3001"],
    [[group("Not And", asks("Wear", "Less Than", 9))], "1002 3001"],
    [[group("Or", asks("Wear", "Less Than", ""), second)], "1002"],
    [[group("Or", first, { exprType: "root", children: [second, asks("Wear", "equals", "35")] })], "1001 1002"],
  ];
  for (const [children, machines] of cases) {
    const filters: FilterExpression[] = [{ exprType: "root", children }];
    const { ibs } = await ask(GetTopLevelIBs, { accountId: DAIRY, filters });
    const found = ibs.map(({ Name }) => String(Name).slice(-4)).sort();
    expect(found.join(" "), JSON.stringify(children)).toBe(machines);
  }
  const filters = [{ exprType: "root" as const, children: [asks("Name", "Contains", "FM-20")] }];
  expect(await treeOf(DAIRY, filters)).toBe(`Northfield Plant
  Filling Hall
    FM-20 No. 1001
  FM-20 No. 1002`);
  expect(await ask(GetMoreIBs, { parentIBId: "a0I000000000001EAA", filters })).toEqual([]);
});

it("puts machines where they are, wherever that is known from", async () => {
  expect(await treeOf(DAIRY)).toBe(`Northfield Plant
  Filling Hall
    Line 2
      Control Panel No. 3001
    FM-20 No. 1001 ...
  FM-20 No. 1002`);
  // a machine may belong to the customer only through its place, be at another customer's, or be in a place of which only the
  // name is known
  set(5, { Company: "" });
  set(4, { Site: "a0S000000000004EAA" });
  device.run("DELETE FROM ZAVAZ__Sub_Location__c");
  device.run("INSERT OR REPLACE INTO SFRecordName (Id, Name) VALUES ('a0B000000000001EAA', 'Line 2')");
  // a machine whose place is gone, or is part of itself by mistake, has to be shown somewhere
  set(6, { Company: DAIRY, Site: "gone" });
  // A and B name each other as parent. Places are planted in alphabetical order, so A goes below B
  // first. Then standsIn finds B above A and refuses to put B below A, which leaves B at the top.
  device.run("INSERT INTO ZAVAZ__Site__c (Id, Name, ZAVAZ__Parent__c) VALUES ('a', 'A', 'b'), ('b', 'B', 'a')");
  set(7, { Company: DAIRY, Site: "a" });
  // The tree is listed customer by customer. That is why Main Building, which belongs to the other
  // one, comes after Northfield Plant and even after 1003, a machine that falls back to its
  // Company field.
  expect(await treeOf(DAIRY)).toBe(`B
  A
    Spare Pump No. 2002
Northfield Plant
  Filling Hall
    Line 2
      Control Panel No. 3001
    FM-20 No. 1001 ...
FM-20 No. 1003
Main Building
  Ward 3
    FM-20 No. 1002`);
  // the place may also belong to nobody
  device.run("INSERT INTO ZAVAZ__Site__c (Id, Name) VALUES ('st', 'Store')");
  device.run("INSERT INTO ZAVAZ__Sub_Location__c (Id, Name) VALUES ('ra', 'Rack')");
  set(6, { Site: "st" });
  set(7, { Site: "", Sub_Location: "ra" });
  set(3, { Parent: "" }); // taken out, but its field for the topmost machine is still filled
  // The added line break lets a search for a top-level name match on the first line too.
  const tree = `\n${await treeOf(DAIRY)}`;
  expect(tree).toContain("\nStore\n  FM-20 No. 1003");
  expect(tree).toContain("\nRack\n  Spare Pump No. 2002");
  expect(tree).toContain("\n    Seal Kit");
  // two people have put the pump and its seals into each other
  set(3, { Parent: "a0I000000000002EAA" });
  set(2, { Parent: "a0I000000000003EAA" });
  expect(await treeOf(DAIRY)).toContain("\n    Dosing Pump No. 2001 ...");
  // the office has deleted the machine that the pump was part of
  set(2, { Parent: "deleted" });
  expect(await treeOf(DAIRY)).toContain("\n    Dosing Pump No. 2001 ...");
  // a part is shown in its machine, even if its field for the topmost machine is empty
  set(2, { Parent: "a0I000000000001EAA" });
  set(3, { Top_Level: "" });
  // The kit is in the pump and the pump in 1001, so both are parts, which are read only when 1001
  // is opened.
  expect(await treeOf(DAIRY)).not.toContain("Seal Kit");
  // unless that machine belongs to somebody else, such as a rented one
  const clinic = { Company: "001000000000002AAA", Site: "a0S000000000003EAA" };
  set(1, clinic);
  set(2, clinic);
  // The first id is a machine that now belongs to the clinic, the second one that is still the
  // dairy's. Neither may hide the kit, since its Parent field leads to the clinic's pump.
  for (const Top_Level of ["a0I000000000001EAA", "a0I000000000004EAA"]) {
    set(3, { Top_Level }); // the field may still name the machine that it was part of before
    expect(await treeOf(DAIRY)).toContain("\n    Seal Kit");
  }
});

it("shows the places of a customer without machines", async () => {
  device.run(`DELETE FROM ${MACHINES}`);
  device.run(
    "INSERT INTO ZAVAZ__Sub_Location__c (Id, Name, ZAVAZ__Account__c, ZAVAZ__Location__c) VALUES " +
      `('r', 'Room 1', '${DAIRY}', 'a0S000000000002EAA'), ('s', 'Shelf', '${DAIRY}', '')`,
  );
  device.run("UPDATE ZAVAZ__Sub_Location__c SET ZAVAZ__Parent__c = 'r' WHERE Id = 's'");
  // Shelf names no location itself, and reaches Filling Hall only through Room 1.
  expect(await treeOf(DAIRY)).toBe("Northfield Plant\n  Filling Hall\n    Room 1\n      Shelf");
});

it("shows what a customer has whose record the office keeps to itself", async () => {
  const tree = await treeOf(DAIRY);
  device.run("DELETE FROM Account");
  device.run(`INSERT OR REPLACE INTO SFRecordName (Id, Name) VALUES ('${DAIRY}', 'Dairy')`);
  // Without any account plantTree returns an empty list, so the request has to supply one for the
  // customer even when the Account table is empty.
  expect(await treeOf(DAIRY)).toBe(tree);
  expect(await ask(FetchToplevelAccounts, undefined)).toContainEqual({ Id: DAIRY, Name: "Dairy" });
});
