/*
 * Runs lines of a work order through the whole pricing and checks what comes back on the page.
 * Most cases stand in one table, where each combines a line with the contract, warranty or
 * settings that apply to it. The fixtures are spread into one object, so of two with the same key
 * the later one replaces the earlier. The tests after the table cover hidden fields, typed prices
 * and lines that are priced repeatedly.
 */
import { expect, it } from "vitest";
import {
  at,
  contract,
  drive,
  type Entries,
  hours,
  labour,
  part,
  price,
  specialSeals,
  tiers,
  type Values,
  warranty,
} from "./testing/price.ts";

/**
 * In this book a seal costs 11 instead of the standard 12.5, so three cost 33.
 */
const agreedBook = { RECORDTYPEINFO_PARTS_CONTRACT: { usage: "agreed" } };
/**
 * The order of the rows matters. The first one that fits wins, so a seal gets the 10 % of its
 * family and not its own 50 %.
 */
const discount = {
  CONTRACT_PARTSDISCOUNT: [
    { Product__c: "", Product_Family__c: "Seals", Discount_Percentage__c: 10 },
    { Product__c: "seal", Discount_Percentage__c: 50 },
  ],
};
/**
 * Discount and cover are taken off one after the other: 3 × 12.5 = 37.5, less 10 % is 33.75, less
 * 20 % is 27. Adding them up to 30 % would give 26.25.
 */
const offering = {
  CONTRACT_SERVICEOFFERING: [
    { Parts_Discount_Not_Covered__c: 20, Labor_Discount_Not_Covered__c: 0, Expense_Discount_Not_Covered__c: 50 },
  ],
};
const meal = { Line_Type__c: "Expenses", Expense_Type__c: "Meal", Actual_Quantity2__c: 2, Actual_Price2__c: 50 };
/**
 * These 50 minutes are 0.833 hours, or a full hour when rounded up to a quarter.
 */
const travel = { Line_Type__c: "Travel", ...at("07:00", "07:50") };
/**
 * Gives the contract a list of expenses that knows only meals. With "Markup %" and 10, the costs
 * of 2 × 50 become 110, and a cover of 50 % leaves 55.
 */
const meals = (Rate_Type__c: string, Rate__c: number) => ({
  ...contract,
  CONTRACT_EXPENSE: [{ Expense_Type__c: "Meal", Rate_Type__c, Rate__c }],
});
/**
 * Applies to the line whose Id is "L1". Its 40 % must replace the contract's 20 %, and the
 * contract's special price must not count either: 37.5 less 40 % is 22.5.
 */
const ownWarranty = { IBWARRANTY: [{ values: ["L1"], Material_Covered__c: 40, Time_Covered__c: 100 }] };
/**
 * The first rate is only for the pump, the second for any product. For a seal, the second one's
 * minimum of 90 minutes lifts 70 minutes of work to 1.5 hours, which cost 120 at 80 an hour.
 */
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

// Each row holds a name, the line, the entries, the expected quantity, price and cover, and
// optionally the billing text. Hours are cut to three decimals before they are multiplied, so 70
// minutes at 60 an hour cost 70.020 and not 70. The 4.1 hours guard against a product just below
// 246 minutes, which rounding down by 6 would turn into 240. A line of another record type must
// come back untouched, while a line whose contract has ended loses its old quantity and price.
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
    "labour by tenths of an hour",
    { ...labour, Start_Date_and_Time__c: "", Actual_Quantity2__c: 4.1 },
    hours({ Labor_Rounding_Type__c: "Round Down", Round_Labor_To_Nearest__c: 6 }),
    ["4.100", "246.000", 0],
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
  ["travel of which the contract has ended", { ...travel, Billable_Quantity__c: "1.000" }, {}, [null, null, ""], ""],
])("prices %s", (_, line, entries, expected, information) => {
  const priced = price([line], entries).answers[0]!.lines[0]!;
  // The kind of zero matters here: an unpriced line has the number 0, a line that isn't billed the
  // text "0", and a fully covered one "0.000".
  expect([priced["Billable_Quantity__c"], priced["Billable_Line_Price__c"], priced["Covered__c"]]).toEqual(expected);
  // An empty text is checked too, and means that nothing may be reported; only a row without a
  // text skips this.
  if (information !== undefined) expect(priced["Billing_Information__c"]).toBe(information);
});

// Expects the same 27.000 as the table's first case, because discount and cover are remembered
// beside the page's fields. If they were lost, the price would be 37.500.
it("takes off discount and cover also where the office hides their fields", () => {
  const hidden = { Discount__c: undefined, Covered__c: undefined };
  const [line] = price([{ ...part, ...hidden }], { ...contract, ...discount, ...offering }).answers[0]!.lines;
  expect(line).toMatchObject({ Billable_Line_Price__c: "27.000" });
  expect(line).not.toHaveProperty("Covered__c");
});

// Each line takes a different processor to the point where it finds no price. The typed 50 must
// survive there, although the line adds nothing to the order.
it.each<[string, Values]>([
  ["an expense", meal],
  ["a part", { ...part, Product__c: "pump" }],
  ["work", { ...labour, Activity_Type__c: "Test" }],
])("keeps the price that somebody has typed for %s that no list knows", (_, line) => {
  const [priced] = price([{ ...line, Actual_Price2__c: 50 }]).answers[0]!.lines;
  expect(priced).toMatchObject({ Actual_Price2__c: 50, Billable_Line_Price__c: 0 });
});

// Each pricing starts from the result of the one before, so the order of the calls matters. The
// first leaves a discount of 10 % and the text that names the contract as its source. By that text
// the second knows to drop the discount: 3 × 40 is 120, not 108. It also empties the text, so the
// 25 % entered afterwards counts as the technician's own and leaves 90.
it("takes the contract's discount off its own prices, and not off one that was agreed afterwards", () => {
  const entries = { ...contract, ...discount };
  const [listed] = price([part], entries).answers[0]!.lines;
  const agreed = { ...listed, Use_Price_From_Pricebook__c: "false", Actual_Price2__c: 40 };
  const [line] = price([agreed], entries).answers[0]!.lines;
  const [discounted] = price([{ ...line, Discount__c: 25 }], entries).answers[0]!.lines;
  expect([line, discounted].map((each) => each!["Billable_Line_Price__c"])).toEqual(["120.000", "90.000"]);
});
