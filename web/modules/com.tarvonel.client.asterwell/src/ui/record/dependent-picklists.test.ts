/*
 * Checks which choices a dependent picklist offers and which dependent values an edit takes away.
 * The fields pass through `processDescribeResult` first, since `choicesFor` reads the dependencies
 * from its result. `Detail` depends on `Condition` and that on `Status`, so one edit can reach two
 * levels.
 */
import { expect, it } from "vitest";
import { processDescribeResult } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/describe-processing";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { choicesFor, clearedBy } from "./dependent-picklists.ts";

const choice = (value: string, validFor?: string) => ({ label: value, value, validFor });
const depending = (controllerName: string) => ({ type: "picklist", dependentPicklist: true, controllerName });

const { fields } = processDescribeResult({
  fields: [
    { name: "Status", type: "picklist", picklistValues: ["X", "Y", "Z"].map((value) => choice(value)) },
    { name: "Condition", ...depending("Status"), picklistValues: [choice("P", "wAAA"), choice("Q", "QAAA")] },
    { name: "Detail", ...depending("Condition"), picklistValues: [choice("1", "gAAA")] },
    { name: "Swapped", type: "boolean" },
    { name: "Reason", ...depending("Swapped"), picklistValues: [choice("new", "gAAA"), choice("broken", "QAAA")] },
    { name: "Free", ...depending("Missing"), picklistValues: [choice("any")] },
  ],
} as object as ObjectDescribe);

// An unset checkbox counts as "false", while an empty `Status` matches no choice and offers
// nothing. The controlling field of `Free` doesn't exist, so its choices aren't restricted.
it.each([
  ["Condition", { Status: "X" }, "P"],
  ["Condition", { Status: "Y" }, "P,Q"],
  ["Condition", { Status: "Z" }, ""],
  ["Condition", {}, ""],
  ["Reason", { Swapped: null }, "new"],
  ["Reason", { Swapped: "true" }, "broken"],
  ["Free", {}, "any"],
])("offers in %s what goes with %o", (name, record, offered) => {
  const field = fields.find((each) => each.name === name)!;
  expect(
    choicesFor(field, record, fields)
      .map(({ value }) => value)
      .join(),
  ).toBe(offered);
});

// Y still offers P, but as it replaces X, `Condition` is cleared anyway. After an empty `Status`,
// X keeps P but not Q; `Detail` then follows, because `Condition` is already empty when its
// choices are looked up.
it.each([
  ["another choice", { Status: "Y" }, { Status: "X", Condition: "P", Detail: "1" }, ["Condition", "Detail"]],
  ["no choice", { Status: "" }, { Status: "X", Condition: "P", Detail: "1" }, []],
  ["a choice taken back", { Status: "X" }, { Status: "", Condition: "P", Detail: "1" }, []],
  ["a choice after none", { Status: "X" }, { Status: "", Condition: "Q", Detail: "1" }, ["Condition", "Detail"]],
])("takes away what %s leaves open", (_, edit, record, cleared) => {
  expect(clearedBy(edit, record, fields)).toEqual(Object.fromEntries(cleared.map((name) => [name, ""])));
});
