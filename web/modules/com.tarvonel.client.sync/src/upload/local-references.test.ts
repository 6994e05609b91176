import { expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import type { SyncRecords } from "../syncevent/change-log.ts";
import { noteReferences, type ReferenceMap, readyRecords } from "./local-references.ts";

const ORDER = "a0W_local_1_1";
const OTHER = "a0W_local_1_2";
const KNOWN = "a0W000000000001AAA";

const fields = [
  { name: "Id", type: "id", updateable: false },
  { name: "Parent", type: "reference", updateable: true },
  { name: "Second", type: "reference", updateable: true },
  { name: "Note", type: "string", updateable: true },
];

it.each<[string, Record<string, object>, string[]]>([
  ["a record waits for a new one that it refers to", { [ORDER]: {}, [KNOWN]: { Parent: ORDER } }, [ORDER]],
  ["nobody waits for a record that is not coming", { [KNOWN]: { Parent: ORDER } }, [KNOWN]],
  ["but for another one all the same", { [OTHER]: {}, [KNOWN]: { Parent: ORDER, Second: OTHER } }, [OTHER]],
  [
    "records that wait for each other go together",
    { [ORDER]: { Parent: OTHER }, [OTHER]: { Parent: ORDER } },
    [ORDER, OTHER],
  ],
  ["a text is no reference", { [ORDER]: {}, [KNOWN]: { Note: ORDER } }, [ORDER, KNOWN]],
])("%s", (_, values, expected) => {
  KLOR.OrgNamespace = "ZAVAZ";
  const records = Object.fromEntries(Object.entries(values).map(([Id, record]) => [Id, { Id, ...record }]));
  const found = { records, describe: { a0W: { name: "Order", fields } } } as unknown as SyncRecords;
  const references: ReferenceMap = {};
  noteReferences(found, references);
  expect(readyRecords(found, references)).toEqual(expected);
});
