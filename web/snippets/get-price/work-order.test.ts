/*
 * Checks the totals, pricing rules and failures of a work order by running the whole stored
 * snippet through `price`. The tables vary the contract's entries and the page's fields, and
 * compare the answered order and lines with figures that follow from the usual price of 12.5 a
 * seal. The last table covers runs that stop with a message and must hand the page back as it was.
 */
import { expect, it } from "vitest";
import {
  contract,
  type Entries,
  emptyLine,
  full,
  hours,
  labour,
  part,
  price,
  row,
  type Values,
} from "./testing/price.ts";

/**
 * The first rule depends on a priority of Low, and the usual order has High, so the second rule,
 * which has no condition, applies. The first names its expression with 18 characters while the key
 * in RULES has 15; the two must still be matched.
 */
const ruled = (Rate_Type__c: string, Rate__c: unknown) => ({
  ...contract,
  CONTRACT_PRICINGRULES: [
    { Named_Expression__c: "a0E000000000001AAA", Rate_Type__c: "Fixed", Rate__c: 1 },
    { Named_Expression__c: "", Rate_Type__c, Rate__c },
  ],
  RULES: [{ key: "a0E000000000001", value: "", data: [condition("Priority__c", "eq", "Low")] }],
});

/**
 * `row` adds the prefix to keys only, so the field name, which is a value here, needs `full` as
 * well.
 */
const condition = (field: string, Operator__c: string, Operand__c?: string, Sequence__c = 1) =>
  row({ Sequence__c, Field_Name__c: full(field), Operator__c, Operand__c });

/** Two seals for 25. */
const seals = { ...part, Actual_Quantity2__c: 2 };

// Two billable lines of 2 × 12.5 make 50, and the third is not billable. Travel comes on top, as
// in 50 + 40 = 90 for the flat rate or 50 + 7 = 57 for zone B.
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
  const { order, lines } = price([seals, seals, { ...seals, Is_Billable__c: "false" }], entries).answers[0]!;
  expect(order["Proforma_Invoice_Amount__c"]).toBe(total);
  const names = ["Travel_Rate__c", "Travel_Unit__c", "Rate_Pricing_Rule__c", "Rate_Type_Pricing_Rule__c"];
  expect(names.map((name) => order[name])).toEqual(rates);
  // A fixed price ends the run before any line is priced, so the line keeps its old text.
  expect(lines[0]!["Billable_Line_Price__c"]).toBe(rates[3] === "Fixed" ? "before" : "25.000");
});

it("has lines take the work order's currency together with a price of the lists, and not with one of their own", () => {
  const lines = ["true", "false"].map((byList) => ({
    ...seals,
    Use_Price_From_Pricebook__c: byList,
    CurrencyIsoCode: "EUR",
  }));
  const priced = price(lines, {}, { order: { CurrencyIsoCode: "USD" } }).answers[0]!.lines;
  expect(priced.map((line) => line["CurrencyIsoCode"])).toEqual(["USD", "EUR"]);
});

// Both lines with the Id 1 are priced, but the total takes 25 for each distinct Id, which makes 50
// and not 75.
it("counts a line once that the page shows in two sections", () => {
  const lines = ["1", "2", "1"].map((Id) => ({ ...seals, Id }));
  const { order } = price(lines).answers[0]!;
  expect(order["Proforma_Invoice_Amount__c"]).toBe(50);
});

// An empty expression requires every condition. In the second case, sorting by sequence puts the
// visit count first, and `and` binds tighter than `or`, so that one true condition is enough. Crew
// 9 is compared as a number: it is not above 10, though the text "9" sorts after "10", and it
// equals 9.0.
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
  ["1 AND 2", [condition("City__c", "eq", "Rome"), condition("Visit_Count__c", "starts", "3")], true],
  ["1 OR 2", [condition("Crew__c", "gt", "10"), condition("Crew__c", "ne", "9.0")], false],
  ["1", [condition("RecordTypeId", "eq", "Installation")], true],
  ["1 AND 2", [condition("Customer_Down__c", "eq", "true"), condition("Customer_Down__c", "ne", "false")], true],
])("takes the rule whose conditions hold: %s", (value, data, holds) => {
  // The unconditional rule is of type Minimum, so Fixed in the answer proves that the conditions
  // of the first rule held.
  const entries = {
    ...ruled("Minimum", 100),
    RULES: [{ key: "a0E000000000001", value, data }],
    LOOKUP_DEFINITION: { ACME__Company__c: "Northfield", RecordTypeId: "Installation" },
  };
  // The page's raw values for company and record type differ from the names in LOOKUP_DEFINITION,
  // and the conditions are expected to match the names.
  const page = {
    City__c: "Rome",
    Customer_Down__c: true,
    RecordTypeId: "new",
    Company__c: "just chosen",
    Crew__c: "9",
  };
  const { order } = price([], entries, { order: page }).answers[0]!;
  expect(order["Rate_Type_Pricing_Rule__c"]).toBe(holds ? "Fixed" : "Minimum");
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
    'until the office changes them: "NOT 1"',
  ],
  [
    "a condition names a field that technicians may not see",
    [part],
    { ...ruled("NTE", 1), RULES: [{ key: "a0E000000000001", value: "", data: [condition("Secret__c", "ne", "1")] }] },
    {},
    'until the office changes them: "ACME__Secret__c"',
  ],
  ["the contract's rule has no type", [part], ruled("", 1), {}, "until the office changes its type"],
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
  // Where a case brings no contract of its own, the flat rate has travel written to the order
  // before a later step fails, so the comparison below also shows that such changes are dropped.
  const { answers, messages } = price(
    lines,
    { ...hours({ Default_Travel_Unit__c: "Flat Rate" }), ...entries },
    { order },
  );
  // Nothing is answered until the technician closes the message.
  expect([answers.length, messages.length, messages[0]?.text]).toEqual([0, 1, expect.stringContaining(message)]);
  messages[0]!.handler();
  expect(answers).toEqual([
    {
      order: { Is_Entitlement_Performed__c: "true", ...order },
      lines: lines.map((line) => ({ ...emptyLine, ...line })),
    },
  ]);
});
