/*
 * Checks that each line of a work order gets its price from the right source: its serviced
 * product's contract or warranty, or else the work order's terms. Every test links lines to
 * products through Work_Detail__c and to their own prices or warranties through line ids. It then
 * compares the billable prices in the order of the lines.
 */
import { expect, it } from "vitest";
import { byServicedProduct, contract, drive, type Entries, part, price, specialSeals, tiers } from "./testing/price.ts";

const seals = { ...part, Actual_Quantity2__c: 2 };

it("prices the lines of serviced products by their own contract or warranty", () => {
  // Entitlements are texts, since only "true" counts as entitled.
  const entries = {
    ...tiers,
    ...specialSeals,
    LINESCONTRACTENTITLED: { P1: "true", P2: "false" },
    LINEWARRANTYENTITLED: { P1: "false", P2: "true" },
    LINEPARTPRICEBOOK: [{ values: ["L1"], Product2Id: "seal", UnitPrice: 8 }],
    LINEPARTSDISCOUNTPRICING: [{ values: ["L1", "L4"], Product__c: "seal", Discount_Percentage__c: 25 }],
    IBWARRANTY: [{ values: ["L2"], Material_Covered__c: 10 }],
  };
  // L3 and L5 name no product, so they fall back to the work order's terms.
  const lines = [
    { ...seals, Id: "L1", Work_Detail__c: "P1" },
    { ...seals, Id: "L2", Work_Detail__c: "P2" },
    { ...seals, Id: "L3", Work_Detail__c: "" },
    { ...drive, Id: "L4", Work_Detail__c: "P1" },
    { ...drive, Id: "L5" },
  ];
  // Keys in more replace whole entries of the same name.
  const pricesOf = (more: Entries = {}) =>
    price(lines, { ...entries, ...more }, { snippet: byServicedProduct }).answers[0]!.lines.map(
      (line) => line["Billable_Line_Price__c"],
    );
  // L1 is 2 × 8 less 25%, so 12. L2 is 25 less the 10% its warranty covers.
  expect(pricesOf()).toEqual(["12.000", "22.500", "20.000", null, "25.000"]);
  const zone = { CONTRACT_TRAVELPOLICY: [{ Unit__c: "Zone Based" }], CONTRACT_ZONEPRICING: [{ Rate__c: 7 }] };
  expect(pricesOf(zone).slice(3)).toEqual([0, 0]);
});

it("covers lines of a product by the work order's contract where it is under that, too, or else by its warranty", () => {
  const entries = {
    ...contract,
    CONTRACT_SERVICEOFFERING: [{ isCovered: true, Parts_Discount_Covered__c: 100 }],
    LINESCONTRACTENTITLED: { P1: "true", P2: "true" },
    LINECONTRACTDEFINITION: [
      { values: ["L1"], Id: "contract" },
      { values: ["L2"], Id: "another" },
    ],
    IBWARRANTY: [{ values: ["L2"], Material_Covered__c: 40 }],
  };
  const lines = [
    { ...seals, Id: "L1", Work_Detail__c: "P1" },
    { ...seals, Id: "L2", Work_Detail__c: "P2" },
    { ...seals, Id: "L3" },
  ];
  const priced = price(lines, entries, { snippet: byServicedProduct }).answers[0]!.lines;
  // L2 has a different contract, so the 100% offering doesn't reach it; its warranty leaves 60% of
  // 25.
  expect(priced.map((line) => line["Billable_Line_Price__c"])).toEqual(["0.000", "15.000", "0.000"]);
});

it("leaves products without cover at the standard price where only another one is under contract", () => {
  // P2 must be listed, even as "false": an unlisted product would get the work order's special
  // price, 20 instead of 25.
  const entries = {
    CONTRACT_DEFINITION: [{ Id: "contract", onlyFor: "P1" }],
    ...specialSeals,
    LINESCONTRACTENTITLED: { P1: "true", P2: "false" },
    LINECONTRACTDEFINITION: [{ values: ["L1"], Id: "contract" }],
  };
  const lines = ["P1", "P2"].map((product, index) => ({ ...seals, Id: `L${index + 1}`, Work_Detail__c: product }));
  const priced = price(lines, entries, { snippet: byServicedProduct }).answers[0]!.lines;
  expect(priced.map((line) => line["Billable_Line_Price__c"])).toEqual(["20.000", "25.000"]);
});
