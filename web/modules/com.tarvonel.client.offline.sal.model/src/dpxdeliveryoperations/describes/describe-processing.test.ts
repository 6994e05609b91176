/*
 * Tests how describes are processed, using small hand-made ones. Two tests check which choices a
 * controlling value leaves to its dependent fields, and the last one checks which choices a record
 * type allows. Results name choices by their position in the field's list, joined with semicolons,
 * so the order of the choices in the test data matters.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import type { ObjectDescribe } from "../../utils.ts";
import { type LayoutDescribe, processDescribeResult } from "./describe-processing.ts";

const choices = (...values: string[]) => values.map((value) => ({ value, label: value }));
/**
 * The order of the entries in `validFor` sets the positions that the expectations refer to.
 */
const dependent = (name: string, controllerName: string, validFor: Record<string, string | null>) => ({
  name,
  type: "picklist",
  dependentPicklist: true,
  controllerName,
  picklistValues: Object.entries(validFor).map(([value, mask]) => ({ value, label: value, validFor: mask })),
});

/**
 * Holds just enough for the processing, hence the cast.
 */
function describeOf(...fields: object[]): ObjectDescribe {
  return { name: "Order", label: "Order", fields, recordTypeInfos: [] } as unknown as ObjectDescribe;
}

/** Which choices each value of a field allows in its dependent fields. */
function allowedBy(fieldName: string, describe: ObjectDescribe): unknown[] {
  const { picklistValues } = processDescribeResult(describe).fields.find(({ name }) => name === fieldName)!;
  // A value has no list of dependent choices at all if no field depends on its field.
  return picklistValues.map(({ value, dependendPicklist = [] }) => [
    value,
    ...dependendPicklist.map(({ fieldAPIName, value: positions }) => `${fieldAPIName} ${positions}`),
  ]);
}

it("tells each choice of a field which ones others have then", () => {
  const type = { name: "Type", type: "picklist", picklistValues: choices("a", "b", "c") };
  const purpose = dependent("Purpose", "Type", { x: "gAAA", y: "QAAA", z: "wAAA", never: null });
  const billing = dependent("Billing", "Type", { x: "QAAA" });
  // Its controlling field isn't in the describe, so it must be skipped without an error.
  const lost = dependent("Lost", "Hidden", { x: "gAAA" });
  const describe = describeOf(type, purpose, billing, lost);
  // Value a allows x and z, at positions 0 and 2, hence "0;2". Nothing is valid for c, and a
  // choice without a mask, such as never, appears nowhere.
  const expected = [["a", "Purpose 0;2"], ["b", "Purpose 1;2", "Billing 0"], ["c"]];
  expect(allowedBy("Type", describe)).toEqual(expected);
  expect(allowedBy("Type", describe)).toEqual(expected); // others share this describe, so it must not change
});

it("lets a check box control a field, and reads masks of more than one byte", () => {
  // Has no choices of its own; the processing supplies "false" at index 0 and "true" at index 1.
  const flag = { name: "Checked", type: "boolean" };
  // Ten values are needed to get past the first byte, which covers indexes 0 to 7.
  const many = { name: "Country", picklistValues: choices(..."abcdefghij") };
  const describe = describeOf(
    flag,
    many,
    dependent("Billing", "Checked", { x: "gA==", y: "QA==" }),
    dependent("City", "Country", { x: "AUA=" }),
  );
  expect(allowedBy("Checked", describe)).toEqual([
    ["false", "Billing 0"],
    ["true", "Billing 1"],
  ]);
  // Value h has index 7, the last bit of the first byte, and j has index 9, the second bit of the
  // next byte.
  expect(allowedBy("Country", describe).filter((entry) => (entry as string[]).length > 1)).toEqual([
    ["h", "City 0"],
    ["j", "City 0"],
  ]);
});

// Mappings, picklists and values each come as a list or as a single object, and the cases mix both
// forms. Of b and old, only b is in the field, at index 1, which gives "1".
it.each<[string, LayoutDescribe["recordTypeMappings"], unknown]>([
  ["none", undefined, []],
  [
    "one, with a value that the field no longer has",
    {
      recordTypeId: "1",
      name: "Repair",
      picklistsForRecordType: { picklistName: "Type", picklistValues: [{ value: "b" }, { value: "old" }] },
    },
    [{ picklistName: "Type", picklistValues: [{ value: "1" }] }],
  ],
  [
    "one without any value",
    [{ recordTypeId: "1", name: "Repair", picklistsForRecordType: [{ picklistName: "Type" }] }],
    [{ picklistName: "Type", picklistValues: [{ value: "" }] }],
  ],
])("finds the choices of record types: %s", (_, recordTypeMappings, expected) => {
  const describe = describeOf({ name: "Type", type: "picklist", picklistValues: choices("a", "b") });
  const { recordTypeMapping } = processDescribeResult(describe, { recordTypeMappings });
  expect(recordTypeMapping.flatMap(({ picklistsForRecordType }) => picklistsForRecordType)).toEqual(expected);
});
