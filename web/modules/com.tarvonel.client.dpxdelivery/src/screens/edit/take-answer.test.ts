/*
 * Checks that an answer from the lookup replaces the contact only if it has an Id. Each case runs
 * twice, as takeAnswer finds the field in the view's options or else on the page. A recorder takes
 * the place of the binding's setValue, and its last entry is what the field would show.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import type { ChosenRecord, DPXPageReferenceField } from "../../engine.ts";
import { openDemonstrationPage } from "../../testing/demonstration-page.ts";
import type { TransactionView } from "../transaction-view.ts";
import { takeAnswer } from "./take-answer.ts";

const ANNA = { key: "003000000000001AAA", value: "Anna Brandt" };
const BEN = { key: "003000000000002AAA", value: "Ben Carlsen" };

it.each([
  ["that names the record", { Id: BEN.key, Name: BEN.value }, BEN],
  ["without a record", {}, ANNA],
  ["that is empty", null, ANNA],
])("keeps or replaces a contact after an answer %s, but never empties it", async (_, data, contact) => {
  const { header } = await openDemonstrationPage("WO_EDIT");
  const currentLookupField = header.getFieldInfo("ZAVAZ__Contact__c") as DPXPageReferenceField;
  const executeFieldMappings = (_field: unknown, _chosen: ChosenRecord) => {};
  const shown: unknown[] = [];
  const binding = currentLookupField.getDataBinding();
  binding.setValue = (value) => void shown.push(value);
  for (const [page, viewOptions] of [
    [{}, { currentLookupField }],
    [{ currentLookupField }, {}],
  ]) {
    // Starts each pass from Anna alone: after Ben was chosen, the list holds [ANNA, BEN], and both
    // entries go.
    shown.splice(0, 2, ANNA);
    takeAnswer(
      { viewId: "lookup", data, viewOptions: viewOptions! },
      { ...page, executeFieldMappings } as TransactionView,
      header,
    );
    expect(shown.at(-1)).toEqual(contact);
  }
});
