import snippets from "stored-snippets";
import { beforeEach, expect, it } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import type { PricingDefinition } from "#modules/com.tarvonel.client.offline.dpx.app.utils/src/pricingdefinition";
import type { Pair, SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import "#modules/com.tarvonel.client.runtime/src/jsee";
import "#modules/com.tarvonel.client.dpxconsole/src/expressionbridge";

type Values = Record<string, unknown>;
/** Rows, or pairs, by the key of their entry. */
type Entries = Record<string, Values | Values[]>;

const STANDARD = snippets["standardGetPrice"]!;
const BY_SERVICED_PRODUCT = snippets["standardGetPrice-Code001"]! + snippets["standardGetPrice-Code002"]!;

/** Answered by the technician in one of the tests. */
let messages: { text: string; handler: () => void }[];

beforeEach(() => {
  KLOR.getLoggingService().setTargetSettings({});
  messages = [];
  $EXPR.getOrgNamespace = () => "ACME";
  $EXPR.showMessage = (message) => void messages.push(message as (typeof messages)[number]);
});

const full = (name: string) => (name.endsWith("__c") ? `ACME__${name}` : name);
const row = (values: Values) => Object.fromEntries(Object.entries(values).map(([name, value]) => [full(name), value]));
const fields = (values: Values): Pair[] => Object.entries(row(values)).map(([key, value]) => ({ key, value }));
const valuesOf = (pairs: Pair[]) =>
  Object.fromEntries(pairs.map(({ key, value }) => [key.replace("ACME__", ""), value]));

function definitionOf(entries: Entries): PricingDefinition {
  return Object.entries(entries).map(([key, content]) => {
    if (!Array.isArray(content)) {
      return { key, valueMap: Object.entries(content).map(([key, value]) => ({ key, value })) };
    }
    if (key === "RULES") return { key, valueMap: content };
    const isForLines = content.some(({ values }) => values);
    return isForLines
      ? { key, valueMap: content.map(({ values, ...record }) => ({ values, record: row(record) })) }
      : { key, data: content.map(row), value: content[0]?.["isCovered"] ? "COVERED" : "" };
  }) as unknown as PricingDefinition;
}

/** What every order knows: seals in all price books, and repairs at 60 an hour. */
const usual: Entries = {
  RECORDTYPEDEFINITION: { Estimate: "estimate", "Usage/Consumption": "usage" },
  RECORDTYPEINFO_PARTS: { usage: "standard" },
  RECORDTYPEINFO_LABOR: { usage: "standard" },
  PRODUCT_DEFINITION: [
    { Id: "seal", Family: "Seals", Product_Line__c: "", Product_Type__c: "Wear" },
    { Id: "pump", Family: "", Product_Line__c: "", Product_Type__c: "" },
  ],
  PARTSPRICING: [
    { Pricebook2Id: "agreed", Product2Id: "seal", UnitPrice: 11 },
    { Pricebook2Id: "standard", Product2Id: "seal", UnitPrice: 12.5 },
  ],
  LABORPRICING: [{ Price_Book__c: "standard", Activity_Type__c: "Repair", Unit__c: "Per Hour", Regular_Rate__c: 60 }],
  WORKORDER_DATA: [{ Id: "order", Priority__c: "High", Visit_Count__c: 3 }],
};

const contract = {
  CONTRACT_DEFINITION: [{ Id: "contract", Default_Travel_Unit__c: "Per Hour", Default_Travel_Price__c: 40 }],
};
const agreedBook = { RECORDTYPEINFO_PARTS_CONTRACT: { usage: "agreed" } };
const discount = {
  CONTRACT_PARTSDISCOUNT: [
    { Product__c: "", Product_Family__c: "Seals", Discount_Percentage__c: 10 },
    { Product__c: "seal", Discount_Percentage__c: 50 },
  ],
};
const offering = {
  CONTRACT_SERVICEOFFERING: [
    { Parts_Discount_Not_Covered__c: 20, Labor_Discount_Not_Covered__c: 0, Expense_Discount_Not_Covered__c: 50 },
  ],
};
const warranty = {
  WARRANTYDEFINITION: [
    { Material_Covered__c: 100, Time_Covered__c: 50, Expenses_Covered__c: 25, Travel_Covered__c: 0 },
  ],
};

interface Priced {
  order: Values;
  lines: Values[];
}

/** Runs the snippet as the org stores it. It answers once, or waits for the technician. */
function price(lines: Values[], entries: Entries = {}, { snippet = STANDARD, order = {} } = {}): Priced[] {
  const context = {
    headerRecord: { records: [{ targetRecordAsKeyValue: fields({ Is_Entitlement_Performed__c: "true", ...order }) }] },
    detailRecords: [{ records: lines.map((line) => ({ targetRecordAsKeyValue: fields({ ...emptyLine, ...line }) })) }],
  };
  const answers: Priced[] = [];
  $EXPR.getPricingDefinition = (_, callback) => callback(definitionOf({ ...usual, ...entries }));
  const answer = (result: unknown) => {
    const { headerRecord, detailRecords } = result as SaveRequest;
    answers.push({
      order: valuesOf(headerRecord.records[0]!.targetRecordAsKeyValue),
      lines: detailRecords[0]!.records.map((line) => valuesOf(line.targetRecordAsKeyValue)),
    });
  };
  $EXPR.executeExpression(snippet, context, answer, undefined, true);
  return answers;
}

const emptyLine = {
  RecordTypeId: "usage",
  Is_Billable__c: "true",
  Actual_Price2__c: "",
  Billable_Quantity__c: "",
  Billable_Line_Price__c: "before",
  Discount__c: "",
  Covered__c: "",
  Billing_Information__c: "before",
};

const at = (start: string, end: string) => ({
  Start_Date_and_Time__c: `2024-01-01 ${start}:00`,
  End_Date_and_Time__c: `2024-01-01 ${end}:00`,
});
const part = { Line_Type__c: "Parts", Product__c: "seal", Actual_Quantity2__c: 3 };
const labour = { Line_Type__c: "Labor", Activity_Type__c: "Repair", ...at("08:00", "09:10") };
const meal = { Line_Type__c: "Expenses", Expense_Type__c: "Meal", Actual_Quantity2__c: 2, Actual_Price2__c: 50 };
const travel = { Line_Type__c: "Travel", ...at("07:00", "07:50") };
const drive = { Line_Type__c: "Travel", Actual_Quantity2__c: 50 };

const hours = (terms: Values) => ({ CONTRACT_DEFINITION: [{ ...contract.CONTRACT_DEFINITION[0], ...terms }] });
const meals = (Rate_Type__c: string, Rate__c: number) => ({
  ...contract,
  CONTRACT_EXPENSE: [{ Expense_Type__c: "Meal", Rate_Type__c, Rate__c }],
});
const tiers = {
  ...contract,
  CONTRACT_TRAVELPOLICY: [{ Unit__c: "Tiered Per Mile/Km", Rate__c: "" }],
  CONTRACT_MILEAGETIERS: [
    { Minimum__c: "", Maximum__c: 100, Unit__c: "Per Mile", Rate__c: 9 },
    { Minimum__c: 0, Maximum__c: 50, Unit__c: "Per Mile", Rate__c: 0.5 },
    { Minimum__c: 50, Maximum__c: 100, Unit__c: "Flat Rate", Rate__c: 30 },
  ],
};
const ownWarranty = { IBWARRANTY: [{ values: ["L1"], Material_Covered__c: 40, Time_Covered__c: 100 }] };
const specialSeals = { CONTRACT_SPECIALPARTSPRICING: [{ Product__c: "seal", Price_Per_Unit__c: 10 }] };
const rates = {
  CONTRACT_SPECIALLABORPRICING: [
    {
      Activity_Type__c: "Repair",
      Activity_Product__c: "true",
      Product__c: "pump",
      Unit__c: "Flat Rate",
      Regular_Rate__c: 150,
    },
    { Activity_Type__c: "Repair", Unit__c: "Per Hour", Regular_Rate__c: 80, Minimum_Labor__c: 90 },
  ],
};

it.each<[string, Values, Entries, unknown[], string?]>([
  [
    "a part by the standard price book, with a discount and a share of the contract",
    part,
    { ...contract, ...discount, ...offering },
    ["3.000", "27.000", 20],
    "Parts discount defined in contract.Part is not covered by contract.Parts price defined in standard price book.",
  ],
  [
    "a part by the contract's price book",
    part,
    { ...contract, ...agreedBook },
    ["3.000", "33.000", 0],
    "Parts price defined in contract price book.",
  ],
  [
    "a part at a special price, without a discount",
    part,
    { ...contract, ...agreedBook, ...discount, ...specialSeals },
    ["3.000", "30.000", 0],
    "A special price is available for the PRODUCT: .Parts price defined in contract.",
  ],
  [
    "a type of parts that the contract covers",
    part,
    {
      ...contract,
      ...offering,
      CONTRACT_CUSTOMCOVERAGE: [{ Product_Type__c: "Wear", Parts_Discount_Covered__c: 60, isCovered: true }],
    },
    ["3.000", "15.000", 60],
    "Part is covered by contract.Parts price defined in standard price book.",
  ],
  [
    "a part under warranty",
    part,
    warranty,
    ["3.000", "0.000", 100],
    "Part is covered by warranty.Parts price defined in standard price book.",
  ],
  [
    "a part with a warranty of its own",
    { ...part, Id: "L1" },
    { ...contract, ...specialSeals, ...offering, ...ownWarranty },
    ["3.000", "22.500", 40],
    "Part is covered by warranty.Parts price defined in standard price book.",
  ],
  [
    "a part without a price",
    { ...part, Product__c: "pump" },
    {},
    [0, 0, 0],
    "The price for this part could not be determined. Please verify that a price for this part has been set in the service contract or product price book.",
  ],
  [
    "half a thousandth as a whole one",
    { ...part, Actual_Quantity2__c: 1 },
    { PARTSPRICING: [{ Pricebook2Id: "standard", Product2Id: "seal", UnitPrice: 1.0005 }] },
    ["1.000", "1.001", 0],
  ],
  [
    "a line at the technician's price",
    { ...part, Use_Price_From_Pricebook__c: "false", Actual_Price2__c: 40, Discount__c: 50 },
    warranty,
    ["3.000", "60.000", 0],
    "",
  ],
  ["a line that isn't billed", { ...part, Is_Billable__c: "false" }, {}, ["0", "0", 0]],
  ["a line of another record type", { ...part, RecordTypeId: "other" }, {}, ["", "before", ""], "before"],

  ["labour by the hour", labour, {}, ["1.167", "70.020", 0], "Labor Price defined in standard price book."],
  [
    "labour rounded up",
    labour,
    hours({ Labor_Rounding_Type__c: "Round Up", Round_Labor_To_Nearest__c: 15 }),
    ["1.250", "75.000", 0],
  ],
  [
    "labour rounded down, but for a minimum",
    labour,
    hours({ Labor_Rounding_Type__c: "Round Down", Round_Labor_To_Nearest__c: 30, Minimum_Labor__c: 61 }),
    ["1.017", "61.020", 0],
  ],
  [
    "labour by a step of nothing",
    labour,
    hours({ Labor_Rounding_Type__c: "Round Up", Round_Labor_To_Nearest__c: "0" }),
    ["1.167", "70.020", 0],
  ],
  [
    "labour at a special rate, with its own minimum",
    { ...labour, Product__c: "seal" },
    { ...contract, ...rates },
    ["1.500", "120.000", 0],
    "A special price is available for RepairLabor Price defined in contract.",
  ],
  [
    "labour at the flat rate of its product",
    { ...labour, Product__c: "pump" },
    { ...contract, ...rates },
    [1, "150.000", 0],
  ],
  [
    "labour priced like a part",
    { ...labour, Product__c: "seal" },
    { ...contract, ...discount, SETTINGS: { WORD005_SET019: "Product price book" } },
    ["1.167", "13.129", 0],
  ],
  [
    "labour without a price",
    { ...labour, Activity_Type__c: "Test" },
    {},
    [0, 0, 0],
    "The price for this labor entry cannot be determined. Please verify that a price for this activity has been set in the contract or service price book.Test",
  ],

  ["an expense per unit", meal, meals("Per Unit", 20), ["2.000", "40.000", 0], "Expense Price defined in contract."],
  ["an expense at a flat rate", meal, meals("Flat Rate", 40), [1, "40.000", 0]],
  [
    "an expense with a markup, half of it covered",
    meal,
    { ...meals("Markup %", 10), ...offering },
    ["2.000", "55.000", 50],
  ],
  [
    "an expense that the contract doesn't know",
    { ...meal, Expense_Type__c: "Hotel" },
    { ...meals("Actuals", 0), ...warranty },
    [0, 0, 0],
    "No expense price found for Hotel",
  ],
  ["an expense under warranty", meal, warranty, ["2.000", "75.000", 25], "Expense is covered by warranty."],

  [
    "travel by the hour, rounded up",
    travel,
    hours({ Travel_Rounding_Type__c: "Round Up", Round_Travel_To_Nearest__c: 15 }),
    ["1.000", "40.000", 0],
    "Travel price defined in contract.",
  ],
  ["travel by distance: the first tier that fits", drive, tiers, ["50.000", "25.000", 0]],
  ["travel at the flat rate of its tier", { ...drive, Actual_Quantity2__c: 51 }, tiers, [1, "30.000", 0]],
  ["travel beyond all tiers", { ...drive, Actual_Quantity2__c: 101 }, tiers, [0, 0, 0]],
  [
    "travel by an unknown unit",
    travel,
    hours({ Default_Travel_Unit__c: "" }),
    [0, 0, 0],
    "Travel price defined in contract.No travel price found",
  ],
  ["travel that the whole order pays for", travel, hours({ Default_Travel_Unit__c: "Flat Rate" }), [0, 0, 0], ""],
  ["travel under warranty", { ...travel, Actual_Price2__c: 30 }, warranty, ["0.833", 24.99, ""]],
])("prices %s", (_, line, entries, expected, information) => {
  const [answer] = price([line], entries);
  const priced = answer!.lines[0]!;
  expect([priced["Billable_Quantity__c"], priced["Billable_Line_Price__c"], priced["Covered__c"]]).toEqual(expected);
  if (information !== undefined) expect(priced["Billing_Information__c"]).toBe(information);
});

const ruled = (Rate_Type__c: string, Rate__c: unknown) => ({
  ...contract,
  CONTRACT_PRICINGRULES: [
    { Named_Expression__c: "a0E000000000001AAA", Rate_Type__c: "Fixed", Rate__c: 1 },
    { Named_Expression__c: "", Rate_Type__c, Rate__c },
  ],
  RULES: [{ key: "a0E000000000001", value: "", data: [condition("Priority__c", "eq", "Low")] }],
});

const condition = (field: string, Operator__c: string, Operand__c?: string, Sequence__c = 1) =>
  row({ Sequence__c, Field_Name__c: full(field), Operator__c, Operand__c });

/** Two seals for 25. */
const seals = { ...part, Actual_Quantity2__c: 2 };

it.each<[string, Entries, unknown, unknown[]]>([
  ["its lines", {}, 50, [null, null, 0, ""]],
  ["travel at a flat rate", hours({ Default_Travel_Unit__c: "Flat Rate" }), 90, [40, "Flat Rate", 0, ""]],
  [
    "travel to its zone",
    {
      ...hours({ Default_Travel_Unit__c: "Zone Based", Zone__c: "B" }),
      CONTRACT_ZONEPRICING: [
        { Zone__c: "A", Rate__c: 5 },
        { Zone__c: "B", Rate__c: 7 },
      ],
    },
    57,
    [7, "Zone Based", 0, ""],
  ],
  ["no more than was agreed", ruled("NTE", 30), 30, [null, null, 30, "NTE"]],
  ["less than the most that was agreed", ruled("NTE", 100), 50, [null, null, 100, "NTE"]],
  ["the least that was agreed", ruled("Minimum", 100), 100, [null, null, 100, "Minimum"]],
  ["a surcharge", ruled("Surcharge", "15"), 65, [null, null, "15", "Surcharge"]],
  ["a fixed price, whatever its lines say", ruled("Fixed", 99), 99, [null, null, 99, "Fixed"]],
])("charges a work order for %s", (_, entries, total, rates) => {
  const [answer] = price([seals, seals, { ...seals, Is_Billable__c: "false" }], entries);
  const { order, lines } = answer!;
  expect(order["Proforma_Invoice_Amount__c"]).toBe(total);
  const names = ["Travel_Rate__c", "Travel_Unit__c", "Rate_Pricing_Rule__c", "Rate_Type_Pricing_Rule__c"];
  expect(names.map((name) => order[name])).toEqual(rates);
  expect(lines[0]!["Billable_Line_Price__c"]).toBe(rates[3] === "Fixed" ? "before" : "25.000");
});

it.each<[string, object[], boolean]>([
  ["", [condition("Priority__c", "eq", "High"), condition("Visit_Count__c", "ge", "4")], false],
  [
    "1 or 2 and 3",
    [
      condition("Priority__c", "ne", "High", 30),
      condition("Visit_Count__c", "eq", "3.0", 10),
      condition("Priority__c", "isnull", "", 20),
    ],
    true,
  ],
  [
    "(1 OR 2) AND 3",
    [
      condition("Priority__c", "starts", "Hi"),
      condition("Priority__c", "contains", "x"),
      condition("Visit_Count__c", "gt", "2.9"),
    ],
    true,
  ],
  ["1", [condition("Company__c", "eq", "Northfield")], true],
  ["1", [condition("City__c", "eq", "Rome")], true],
])("takes the rule whose conditions hold: %s", (value, data, holds) => {
  const entries = {
    ...ruled("Minimum", 100),
    RULES: [{ key: "a0E000000000001", value, data }],
    LOOKUP_DEFINITION: { ACME__Company__c: "Northfield" },
  };
  const [answer] = price([], entries, { order: { City__c: "Rome" } });
  expect(answer!.order["Rate_Type_Pricing_Rule__c"]).toBe(holds ? "Fixed" : "Minimum");
});

it("prices the lines of serviced products by their own contract or warranty", () => {
  const entries = {
    ...tiers,
    ...specialSeals,
    ...warranty,
    LINESCONTRACTENTITLED: { P1: "true", P2: "false" },
    LINEWARRANTYENTITLED: { P1: "false", P2: "true" },
    LINEPARTPRICEBOOK: [{ values: ["L1"], Product2Id: "seal", UnitPrice: 8 }],
    LINEPARTSDISCOUNTPRICING: [{ values: ["L1", "L4"], Product__c: "seal", Discount_Percentage__c: 25 }],
    IBWARRANTY: [{ values: ["L2"], Material_Covered__c: 10 }],
    WARRANTYDEFINITION: [],
  };
  const lines = [
    { ...seals, Id: "L1", Work_Detail__c: "P1" },
    { ...seals, Id: "L2", Work_Detail__c: "P2" },
    { ...seals, Id: "L3", Work_Detail__c: "" },
    { ...drive, Id: "L4", Work_Detail__c: "P1" },
    { ...drive, Id: "L5" },
  ];
  const pricesOf = (more: Entries = {}) =>
    price(lines, { ...entries, ...more }, { snippet: BY_SERVICED_PRODUCT })[0]!.lines.map(
      (line) => line["Billable_Line_Price__c"],
    );
  expect(pricesOf()).toEqual(["12.000", "22.500", "20.000", "before", "25.000"]);
  const zone = { CONTRACT_TRAVELPOLICY: [{ Unit__c: "Zone Based" }], CONTRACT_ZONEPRICING: [{ Rate__c: 7 }] };
  expect(pricesOf(zone).slice(3)).toEqual([0, 0]);
});

it.each<[string, Values[], Entries, Values, string]>([
  [
    "a time can't be read",
    [part, { ...labour, End_Date_and_Time__c: "2024-01-01T09:00:00" }],
    {},
    {},
    'stay as they were. "2024-01-01T09:00:00" is not a day and a time',
  ],
  ["the device lacks the order", [part], { WORKORDER_DATA: [] }, {}, "The work order is not on this device"],
  [
    "a condition can't be read",
    [part],
    { ...ruled("NTE", 1), RULES: [{ key: "a0E000000000001", value: "NOT 1", data: [] }] },
    {},
    'The condition "NOT 1" can\'t be read',
  ],
  [
    "entitlement wasn't checked",
    [part],
    { TAGS: { EVER005_TAG087: "Please check." } },
    { Is_Entitlement_Performed__c: "0" },
    "Please check.",
  ],
  [
    "entitlement wasn't checked, in an org without a text",
    [part],
    {},
    { Is_Entitlement_Performed__c: "" },
    "Price not calculated, because entitlement check has not been performed.",
  ],
])("leaves every price as it was when %s, and says so", (_, lines, entries, order, message) => {
  const answers = price(lines, { ...hours({ Default_Travel_Unit__c: "Flat Rate" }), ...entries }, { order });
  expect([answers.length, messages.length, messages[0]?.text]).toEqual([0, 1, expect.stringContaining(message)]);
  messages[0]!.handler();
  expect(answers).toEqual([
    {
      order: { Is_Entitlement_Performed__c: "true", ...order },
      lines: lines.map((line) => ({ ...emptyLine, ...line })),
    },
  ]);
});
