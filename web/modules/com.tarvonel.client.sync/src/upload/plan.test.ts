/*
 * Checks which changed records may go in one pass of an upload, and what keeps back the others.
 * Each case gives the records by id, some facts about the sync, and the expected plan, which maps
 * a record that stays to its reason. A record that is missing from the plan goes now.
 * `noteReferences` has to run first, as it fills the object from which `planPass` learns who names
 * whom.
 */
import { expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import type { SyncRecords } from "../sync-step/change-log.ts";
import { noteReferences, type References } from "./local-references.ts";
import { type Facts, planPass } from "./plan.ts";

const NEW = "a0W_local_1_1";
const OTHER = "a0W_local_1_2";
const THIRD = "a0W_local_1_3";
const KNOWN = "a0W000000000001AAA";
const LINE = "a0W000000000002AAA";

/** Refers to a record in a plain text field. */
const MEASUREMENT = "a6H_local_1_3";
/**
 * Is a string field just like `Note`, and yet a local id in it counts as a reference, whereas one
 * in `Note` doesn't.
 */
const ATTRIBUTES = "ZAVAZ__SM_Instance_Template_Id__c";

const fields = [
  { name: "Id", type: "id", updateable: false },
  { name: "Parent", type: "reference", updateable: true },
  { name: "Second", type: "reference", updateable: true },
  { name: "Note", type: "string", updateable: true },
];

/**
 * Makes `LINE` a line of `KNOWN`. Its id has the same prefix as the orders, and no field in the
 * cases says so.
 */
const LINES = [{ Id: LINE, header: KNOWN }];

// In the case with the circle, `OTHER` and `THIRD` name each other. `OTHER` goes first, so `THIRD`
// and `NEW` wait for its id, and `KNOWN` is free to go. A missing value spreads with its own
// reason: `NEW` lacks one, `OTHER` names `NEW`, `KNOWN` names `OTHER`, and all three get "value"
// instead of "id".
it.each<[string, Record<string, object>, Partial<Facts>, object]>([
  ["a record waits for a new one that it names", { [NEW]: {}, [KNOWN]: { Parent: NEW } }, {}, { [KNOWN]: "id" }],
  ["nobody waits for a record that is not coming", { [KNOWN]: { Parent: NEW } }, {}, {}],
  ["but for another one all the same", { [OTHER]: {}, [KNOWN]: { Parent: NEW, Second: OTHER } }, {}, { [KNOWN]: "id" }],
  [
    "of new records that name each other, one begins",
    { [OTHER]: { Parent: THIRD }, [THIRD]: { Parent: OTHER }, [NEW]: { Parent: OTHER }, [KNOWN]: {} },
    {},
    { [THIRD]: "id", [NEW]: "id" },
  ],
  [
    "a measurement waits for its machine's attributes",
    { [NEW]: {}, [MEASUREMENT]: { [ATTRIBUTES]: NEW } },
    {},
    { [MEASUREMENT]: "id" },
  ],
  ["a text names nothing", { [NEW]: {}, [KNOWN]: { Note: NEW } }, {}, {}],
  [
    "a record that lacks a value keeps back whatever names it, and so on",
    { [KNOWN]: { Parent: OTHER }, [OTHER]: { Parent: NEW }, [THIRD]: {} },
    { waiting: { [NEW]: "value" } },
    { [NEW]: "value", [OTHER]: "value", [KNOWN]: "value" },
  ],
  [
    "new records that others have asked for go at once with all that they name, and the rest stays",
    { [NEW]: { Parent: OTHER }, [OTHER]: { Parent: THIRD }, [THIRD]: {}, [MEASUREMENT]: {} },
    { wanted: [NEW] },
    { [MEASUREMENT]: "request" },
  ],
  ["an order goes together with its lines", { [LINE]: {}, [KNOWN]: {} }, { lines: LINES }, {}],
  [
    "but not before a line that still waits for a new record",
    { [NEW]: {}, [LINE]: { Parent: NEW }, [KNOWN]: {} },
    { lines: LINES },
    { [LINE]: "id", [KNOWN]: "lines" },
  ],
  [
    "unless that one has had its turn",
    { [NEW]: {}, [LINE]: { Parent: NEW }, [KNOWN]: {} },
    { lines: LINES, turns: { [NEW]: "over" } },
    { [NEW]: "decision", [LINE]: "id" },
  ],
  [
    "one that the office may lock then waits for all of its lines",
    { [LINE]: {}, [KNOWN]: {} },
    { lines: LINES, last: new Set([KNOWN]) },
    { [KNOWN]: "lines" },
  ],
  [
    "also while one goes once more",
    { [LINE]: {}, [KNOWN]: {} },
    { lines: LINES, last: new Set([KNOWN]), turns: { [LINE]: "again" } },
    { [KNOWN]: "lines" },
  ],
  [
    "but no longer",
    { [LINE]: {}, [KNOWN]: {} },
    { lines: LINES, last: new Set([KNOWN]), turns: { [LINE]: "sent again" } },
    { [LINE]: "decision" },
  ],
  [
    "unless others have that in hand, and the next sync takes it up",
    { [LINE]: {}, [KNOWN]: {} },
    { lines: LINES, last: new Set([KNOWN]), turns: { [LINE]: "next sync" } },
    { [LINE]: "decision", [KNOWN]: "lines" },
  ],
  [
    "what the server has refused doesn't go again, and what was in use goes once more",
    { [NEW]: {}, [OTHER]: {}, [THIRD]: {}, [KNOWN]: {}, [LINE]: {} },
    { turns: { [NEW]: "over", [OTHER]: "again", [THIRD]: "sent again", [KNOWN]: "awaits files", [LINE]: "taken" } },
    { [NEW]: "decision", [THIRD]: "decision", [KNOWN]: "files" },
  ],
])("%s", (_, values, facts, expected) => {
  KLOR.OrgNamespace = "ZAVAZ";
  const records = Object.fromEntries(Object.entries(values).map(([Id, record]) => [Id, { Id, ...record }]));
  const measurements = { name: "ZAVAZ__SM_IB_Attributes_History__c", fields: [{ name: ATTRIBUTES, type: "string" }] };
  // The keys are the first three characters of the ids above.
  const describe = { a0W: { name: "Order", fields }, a6H: measurements };
  const references: References = {};
  noteReferences({ records, describe } as unknown as SyncRecords, references);
  // The facts of a case replace the empty defaults. `toEqual` also fails on a record that is kept
  // back unexpectedly.
  expect(planPass(Object.keys(records), references, { waiting: {}, turns: {}, ...facts })).toEqual(expected);
});
