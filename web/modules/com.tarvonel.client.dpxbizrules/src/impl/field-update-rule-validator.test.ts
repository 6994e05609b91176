/*
 * Checks how formulas fill the fields of an order and its lines, from the values a page holds to
 * the form that is stored. The helpers build rules and an order that fit together by section key,
 * so a test states just its formulas and values. Evaluation fills the lines before the header, and
 * its response is still in the form formulas use. `parseResult` then turns that into stored
 * values, and needs the updatable fields which the same validator kept from its last evaluation.
 */
import { beforeEach, expect, it, vi } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, wrap } from "#lib/utils";
import type { RuleEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import { FieldUpdateRuleValidator } from "./field-update-rule-validator.ts";
import type { RuleSets, RulesRequest } from "./rules.ts";

/**
 * These types steer the conversion and the check of each result. A field that is absent here
 * counts as hidden from the technician, which a later test uses by leaving out Price.
 */
const fields = {
  Order: {
    Total: "currency",
    Due: "datetime",
    Reminder: "datetime",
    Day: "date",
    Note: "string",
    Contact: "reference",
    Urgent: "boolean",
  },
  Line: { Quantity: "double", Price: "currency", Total: "currency" },
};

const LINE_TOTAL = "$MULTIPLY($D.WO_PARTS.Quantity,$D.WO_PARTS.Price)";

/**
 * All pairs go into one rule entry and run in the given order. A field may occur more than once,
 * and a later formula then meets what an earlier one has stored.
 */
const formulas = (...pairs: [field: string, formula: string][]): RuleEntry[] => [
  {
    aliasName: null,
    sequence: "1",
    message: "",
    ruleInfo: {
      bizRule: {},
      bizRuleDetails: pairs.map(([field, formula]) => ({ ZAVAZ__Field_Name__c: field, ZAVAZ__Formula__c: formula })),
    },
  },
];

/**
 * `key` ties a section to its lines under `details`, `id` is the name within formulas, and `name`
 * appears in warnings. Characters that a formula's name can't hold become underscores, so "WO
 * edit-2" is read as `$D.WO_edit_2`.
 */
const rulesFor = (header: RuleEntry[], parts: RuleEntry[] = []): RuleSets => ({
  header: { id: "WO edit-2", key: "h1", rules: header },
  WO_PARTS: { id: "WO_PARTS", key: "a1", name: "Parts", rules: parts },
  WO_LABOUR: { id: "WO_LABOUR", key: "a2", name: "Labour", rules: [] },
});

type Order = RulesRequest["data"];

const orderWith = (values: object, lines: object[] = [], labour: object[] = []): Order => ({
  attributes: { type: "Order" },
  ...values,
  details: {
    a1: { lines: lines.map((line) => ({ attributes: { type: "Line" }, ...line })) },
    a2: { lines: labour.map((line) => ({ attributes: { type: "Line" }, ...line })) },
  },
});

let validator: FieldUpdateRuleValidator;
/**
 * Even an empty object counts as a page model: its presence alone makes the validator copy and
 * convert the data instead of working on them directly.
 */
const pageModel = {};

beforeEach(() => {
  // Has to match the prefix of the keys that `formulas` writes, since the rules are read through
  // `packageField`.
  KLOR.OrgNamespace = "ZAVAZ";
  // Berlin is one hour ahead of UTC in winter and two in summer, so the expected times below
  // differ from the stored ones and can cross midnight.
  DatetimeUtil.setTimezone("Europe/Berlin");
  validator = new FieldUpdateRuleValidator();
});

it("works out the lines, and then what the header makes of them", () => {
  expect(validator.getUpdatableFields()).toEqual({ details: {} });
  const rules = rulesFor(formulas(["Total", '$SUMOF($D.WO_PARTS,"Total")']), formulas(["Total", LINE_TOTAL]));
  // The first line mixes a wrapped number with one stored as text, and the second has no quantity.
  // Both must compute without a warning.
  const data = orderWith({ Total: 0 }, [
    { Quantity: { fieldvalue: { key: 3, value: 3 } }, Price: "1.1" },
    { Price: 5 },
  ]);
  const { response, errors, warnings } = validator.evaluateFieldUpdateRules({ rules, data, fields, pageModel });
  expect([errors, warnings]).toEqual([[], []]);

  const updatable = { Total: true, details: { a1: { Total: true }, a2: {} } };
  expect(validator.getUpdatableFields()).toEqual(updatable);
  const line = validator.parseResult(response.details!["a1"]!.lines[0]!, updatable.details.a1, fields);
  // In floating point 3 * 1.1 is 3.3000000000000003. The line's total is cleaned when it is
  // written, before the header sums it, so both come out as exactly 3.3.
  expect([validator.parseResult(response, updatable, fields)["Total"], line["Total"]]).toEqual([3.3, 3.3]);
  expect(data["Total"]).toBe(0);
});

it("warns once of formulas that fail, names their fields, and works the others out", () => {
  // The line formula for Total fails because a line's context holds just that line, not the
  // header. In the header, 1 + 1 gives 2, which stays when the text and then 1000, with four
  // digits where three are allowed, are refused.
  const rules = rulesFor(
    formulas(
      ["Note", "$NOBODY()"],
      ["Total", "$ADD(1,1)"],
      ["Total", "'N/A'"],
      ["Total", "$ADD(1,999)"],
      ["Day", "$D.WO_PARTS"],
      ["Day", "$ADD($TODAY(),1)"],
      ["Contact", "'Ann'"],
    ),
    formulas(["Total", "$ADD($D.WO_edit_2.Total,1)"], ["Price", "$ADD($D.WO_PARTS.Quantity,1)"]),
  );
  const data = orderWith({ Note: "Old", Day: "2026-12-22", Contact: "Bo" }, [{ Quantity: 1, Total: 7 }]);
  const log = vi.spyOn(KLOR.getLoggingService().getLogger("KLOR-businessrules"), "warning");
  const describeField = (objectName: string, field: string) =>
    field === "Total" ? { label: `${objectName} total`, digits: 3 } : undefined;
  // Without a page model the data aren't copied, so the response is the very object passed in.
  const { response, warnings } = validator.evaluateFieldUpdateRules({ rules, data, fields, describeField });
  // Lines come first because they are computed first. A field that fails twice is named once, and
  // one without a label goes by its field name.
  const failed = "Line total (Parts), Note, Order total, Day, Contact";
  const office = "These fields can't be computed until the office changes their formulas";
  expect(warnings).toEqual([{ message: `Warning: Error found in configured formula. ${office}: ${failed}` }]);
  expect(log).toHaveBeenCalledWith("'N/A' fills no field: The result doesn't fit Order.Total");
  expect(response).toBe(data);
  expect(response).toMatchObject({ Note: "Old", Total: 2, Day: "2026-12-22", Contact: "Bo" });
  expect(response.details!["a1"]!.lines).toMatchObject([{ Total: 7, Price: 2 }]);
});

it("leaves totals alone whose prices the technician may not see", () => {
  const { Price, ...visible } = fields.Line;
  const rules = rulesFor(formulas(["Total", '$SUMOF($D.WO_PARTS,"Price")']), formulas(["Total", LINE_TOTAL]));
  const request = { rules, data: orderWith({ Total: 9 }, [{ Quantity: 2, Total: 9 }]), pageModel };
  const { response, warnings } = validator.evaluateFieldUpdateRules({
    ...request,
    fields: { ...fields, Line: visible },
  });
  expect([response["Total"], response.details!["a1"]!.lines[0]!["Total"], warnings]).toEqual([9, 9, []]);
});

it("leaves totals alone whose lines the technician may not see", () => {
  const rules = rulesFor(formulas(["Total", '$SUMOF($D.WO_PARTS,"Price")'], ["Note", "'Seen'"]));
  // Hides the parts alone. Their empty list would otherwise add up to 0 and replace the 9, while
  // Note, which reads no lines, is still filled.
  for (const section of Object.values(rules)) section.isHidden = section.key === "a1";
  const request = { rules, data: orderWith({ Total: 9 }, []), fields, pageModel };
  expect(validator.evaluateFieldUpdateRules(request)).toMatchObject({
    response: { Total: 9, Note: "Seen" },
    warnings: [],
  });
});

// Each row gives a title, the order's values, the field to fill, its formula, the result as
// formulas see it, and the result as stored. In the third, 23:15 UTC on July 1 is already July 2
// in Berlin, whose midnight is stored as 22:00 UTC on July 1.
it.each<[string, object, string, string, unknown, unknown]>([
  [
    "a time is the user's, to the minute",
    { Due: "2026-12-22 23:15:37" },
    "Reminder",
    "$D.H.Due",
    "2026-12-23 00:15",
    "2026-12-22 23:15:00",
  ],
  ["a day is a day", { Day: "2026-12-22 00:00:00" }, "Day", "$D.H.Day", "2026-12-22", "2026-12-22"],
  [
    "the day of a time becomes its midnight",
    { Due: "2026-07-01 23:15:00" },
    "Reminder",
    "$DATEVALUE($D.H.Due)",
    "2026-07-02 00:00",
    "2026-07-01 22:00:00",
  ],
  ["an empty time stays empty", { Due: "" }, "Reminder", "$D.H.Due", "", ""],
  ["a missing text is an empty one", {}, "Note", "$D.H.Note", "", ""],
  [
    "a lookup is its name",
    { Contact: { fieldvalue: { key: "003", value: "Ann" } } },
    "Note",
    "$D.H.Contact",
    "Ann",
    "Ann",
  ],
  [
    "a record type has its name, also one just chosen",
    { RecordTypeId: "012" },
    "Note",
    "$D.H.RecordTypeId",
    "Installation",
    "Installation",
  ],
  ["a 0 that a mapping has brought is 0", { Total: "0" }, "Note", "$IF($EQUAL($D.H.Total,0),1,2)", "1", "1"],
  ["an empty check box is not ticked", { Urgent: wrap("Urgent", "false") }, "Note", "$IF($D.H.Urgent,1,2)", "2", "2"],
  ["a ticked one is not 'false'", { Urgent: true }, "Note", "$IF($EQUAL($D.H.Urgent,'false'),1,2)", "2", "2"],
  ["a 'No' is no tick, also for those that follow", { Urgent: "true" }, "Urgent", "'No'", false, false],
  ["a number in a text has no noise", {}, "Note", "$MULTIPLY(3,1.1)", "3.3", "3.3"],
])("in formulas %s", (_, values, field, formula, found, stored) => {
  const rules = { header: { id: "H", key: "h1", rules: formulas([field, formula]) } };
  // Note starts as null because `parseResult` converts only fields that the record has, and the
  // row about a missing text relies on null becoming an empty text.
  const { response } = validator.evaluateFieldUpdateRules({
    rules,
    data: orderWith({ Note: null, ...values }),
    fields,
    pageModel,
    recordTypeMaps: { Order: [{ recordTypeId: "012", name: "Neue Anlage", fixedName: "Installation" }] },
  });
  expect(response[field]).toBe(found);
  expect(validator.parseResult(response, validator.getUpdatableFields(), fields)[field]).toBe(stored);
});
