/*
 * Checks which fields a page shows, in what order, and which are required or read-only, with each
 * result written as one short string.
 */
import { expect, it } from "vitest";
import type { TransactionField } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/transaction-describe";
import { pageFields } from "./page-fields.ts";

function field(name: string, more: Partial<TransactionField> = {}): TransactionField {
  const rights = { updateable: true, createable: true, nillable: true };
  return {
    name,
    label: name,
    type: "string",
    accessible: true,
    dataType: "string",
    picklistValues: [],
    ...rights,
    ...more,
  };
}

/**
 * The mixed case shows that sorting ignores it: otherwise "Banana" would come before "apple".
 */
const described = [
  field("Id", { type: "id" }),
  field("cherry", { nillable: false, updateable: false }),
  field("Banana", { nillable: false }),
  field("apple", { nillable: false, type: "boolean" }),
  field("OwnerId"),
  field("Date", { nillable: false, autoNumber: true }),
];

/** "*" marks required fields, "-" fields that can't be changed. */
function shown(...[listed, isReadOnly]: [Parameters<typeof pageFields>[1]?, boolean?]): string {
  const fields = pageFields(described, listed, isReadOnly);
  return fields
    .map(({ describe, readOnly, required }) => describe.name + (readOnly ? "-" : required ? "*" : ""))
    .join();
}

// As a checkbox, `apple` is only required if the list says so, and an automatic number never is by
// the org. `cherry` and `Date` share priority 3, where the last one by label wins. `Missing` has
// no describe, and `OwnerId` is left out even when listed.
it("shows what the office has listed, else everything that isn't the org's own", () => {
  expect(shown()).toBe("apple,Banana*,cherry-,Date");
  expect(shown([], true)).toBe("apple-,Banana-,cherry-,Date-");
  const places = { cherry: 3, Banana: 2, apple: 1, Date: 3, Missing: 4, OwnerId: 5 };
  const listed = Object.entries(places).map(([name, priority]) => ({ name, priority, required: name === "apple" }));
  expect(shown(listed)).toBe("apple*,Banana*,Date");
});
