import { afterEach, beforeEach, expect, it } from "vitest";
import { sqlName } from "#lib/utils/sql";
import { type TableName, tables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import { TestDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/device";
import { SyncData, SystemData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { Values } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { init, type PricingDefinition, type PricingEntry } from "./pricingdefinition.ts";

const ORDER = "a0W000000000006EAA";
const ESTIMATE = "012E";
const USAGE = "012U";
const SERVICED = "012S";

let device: TestDevice;

beforeEach(async () => {
  device = await TestDevice.start();
  init();
  for (const [name, { columns }] of Object.entries(tables)) {
    device.run(`CREATE TABLE IF NOT EXISTS ${sqlName(name)} (${Object.keys(columns).map(sqlName).join(", ")})`);
  }
  fill("RecordType", [
    { Id: ESTIMATE, Name: "Estimate", SobjectType: "ZAVAZ__Service_Order_Line__c" },
    { Id: USAGE, Name: "Usage/Consumption", SobjectType: "ZAVAZ__Service_Order_Line__c" },
    { Id: SERVICED, Name: "Products Serviced", SobjectType: "ZAVAZ__Service_Order_Line__c" },
  ]);
  fill("Pricebook2", [
    { Id: "01sS", Name: "Standard", IsActive: "true" },
    { Id: "01sC", Name: "Northfield's", IsActive: "true" },
    { Id: "01sX", Name: "Old", IsActive: "false" },
  ]);
  fill("ZAVAZ__Service_Pricebook__c", [
    { Id: "a4BE", Name: "Offers", ZAVAZ__Active__c: "true" },
    { Id: "a4BU", Name: "Hours", ZAVAZ__Active__c: "true" },
  ]);
  fill(
    "PricebookEntry",
    ["01sS", "01sC", "01sX"].map((Pricebook2Id) => ({
      Pricebook2Id,
      Product2Id: "01tP",
      UnitPrice: 5,
      IsActive: "true",
    })),
  );
  fill(
    "ZAVAZ__Service_Pricebook_Entry__c",
    ["a4BE", "a4BU"].map((ZAVAZ__Price_Book__c) => ({ ZAVAZ__Price_Book__c, ZAVAZ__Activity_Type__c: "Repair" })),
  );
  fill("ZAVAZ__Service_Order__c", [{ Id: ORDER, Name: "WO-6", ZAVAZ__Company__c: "001A" }]);
});

afterEach(() => device.stop());

/** Gives the records ids, for cases in which the id doesn't matter. */
function fill<Table extends TableName>(table: Table, rows: Values<Table>[]): void {
  device.fill(
    table,
    rows.map((row, index) => ({ Id: `${table}${index}`, ...row })),
  );
}

function setting(id: string, value: string): void {
  device.fill("MobileDeviceSettings", [{ setting_id: `WORD005_SET0${id}`, value }]);
}

/** With blanks and capitals as people type them. */
function setStandardBooks(): void {
  setting("06", "Standard");
  setting("18", "offers ");
  setting("04", "Standard");
  setting("17", "Hours");
}

/** A page with a work order, and lines with these types, products and activities. */
function page(lines: [type: string, product?: string, activity?: string][], id = ORDER): SaveRequest {
  const records = lines.map(([type, product, activity]) => ({
    targetRecordAsKeyValue: [
      { key: "ZAVAZ__Line_Type__c", value: type },
      ...(product ? [{ key: "ZAVAZ__Product__c", value: product, value1: "Name" }] : []),
      ...(activity ? [{ key: "ZAVAZ__Activity_Type__c", value: activity }] : []),
    ],
  }));
  return {
    headerRecord: { records: [{ targetRecordId: id, targetRecordAsKeyValue: [] }] },
    detailRecords: [{ records }],
  } as unknown as SaveRequest;
}

const LINES = page([["Parts", "01tP"], ["Labor", undefined, "Repair"], ["Travel"]]);

function load(context = LINES): Promise<PricingDefinition> {
  return new Promise((resolve) => $EXPR.getPricingDefinition(context, (definition) => resolve(definition!)));
}

function entry<Key extends PricingEntry["key"]>(definition: PricingDefinition, key: Key) {
  return definition.find((each) => each.key === key) as Extract<PricingEntry, { key: Key }> | undefined;
}

const keysOf = (definition: PricingDefinition) => definition.map(({ key }) => key);

const ALWAYS = [
  "SETTINGS",
  "RECORDTYPEDEFINITION",
  "PRODUCT_DEFINITION",
  "PARTSPRICING",
  "LABORPRICING",
  "WORKORDER_DATA",
  "LOOKUP_DEFINITION",
  "TAGS",
];

it("prices by the books that the settings name for each record type", async () => {
  setStandardBooks();
  const definition = await load();
  expect(entry(definition, "RECORDTYPEINFO_PARTS")?.valueMap).toEqual([
    { key: ESTIMATE, value: "01sS" },
    { key: USAGE, value: "01sS" },
  ]);
  expect(entry(definition, "RECORDTYPEINFO_LABOR")?.valueMap).toEqual([
    { key: ESTIMATE, value: "a4BE" },
    { key: USAGE, value: "a4BU" },
  ]);
  expect(entry(definition, "PARTSPRICING")?.data.map((row) => row.Pricebook2Id)).toEqual(["01sS"]);
  expect(entry(definition, "LABORPRICING")?.data.map((row) => row.ZAVAZ__Price_Book__c)).toEqual(["a4BE", "a4BU"]);
});

/** Parts cost 5 dollars or 4 euros. */
function priceInTwoCurrencies(): void {
  for (const table of [
    "ZAVAZ__Service_Order__c",
    "ZAVAZ__Service_Order_Line__c",
    "PricebookEntry",
    "ZAVAZ__Parts_Discount__c",
  ]) {
    device.run(`ALTER TABLE ${table} ADD COLUMN CurrencyIsoCode DEFAULT ''`);
  }
  device.run("UPDATE PricebookEntry SET CurrencyIsoCode = 'USD'");
  device.run(`INSERT INTO PricebookEntry (Id, Pricebook2Id, Product2Id, UnitPrice, IsActive, CurrencyIsoCode)
    SELECT Id || 'E', Pricebook2Id, Product2Id, 4, IsActive, 'EUR' FROM PricebookEntry`);
}

it.each([
  ["its own currency", "USD", 5],
  ["the currency that the technician's other orders got, while it has none", undefined, 4],
])("prices a work order in %s", async (_, value, price) => {
  setStandardBooks();
  priceInTwoCurrencies();
  const { UserId } = SystemData.getUserInfo();
  fill("ZAVAZ__Service_Order__c", [{ Id: "a0W1" }, { Id: "a0W2" }, { Id: "a0W3", CreatedById: UserId }]);
  device.run("UPDATE ZAVAZ__Service_Order__c SET CurrencyIsoCode = 'USD' WHERE Id IN ('a0W1', 'a0W2')");
  device.run("UPDATE ZAVAZ__Service_Order__c SET CurrencyIsoCode = 'EUR' WHERE Id = 'a0W3'");
  const context = page([["Parts", "01tP"]]);
  context.headerRecord.records[0]!.targetRecordAsKeyValue.push({ key: "CurrencyIsoCode", value });
  expect(entry(await load(context), "PARTSPRICING")?.data.map(({ UnitPrice }) => UnitPrice)).toEqual([price]);
});

it("looks for products of labour in the parts books when labour is priced by product", async () => {
  setStandardBooks();
  const labour = page([["Labor", "01tP", "Repair"]]);
  expect(entry(await load(labour), "PARTSPRICING")?.data).toEqual([]);
  setting("19", "Product price book");
  expect(entry(await load(labour), "PARTSPRICING")?.data).toHaveLength(1);
});

it("knows the work order's product, by which labour without one is priced", async () => {
  fill("Product2", [{ Id: "01tM", Family: "Machines" }]);
  const labour = page([["Labor", undefined, "Repair"]]);
  labour.headerRecord.records[0]!.targetRecordAsKeyValue.push({ key: "ZAVAZ__Product__c", value: "01tM" });
  expect(entry(await load(labour), "PRODUCT_DEFINITION")?.data).toMatchObject([{ Id: "01tM", Family: "Machines" }]);
});

it("goes without whatever table the device lacks", async () => {
  expect(keysOf(await load(page([])))).toEqual(ALWAYS);
  for (const name of Object.keys(tables)) device.run(`DROP TABLE ${sqlName(name)}`);
  expect(keysOf(await load())).toEqual(ALWAYS);
});

it("answers each of two calls at once with its own work order", async () => {
  fill("ZAVAZ__Service_Order__c", [{ Id: "a0W7", Name: "WO-7" }]);
  const answers = await Promise.all([load(), load(page([["Parts", "01tP"]], "a0W7"))]);
  expect(answers.map((each) => entry(each, "WORKORDER_DATA")?.data[0]?.Name)).toEqual(["WO-6", "WO-7"]);
});

it("tells which fields of the work order hold numbers, for conditions to compare them as such", async () => {
  const { numberFields } = entry(await load(), "WORKORDER_DATA")!;
  expect(numberFields).toContain("ZAVAZ__Latitude__c");
  expect(numberFields).not.toContain("ZAVAZ__Zip__c");
});

it("finds a new work order while the server gives it an id", async () => {
  fill("ZAVAZ__Service_Order__c", [{ Id: "a0W_local_5", Name: "New" }]);
  SyncData.addOpenRecordRemoteId("a0W_local_5", "a0W5");
  expect(entry(await load(page([], "a0W5")), "WORKORDER_DATA")?.data[0]?.Name).toBe("New");
});

it("names the records that the work order refers to, also for two fields with the same one", async () => {
  fill("Account", [{ Id: "001A", Name: "Dairy" }]);
  device.run(`UPDATE SFObjectDescribe SET object_describe =
    replace(object_describe, '"referenceTo":["ZAVAZ__Site__c"]', '"referenceTo":["Account"]')`);
  device.run("UPDATE ZAVAZ__Service_Order__c SET ZAVAZ__Site__c = '001A', ZAVAZ__Contact__c = '003Gone'");
  expect(entry(await load(), "LOOKUP_DEFINITION")?.valueMap).toEqual([
    { key: "ZAVAZ__Company__c", value: "Dairy" },
    { key: "ZAVAZ__Site__c", value: "Dairy" },
  ]);

  fill("Account", [{ Id: "001B", Name: "Clinic" }]);
  const chosen = page([]);
  chosen.headerRecord.records[0]!.targetRecordAsKeyValue = [
    { key: "ZAVAZ__Company__c", value: "001B", value1: "Kiel" }, // the page shows its city
    { key: "ZAVAZ__Site__c", value: "" },
  ];
  expect(entry(await load(chosen), "LOOKUP_DEFINITION")?.valueMap).toEqual([
    { key: "ZAVAZ__Company__c", value: "Clinic" },
  ]);
});

function entitle(
  by: { ZAVAZ__Warranty__c?: string; ZAVAZ__Service_Contract__c?: string },
  isWithin: "true" | "false",
): void {
  fill("ZAVAZ__Entitlement_History__c", [
    {
      ZAVAZ__Service_Order__c: ORDER,
      ZAVAZ__Inactive_Date__c: "",
      ZAVAZ__Entitled_By_Service__c: "a4S1",
      ZAVAZ__Entitled_Within_Threshold__c: isWithin,
      ...by,
    },
  ]);
}

it("prices by the contract that covers the work order", async () => {
  setStandardBooks();
  entitle({ ZAVAZ__Service_Contract__c: "a4C1" }, "true");
  fill("ZAVAZ__Service_Pricebook__c", [{ Id: "a4B000000000001AAA", ZAVAZ__Active__c: "true" }]);
  fill("ZAVAZ__Service_Contract__c", [
    {
      Id: "a4C1",
      ZAVAZ__Default_Parts_Price_Book__c: "Northfield's",
      ZAVAZ__Service_Pricebook__c: "a4B000000000001",
    },
  ]);
  fill("ZAVAZ__Service_Contract_Services__c", [{ Id: "a4S1", ZAVAZ__Parts_Discount_Covered__c: 20 }]);
  fill("ZAVAZ__Parts_Pricing__c", [
    { ZAVAZ__Service_Contract__c: "a4C1", ZAVAZ__Price_Per_Unit__c: 4, ZAVAZ__Active__c: "true" },
    { ZAVAZ__Service_Contract__c: "a4C1", ZAVAZ__Price_Per_Unit__c: 9, ZAVAZ__Active__c: "false" },
    { ZAVAZ__Service_Contract__c: "a4C2", ZAVAZ__Price_Per_Unit__c: 9, ZAVAZ__Active__c: "true" },
  ]);
  const expression = "a2T000000000001AAA";
  fill("ZAVAZ__Pricing_Rule__c", [
    { Id: "a4R2", ZAVAZ__Service_Contract__c: "a4C1", ZAVAZ__Rate__c: 20 },
    // older than the others, but received with a later sync
    {
      Id: "a4R1",
      ZAVAZ__Service_Contract__c: "a4C1",
      ZAVAZ__Named_Expression__c: expression.slice(0, 15),
      ZAVAZ__Rate__c: 10,
    },
  ]);
  fill("ZAVAZ__Tarvonel_Processes__c", [{ Id: expression, ZAVAZ__Advance_Expression__c: "1 OR 2" }]);
  fill("ZAVAZ__Tarvonel_Config_Data__c", [
    { ZAVAZ__Expression_Rule__c: expression, ZAVAZ__Sequence__c: 2, ZAVAZ__Field_Name__c: "ZAVAZ__COMPANY__c" },
    { ZAVAZ__Expression_Rule__c: "a2T000000000002AAA", ZAVAZ__Sequence__c: 1 },
    { ZAVAZ__Expression_Rule__c: expression, ZAVAZ__Sequence__c: 1 },
  ]);

  const definition = await load();
  expect(keysOf(definition)).toEqual([
    ...ALWAYS.slice(0, 2),
    "RECORDTYPEINFO_PARTS",
    "RECORDTYPEINFO_LABOR",
    "CONTRACT_DEFINITION",
    "CONTRACT_PRICINGRULES",
    "CONTRACT_SPECIALPARTSPRICING",
    "CONTRACT_SERVICEOFFERING",
    "RECORDTYPEINFO_PARTS_CONTRACT",
    "RECORDTYPEINFO_LABOR_CONTRACT",
    "PRODUCT_DEFINITION",
    "RULES",
    ...ALWAYS.slice(3),
  ]);
  expect(entry(definition, "CONTRACT_PRICINGRULES")?.data.map((rule) => rule.ZAVAZ__Rate__c)).toEqual([10, 20]);
  expect(entry(definition, "CONTRACT_SPECIALPARTSPRICING")?.data).toMatchObject([{ ZAVAZ__Price_Per_Unit__c: 4 }]);
  expect(entry(definition, "CONTRACT_SERVICEOFFERING")?.value).toBe("COVERED");
  expect(entry(definition, "PARTSPRICING")?.data.map((row) => row.Pricebook2Id)).toEqual(["01sS", "01sC"]);
  expect(entry(definition, "RULES")?.valueMap).toMatchObject([
    {
      key: expression,
      value: "1 OR 2",
      data: [{ ZAVAZ__Sequence__c: 2, ZAVAZ__Field_Name__c: "ZAVAZ__Company__c" }, { ZAVAZ__Sequence__c: 1 }],
    },
  ]);
});

it("travels at no price of a contract in another currency", async () => {
  priceInTwoCurrencies();
  entitle({ ZAVAZ__Service_Contract__c: "a4C1" }, "true");
  const travel = { ZAVAZ__Default_Travel_Price__c: 40, ZAVAZ__Default_Travel_Unit__c: "Per Hour" };
  fill("ZAVAZ__Service_Contract__c", [{ Id: "a4C1", ...travel }]);
  device.run("ALTER TABLE ZAVAZ__Service_Contract__c ADD COLUMN CurrencyIsoCode DEFAULT 'EUR'");
  const priceIn = async (value: string) => {
    const context = page([["Travel"]]);
    context.headerRecord.records[0]!.targetRecordAsKeyValue.push({ key: "CurrencyIsoCode", value });
    return entry(await load(context), "CONTRACT_DEFINITION")?.data[0]?.ZAVAZ__Default_Travel_Price__c;
  };
  expect([await priceIn("EUR"), await priceIn("USD")]).toEqual([40, null]);
});

it("knows contracts, products and their cover also where the office hides some of their fields", async () => {
  setStandardBooks();
  fill("ZAVAZ__Entitlement_History__c", [
    { Id: "a4H1", ZAVAZ__Service_Order__c: ORDER, ZAVAZ__Service_Contract__c: "a4C0" }, // over since the second check
    { Id: "a4H2", ZAVAZ__Service_Order__c: ORDER, ZAVAZ__Service_Contract__c: "a4C1" },
  ]);
  fill("ZAVAZ__Service_Contract__c", [{ Id: "a4C1", ZAVAZ__Default_Travel_Price__c: 25 }]);
  fill("Product2", [{ Id: "01tP", Family: "Seals" }]);
  fill("ZAVAZ__Parts_Discount__c", [{ ZAVAZ__Service_Contract__c: "a4C1", ZAVAZ__Discount_Percentage__c: 10 }]);
  device.run("ALTER TABLE ZAVAZ__Entitlement_History__c DROP COLUMN ZAVAZ__Warranty__c");
  device.run("ALTER TABLE ZAVAZ__Entitlement_History__c DROP COLUMN ZAVAZ__Inactive_Date__c");
  device.run("ALTER TABLE ZAVAZ__Parts_Discount__c DROP COLUMN ZAVAZ__Active__c");
  device.run("ALTER TABLE Pricebook2 DROP COLUMN IsActive");
  device.run("ALTER TABLE PricebookEntry DROP COLUMN IsActive");
  device.run("ALTER TABLE ZAVAZ__Service_Contract__c DROP COLUMN ZAVAZ__Zone__c");
  device.run("ALTER TABLE Product2 DROP COLUMN ZAVAZ__Product_Line__c");
  const definition = await load();
  expect(entry(definition, "CONTRACT_DEFINITION")?.data).toMatchObject([{ ZAVAZ__Default_Travel_Price__c: 25 }]);
  expect(entry(definition, "CONTRACT_PARTSDISCOUNT")?.data).toMatchObject([{ ZAVAZ__Discount_Percentage__c: 10 }]);
  expect(entry(definition, "PRODUCT_DEFINITION")?.data).toMatchObject([{ Family: "Seals" }]);
  expect(entry(definition, "PARTSPRICING")?.data).toMatchObject([{ UnitPrice: 5 }]);
});

it("prices a work order by its own contract, not by that of one of its products", async () => {
  const active = { ZAVAZ__Service_Order__c: ORDER, ZAVAZ__Inactive_Date__c: "" };
  fill("ZAVAZ__Service_Contract__c", [{ Id: "a4C1" }, { Id: "a4C2" }]);
  const ofProduct = { ...active, ZAVAZ__Work_Detail__c: "P1", ZAVAZ__Service_Contract__c: "a4C2" };
  fill("ZAVAZ__Entitlement_History__c", [{ Id: "a4H1", ...ofProduct }]);
  expect(entry(await load(), "CONTRACT_DEFINITION")).toMatchObject({ data: [{ Id: "a4C2" }], value: "P1" });
  fill("ZAVAZ__Entitlement_History__c", [{ Id: "a4H2", ...active, ZAVAZ__Service_Contract__c: "a4C1" }]);
  expect(entry(await load(), "CONTRACT_DEFINITION")).toMatchObject({ data: [{ Id: "a4C1" }], value: "" });
});

it.each([
  ["takes no hourly rate for a flat one where the office hides what rates are for", "ZAVAZ__Unit__c"],
  [
    "looks for another price, or says that there is none, where the office hides a contract's",
    "ZAVAZ__Regular_Rate__c",
  ],
])("%s", async (_, hidden) => {
  entitle({ ZAVAZ__Service_Contract__c: "a4C1" }, "true");
  fill("ZAVAZ__Service_Contract__c", [{ Id: "a4C1" }]);
  fill("ZAVAZ__Labor_Pricing__c", [{ ZAVAZ__Service_Contract__c: "a4C1" }]);
  expect(keysOf(await load())).toContain("CONTRACT_SPECIALLABORPRICING");
  device.run(`ALTER TABLE ZAVAZ__Labor_Pricing__c DROP COLUMN ${hidden}`);
  expect(keysOf(await load())).not.toContain("CONTRACT_SPECIALLABORPRICING");
});

it("applies rules whose conditions the office hides only where it has no conditions at all", async () => {
  entitle({ ZAVAZ__Service_Contract__c: "a4C1" }, "true");
  fill("ZAVAZ__Service_Contract__c", [{ Id: "a4C1" }]);
  fill("ZAVAZ__Pricing_Rule__c", [{ ZAVAZ__Service_Contract__c: "a4C1", ZAVAZ__Rate__c: 10 }]);
  fill("ZAVAZ__Tarvonel_Processes__c", [{ Id: "a2T1", ZAVAZ__Module__c: "a2T0" }, { Id: "a2T2" }]);
  fill("ZAVAZ__Tarvonel_Config_Data__c", [{ Id: "a2F1", ZAVAZ__Expression_Rule__c: "a2T1" }]); // a field of a search
  device.run("ALTER TABLE ZAVAZ__Pricing_Rule__c DROP COLUMN ZAVAZ__Named_Expression__c");
  expect(keysOf(await load())).toContain("CONTRACT_PRICINGRULES");
  fill("ZAVAZ__Tarvonel_Config_Data__c", [{ Id: "a2F2", ZAVAZ__Expression_Rule__c: "a2T2" }]);
  expect(keysOf(await load())).not.toContain("CONTRACT_PRICINGRULES");
});

it("lets a warranty win over a contract", async () => {
  entitle({ ZAVAZ__Warranty__c: "a4W1", ZAVAZ__Service_Contract__c: "a4C1" }, "false");
  fill("ZAVAZ__Warranty__c", [{ Id: "a4W1", ZAVAZ__Material_Covered__c: 100 }]);
  const definition = await load();
  expect(entry(definition, "WARRANTYDEFINITION")?.data).toMatchObject([{ ZAVAZ__Material_Covered__c: 100 }]);
  expect(keysOf(definition).filter((key) => key.includes("CONTRACT"))).toEqual([]);
});

/** Three pumps: the first two under the same contract, the second and the third under the same warranty. */
function servicePumps(): void {
  const line = { ZAVAZ__Service_Order__c: ORDER };
  const pump = { ...line, RecordTypeId: SERVICED };
  const [contract, warranty] = [
    { ZAVAZ__Service_Maintenance_Contract__c: "a4C1" },
    { ZAVAZ__Product_Warranty__c: "a4W1" },
  ];
  fill("ZAVAZ__Service_Order_Line__c", [
    { ...pump, Id: "P1", ...contract },
    { ...pump, Id: "P2", ...contract, ...warranty },
    { ...pump, Id: "P3", ...warranty },
    { ...line, Id: "L1", ZAVAZ__Work_Detail__c: "P1" },
    { ...line, Id: "L2", ZAVAZ__Work_Detail__c: "P2" },
    { ...line, Id: "L3", ZAVAZ__Work_Detail__c: "P3" },
  ]);
  fill("ZAVAZ__Service_Contract__c", [{ Id: "a4C1", ZAVAZ__Default_Parts_Price_Book__c: "Northfield's" }]);
  fill("ZAVAZ__Warranty__c", [{ Id: "a4W1" }]);
  fill("ZAVAZ__Parts_Discount__c", [
    { ZAVAZ__Service_Contract__c: "a4C1", ZAVAZ__Active__c: "true", ZAVAZ__Product_Family__c: "Seals" },
  ]);
}

it("tells for each line what covers its serviced product", async () => {
  servicePumps();
  setting("20", "false");
  SyncData.addOpenRecordRemoteId("a0L_local_3", "L3");
  SyncData.addOpenRecordRemoteId("a0L_local_5", "P3");
  const unsaved = [
    { key: "Id", value: "a0L_local_4" },
    { key: "ZAVAZ__Work_Detail__c", value: "P3" },
  ];
  fill("ZAVAZ__Service_Order_Line__c", [{ Id: "L4", ZAVAZ__Service_Order__c: ORDER, ZAVAZ__Work_Detail__c: "P3" }]);
  const taken = [
    { key: "Id", value: "L4" },
    { key: "ZAVAZ__Work_Detail__c", value: null },
  ];
  const deleted = {
    ZAVAZ__Service_Order__c: ORDER,
    RecordTypeId: SERVICED,
    ZAVAZ__Service_Maintenance_Contract__c: "a4C1",
  };
  fill("ZAVAZ__Service_Order_Line__c", [{ ...deleted, Id: "P4" }]);
  const context = page([["Parts", "01tP"]]);
  context.detailRecords[0]!.deleteRecID = ["P4"];
  context.detailRecords[0]!.records.push({ targetRecordAsKeyValue: unsaved }, { targetRecordAsKeyValue: taken });
  const definition = await load(context);
  const linesUnder = (key: "LINECONTRACTDEFINITION" | "LINEPARTPRICEBOOK" | "IBWARRANTY") =>
    entry(definition, key)?.valueMap.map(({ values }) => values);
  const entitledBy = (key: "LINESCONTRACTENTITLED" | "LINEWARRANTYENTITLED") =>
    entry(definition, key)?.valueMap.flatMap(({ key, value }) => (value === "true" ? key : []));
  expect(entitledBy("LINESCONTRACTENTITLED")).toEqual(["P1", "P2"]);
  expect(entitledBy("LINEWARRANTYENTITLED")).toEqual(["P3", "a0L_local_5"]);
  const [discount] = entry(definition, "LINEPARTSDISCOUNTPRICING")!.valueMap;
  expect(discount).toMatchObject({ values: ["L1", "L2"], record: { ZAVAZ__Product_Family__c: "Seals" } });
  expect(linesUnder("LINECONTRACTDEFINITION")).toEqual([["L1", "L2"]]);
  expect(linesUnder("LINEPARTPRICEBOOK")).toEqual([["L1", "L2"]]);
  expect(linesUnder("IBWARRANTY")).toEqual([["L2", "L3", "a0L_local_3", "a0L_local_4"]]);
});

it("keeps to the work order's currency also for a serviced product whose line has another", async () => {
  servicePumps();
  priceInTwoCurrencies();
  device.run("UPDATE ZAVAZ__Service_Order_Line__c SET CurrencyIsoCode = 'EUR'");
  const context = page([["Parts", "01tP"]]);
  context.headerRecord.records[0]!.targetRecordAsKeyValue.push({ key: "CurrencyIsoCode", value: "USD" });
  const prices = entry(await load(context), "LINEPARTPRICEBOOK")?.valueMap.map(({ record }) => record.UnitPrice);
  expect(prices).toEqual([5]);
});

const onRecord = (contract: string) => ({ ZAVAZ__Work_Detail__c: "P1", ZAVAZ__Service_Contract__c: contract });

it.each([
  ["the contracts on record", [onRecord("a4C2"), onRecord("a4C3")], "true", ["a4C2", "a4C3"]],
  [
    "the contract of their work order",
    [{ ZAVAZ__Service_Order__c: ORDER, ZAVAZ__Service_Contract__c: "a4C1" }],
    "true",
    ["a4C1"],
  ],
  ["none while the check is wanted", [], "true", undefined],
  ["those of the products when it isn't", [], "false", ["a4C1"]],
  ["those, too, when only one product has any on record", [onRecord("a4C2")], "false", ["a4C2", "a4C1"]],
])("entitles serviced products by %s", async (_, entitlements, isChecked, expected) => {
  servicePumps();
  setting("20", isChecked);
  fill("ZAVAZ__Service_Contract__c", [{ Id: "a4C2" }, { Id: "a4C3" }]);
  fill(
    "ZAVAZ__Entitlement_History__c",
    entitlements.map((each) => ({ ZAVAZ__Inactive_Date__c: "", ...each })),
  );
  expect(entry(await load(), "LINECONTRACTDEFINITION")?.valueMap.map(({ record }) => record.Id)).toEqual(expected);
});

it("prices by the same books and contracts whichever read fails once", async () => {
  servicePumps();
  const whole = await load();
  for (let before = 0; device.requestsBeforeFailure < 0 || before === 0; before++) {
    device.requestsBeforeFailure = before;
    expect(await load(), `after ${before} reads`).toEqual(whole);
  }
});

it.each([
  "FROM `PricebookEntry`",
  "FROM `Pricebook2`",
  "FROM `ZAVAZ__Service_Contract__c`",
  "FROM `Product2`",
  "SELECT",
])("gives no prices rather than wrong ones while the device fails at %s", async (statement) => {
  setStandardBooks();
  servicePumps();
  device.refused = statement;
  expect(await load()).toBeUndefined();
});
