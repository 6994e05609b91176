/*
 * Checks that a RecordSet takes 200,000 records with distinct ids at once and loses none of them.
 */
import { expect, it } from "vitest";
import { RecordSet } from "#org/service/record-set";

it("holds as many orders as a large company has", () => {
  const orders = Array.from({ length: 200_000 }, (_, number) => ({ Id: `a0W${String(number).padStart(12, "0")}EAA` }));
  expect(new RecordSet(orders).of("ZAVAZ__Service_Order__c").size).toBe(orders.length);
});
