/*
 * Runs noteReferences and then readyRecords on small sets of records, and compares the ids that
 * come back, order included. The cases give only the fields that matter; the test body adds each
 * Id and the object descriptions.
 */
import { expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import type { SyncRecords } from "../syncevent/change-log.ts";
import { noteReferences, type ReferenceMap, readyRecords } from "./local-references.ts";

const ORDER = "a0W_local_1_1";
const OTHER = "a0W_local_1_2";
const KNOWN = "a0W000000000001AAA";

/** Names a record in a plain text. */
const MEASUREMENT = "a6H_local_1_3";
const ATTRIBUTES = "ZAVAZ__SM_Instance_Template_Id__c";

const fields = [
  { name: "Id", type: "id", updateable: false },
  { name: "Parent", type: "reference", updateable: true },
  { name: "Second", type: "reference", updateable: true },
  { name: "Note", type: "string", updateable: true },
];

// In the first case the noted references are none for ORDER and [ORDER] for KNOWN, so only ORDER
// may go.
it.each<[string, Record<string, object>, string[]]>([
  ["a record waits for a new one that it refers to", { [ORDER]: {}, [KNOWN]: { Parent: ORDER } }, [ORDER]],
  ["nobody waits for a record that is not coming", { [KNOWN]: { Parent: ORDER } }, [KNOWN]],
  ["but for another one all the same", { [OTHER]: {}, [KNOWN]: { Parent: ORDER, Second: OTHER } }, [OTHER]],
  [
    "records that wait for each other go together",
    { [ORDER]: { Parent: OTHER }, [OTHER]: { Parent: ORDER } },
    [ORDER, OTHER],
  ],
  [
    "a measurement waits for its machine's attributes",
    { [ORDER]: {}, [MEASUREMENT]: { [ATTRIBUTES]: ORDER } },
    [ORDER],
  ],
  ["a text is no reference", { [ORDER]: {}, [KNOWN]: { Note: ORDER } }, [ORDER, KNOWN]],
])("%s", (_, values, expected) => {
  KLOR.OrgNamespace = "ZAVAZ";
  // Without an Id, noteReferences would take a record for a deleted one and skip it.
  const records = Object.fromEntries(Object.entries(values).map(([Id, record]) => [Id, { Id, ...record }]));
  // The field's type is string, so referenceFields can only find it by the object's and the
  // field's names.
  const measurements = { name: "ZAVAZ__SM_IB_Attributes_History__c", fields: [{ name: ATTRIBUTES, type: "string" }] };
  // Keyed by the first three characters of the ids.
  const describe = { a0W: { name: "Order", fields }, a6H: measurements };
  const found = { records, describe } as unknown as SyncRecords;
  const references: ReferenceMap = {};
  noteReferences(found, references);
  expect(readyRecords(found, references)).toEqual(expected);
});
