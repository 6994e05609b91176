/*
 * Runs rules through the validator and compares the messages that come back. `rule` builds a rule
 * in its stored shape from short tuples, `check` evaluates rules and reduces errors and warnings
 * to their texts, and `isBroken` asks whether a single header rule gave an error. A rule describes
 * a mistake, so it is broken when its conditions hold. The clock is set and released around each
 * test, but the time zone, the formats and the create helper stay as a test leaves them, so a test
 * that depends on one has to set it itself.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import "#modules/com.tarvonel.client.runtime/src/jsee";
import type { RuleEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import { adoptNumberFormat } from "#toolkit/fields/number-format";
import { BusinessRuleValidator } from "./business-rule-validator.ts";
import type { RuleSets, RulesRequest } from "./rules.ts";

const ORDER = "ZAVAZ__Service_Order__c";

/**
 * `Hidden` has no type here, which is how these tests represent a hidden field, though a record
 * may still carry its value.
 */
const fields = {
  [ORDER]: {
    Status: "picklist",
    Skills: "multipicklist",
    Contact: "reference",
    Note: "textarea",
    Hours: "double",
    Urgent: "boolean",
    Day: "date",
    Start: "datetime",
    End: "datetime",
  },
};

type Condition = [field: string, operator: string, operand?: string | null, kind?: "Constant" | "Field Value"];

/**
 * `type` and `expression` go into the stored rule; the rest of `more` replaces defaults of the
 * entry, such as `sequence`. With an empty `type`, the validator leaves the rule out.
 */
function rule(
  conditions: Condition[],
  more: Partial<RuleEntry> & { type?: string; expression?: string } = {},
): RuleEntry {
  const { type = "Error", expression = "", ...entry } = more;
  return {
    aliasName: null,
    sequence: "1",
    message: "Broken",
    ruleInfo: {
      bizRule: {
        ZAVAZ__Source_Object_Name__c: ORDER,
        ZAVAZ__Message_Type__c: type,
        ZAVAZ__Advance_Expression__c: expression,
      },
      bizRuleDetails: conditions.map(([field, operator, operand = "", kind = "Value"]) => ({
        ZAVAZ__Field_Name__c: field,
        ZAVAZ__Operator__c: operator,
        ZAVAZ__Operand__c: operand,
        ZAVAZ__Parameter_Type__c: kind,
      })),
    },
    ...entry,
  };
}

type Data = RulesRequest["data"];

function check(rules: RuleSets, data: Data, more: object = {}) {
  const request = { rules, data, fields, ...more };
  // Copied before the run, to show that evaluating changes neither rules nor records. `fields` is
  // shared between tests, so a change to it would reach later ones.
  const before = structuredClone(request);
  const { errors, warnings } = new BusinessRuleValidator().evaluateBusinessRules(request);
  expect(request).toEqual(before);
  return { errors: errors.map(({ message }) => message), warnings: warnings.map(({ message }) => message) };
}

const isBroken = (data: Data, conditions: Condition[], expression?: string, more?: object) =>
  check({ header: { rules: [rule(conditions, { expression })] } }, data, more).errors.length > 0;

beforeEach(() => {
  KLOR.OrgNamespace = "ZAVAZ";
  // The day depends on the zone at this moment: it is 15:30 on the 22nd in Los Angeles, but 00:30
  // on the 23rd in Berlin.
  vi.useFakeTimers({ now: new Date("2026-12-22T23:30:00Z") });
});

afterEach(() => void vi.useRealTimers());

const wrapped = (key: string, value: string) => ({ fieldvalue: { key, value }, fieldapiname: "" });

describe("a condition", () => {
  // In these rows an empty value meets `isnull` but no comparison, not even `ne` or `notcontain`,
  // so such rules don't object to fields that nobody has filled in.
  it.each<[string, Data, Condition, boolean]>([
    ["finds a number that was never entered", { Hours: "" }, ["Hours", "isnull"], true],
    ["doesn't take it for 0", { Hours: "" }, ["Hours", "lt", "1"], false],
    ["finds 0", { Hours: 0 }, ["Hours", "lt", "1"], true],
    ["finds an empty lookup", { Contact: { fieldvalue: {} } }, ["Contact", "isnull"], true],
    ["holds for no empty text", { Status: "" }, ["Status", "ne", "Closed"], false],
    ["holds for no missing text either", {}, ["Status", "notcontain", "Closed"], false],
    ["reads numbers that are texts", { Hours: "10" }, ["Hours", "gt", "9.5"], true],
    ["reads flags that are texts", { Urgent: wrapped("false", "false") }, ["Urgent", "eq", "true"], false],
    ["compares a lookup by its name", { Contact: wrapped("003", "Ann") }, ["Contact", "eq", "Ann"], true],
    ["looks for one of several choices", { Skills: "Gas;Water" }, ["Skills", "in", "Power;Water"], true],
    ["takes any text", { Note: `It's "5 \\ 6"),1` }, ["Note", "eq", `It's "5 \\ 6"),1`], true],
    ["compares with another field", { Status: "Open", Note: "Open" }, ["Status", "eq", "Note", "Field Value"], true],
    [
      "also with one that technicians may not see any more",
      { End: "2026-12-22 23:15:00", Hidden: "2026-12-22 22:15:00" },
      ["End", "lt", "Hidden", "Field Value"],
      false,
    ],
  ])("%s", (_, record, condition, expected) => {
    expect(isBroken(record, [condition])).toBe(expected);
  });

  // Date-times are stored in UTC, but days follow the zone. Midnight in Los Angeles is 08:00 UTC,
  // so 07:59 is before today; in Berlin, 23:15 UTC is 00:15 on the 23rd and belongs to today.
  it.each<[zone: string, string, Data, string, boolean]>([
    ["Europe/Berlin", "today begins at midnight", { Start: "2026-12-22 23:15:00" }, "Start lt Today", false],
    ["America/Los_Angeles", "so does it here", { Start: "2026-12-22 07:59:00" }, "Start lt Today", true],
    ["Pacific/Auckland", "a day is a day", { Day: "2026-12-23" }, "Day eq Today", true],
    ["America/Los_Angeles", "also with a time", { Day: "2026-12-22 00:00:00" }, "Day eq 2026-12-22", true],
    ["Europe/Berlin", "a time has the day on the clock", { Start: "2026-12-22 23:15:00" }, "Start eq 2026-12-23", true],
    ["Europe/Berlin", "so it has here", { Day: "2026-12-23", Start: "2026-12-22 23:15:00" }, "Day le Start", true],
    ["Asia/Tokyo", "a minute ago is over", { Start: "2026-12-22 23:29:00" }, "Start lt Now", true],
    ["Asia/Tokyo", "in a minute is to come", { Start: "2026-12-22 23:31:00" }, "Start lt Now", false],
    // on the clock, 02:50 and, twenty minutes later, 02:10
    [
      "Europe/Berlin",
      "clocks go back",
      { Start: "2026-10-25 00:50:00", End: "2026-10-25 01:10:00" },
      "End lt Start",
      false,
    ],
  ])("in %s, where %s: of %j it is right that %s: %s", (zone, _, record, condition, expected) => {
    DatetimeUtil.setTimezone(zone);
    const [field = "", operator = "", operand = ""] = condition.split(" ");
    // Fields are looked up first, because `Note` would also match the pattern meant for `Today`
    // and `Now`. Other operands get no kind, which `rule` turns into `Value`.
    const kind = operand in fields[ORDER] ? "Field Value" : /^[TN]/.test(operand) ? "Constant" : undefined;
    expect(isBroken(record, [[field, operator, operand, kind]])).toBe(expected);
  });

  it.each(["012", "Neue Anlage", "Installation", wrapped("012", "Neue Anlage")])(
    "knows the record type %j by the name that the configuration gives it",
    (RecordTypeId) => {
      const recordTypeMaps = { [ORDER]: [{ recordTypeId: "012", name: "Neue Anlage", fixedName: "Installation" }] };
      expect(isBroken({ RecordTypeId }, [["RecordTypeId", "eq", "Installation"]], "", { recordTypeMaps })).toBe(true);
    },
  );
});

it.each([
  ["", false],
  ["1 AND (2 OR NOT 3)", true],
  ["not 1", false],
  ["4", false],
  ["1 XOR 2", true], // nobody knows, so somebody has to look
])('a rule with the expression "%s" over true, false, false is broken: %s', (expression, expected) => {
  // With 3 hours, `1 AND (2 OR NOT 3)` becomes true AND (false OR true). Without an expression,
  // all conditions have to hold.
  const conditions: Condition[] = [
    ["Hours", "gt", "1"],
    ["Hours", "gt", "5"],
    ["Hours", "gt", "7"],
  ];
  expect(isBroken({ Hours: 3 }, conditions, expression)).toBe(expected);
});

// A condition on a hidden field isn't simply false, or `NOT 1` would break the rule. In `1 OR 2`
// the other condition, 3 > 1, is enough.
it.each<[Condition[], string, boolean]>([
  [[["Hidden", "isnull"]], "", false],
  [[["Hidden", "eq", "x"]], "NOT 1", false],
  [
    [
      ["Hidden", "isnull"],
      ["Hours", "gt", "1"],
    ],
    "1 OR 2",
    true,
  ],
])("a rule on a field that the office hides, %j joined by '%s', is broken: %s", (conditions, expression, expected) => {
  expect(isBroken({ Hours: 3 }, conditions, expression)).toBe(expected);
});

it("a rule without conditions, or with one that can't be read, is broken", () => {
  expect([isBroken({}, []), isBroken({}, [["Two words", "isnull"]])]).toEqual([true, true]);
});

it.each(["1 AND (", "1 OR NOT 7"])(
  "a rule with a mistake in its logic, %s, says that, by the name that the office knows, and not only its own text",
  (expression) => {
    // 3 isn't over 100, so the message can come only from the faulty expression.
    const broken = rule([["Hours", "gt", "100"]], { expression, message: "<b>Too long</b>: {{Hours}}" });
    Object.assign(broken.ruleInfo.bizRule, { Name: "Hours < 100" });
    const { errors } = check(
      { PARTS: { key: "a1", name: "Parts", rules: [broken] } },
      { details: { a1: { lines: [{ Hours: 3 }] } } },
    );
    expect(errors).toEqual([
      "Parts: This rule can't be checked until the office changes it: <b>Too long</b>: 3 (Hours &lt; 100)",
    ]);
  },
);

it("lists each message once, by the order of the rules, and looks at no line behind an error", () => {
  // The line with 1 gives just the warning. The line with 101 repeats it and then gives "Too
  // long", which ends the section, so neither "Never said" nor the line with 200, which is "Far
  // too long", is reached.
  const lines = [{ Hours: 1 }, { Hours: 101 }, { Hours: 200 }];
  const long: Condition[] = [["Hours", "gt", "100"]];
  const rules: RuleSets = {
    header: {
      key: "",
      rules: [
        rule(long, { sequence: "10", message: "Ten" }),
        rule(long, { sequence: "9", message: "Nine" }),
        rule(long, { message: "Nothing", type: "" }),
      ],
    },
    PARTS: {
      key: "a1",
      name: "Parts",
      rules: [
        rule([["Hours", "isnotnull"]], { message: "Sure?", type: "Warning" }),
        rule([["Hours", "gt", "150"]], { message: "Far too long" }),
        rule(long, { message: "Too long" }),
        rule(long, { message: "Never said" }),
      ],
    },
  };
  const details = { a1: { lines }, unknown: { lines } };
  // The header doesn't stop at an error, so both of its messages appear. Sequences are sorted as
  // numbers, 1, 9, 10; as texts, "10" would come before "9". Details without a section, such as
  // `unknown`, add nothing.
  expect(check(rules, { Hours: 500, details })).toEqual({
    errors: ["Parts: Too long", "Nine", "Ten"],
    warnings: ["Parts: Sure?"],
  });
});

describe("a message", () => {
  // A rule without conditions is broken for any record, so its message always comes back.
  const messageOf = (message: string, data: Data, types: object = fields) =>
    check({ header: { rules: [rule([], { message })] } }, data, { fields: types }).errors[0];

  // Simply cutting the inner tag out of the third message would leave a new script tag, and
  // filling in the empty `Remarks` would complete an image tag. The expected texts rule out both.
  it.each([
    ['<b onclick="x()">Stop</b>', "<b>Stop</b>"],
    ["<SCRIPT src=x>alert(1)</script>", "alert(1)</script>"],
    ["<scr<script>ipt>", "<scr>ipt>"],
    ["2 < 3, <img src=x onerror=alert(1) ", "2 &lt; 3, &lt;img src=x onerror=alert(1) "],
    ["<<script>img src=x onerror=alert(1)>", "&lt;img src=x onerror=alert(1)>"],
    ["<{{Remarks}}img src=x onerror=alert(1)>", "&lt;img src=x onerror=alert(1)>"],
    ["<UL class=x><li>One</ul>", /^<UL style="list-style[^"]+"><li style="list-style[^"]+">One<\/ul>$/],
  ])("keeps no markup that could run: %s", (message, expected) => {
    if (typeof expected === "string") expect(messageOf(message, {})).toBe(expected);
    else expect(messageOf(message, {})).toMatch(expected);
  });

  // In a replacement text `$&` stands for the match, and `{{Hours}}` looks like a placeholder, so
  // this name shows that values are inserted literally and not filled in again.
  const order = {
    Name: "<i>$& {{Hours}}",
    ZAVAZ__Order_Start__c: "2026-12-22 23:15:00",
    ZAVAZ__Day__c: wrapped("2026-12-22", "2026-12-22"),
    ZAVAZ__Hours__c: 12345.678,
    Hotline__c: "0800 1",
  };
  const types = { [ORDER]: { ZAVAZ__Order_Start__c: "datetime", ZAVAZ__Day__c: "date", ZAVAZ__Hours__c: "double" } };
  // `Order Start` has to find `ZAVAZ__Order_Start__c`, and `Hotline` a field without that prefix.
  // A name that the record doesn't have leaves nothing.
  const message = "{{Name}}, {{Order Start}}, {{Day}}, {{Hours}}, {{Hotline}}, {{Nothing}}.";

  it("tells what the record holds, as it is stored or, where there are screens, as they show it", () => {
    DatetimeUtil.setTimezone("Europe/Berlin");
    DatetimeUtil.setDateFormat("DD.MM.YYYY");
    adoptNumberFormat({ DecimalSeparator: ",", ThousandSeparator: "." });
    const name = "&lt;i&gt;$&amp; {{Hours}}";
    expect(messageOf(message, order, types)).toBe(`${name}, 2026-12-22 23:15:00, 2026-12-22, 12345.678, 0800 1, .`);
    // Has to stay between the two expectations: once a store can be created, the same message
    // shows displayed values. 23:15 UTC becomes 00:15 on the next day, while the plain date keeps
    // its day.
    KLOR.registerCreateHelper({ canCreate: (widget) => widget === "klor.store", doCreate: () => ({}) });
    expect(messageOf(message, order, types)).toBe(`${name}, 23.12.2026 00:15, 22.12.2026, 12.345,678, 0800 1, .`);
    expect(messageOf("{{Name}}", order, {})).toBe("{error}");
  });
});
