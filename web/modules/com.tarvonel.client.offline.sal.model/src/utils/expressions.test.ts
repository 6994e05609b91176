/*
 * Checks how a logic string joins the results of conditions, how records are judged against
 * conditions stored on a test device, and how that narrows the views offered for a record. Most
 * tests store an expression E1 through `configure`, pass records to `Expressions.evaluate` and
 * compare the verdicts, which follow the records' order. Loaded expressions are cached, so a test
 * has to change the tables before its first evaluation.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { combine } from "#modules/com.tarvonel.client.runtime/src/jsee/advanced-expression";
import { TestDevice } from "../testing/device.ts";
import { Cache, Expressions, MetaData } from "../utils.ts";

const [ORDER, CITY] = ["ZAVAZ__Service_Order__c", "ZAVAZ__City__c"] as const;

let device: TestDevice;

// The tests reuse the id E1, so without the reset the cached conditions of an earlier test would
// answer for the next one.
beforeEach(async () => {
  device = await TestDevice.start();
  Cache.resetAllJSCaches();
  DatetimeUtil.setTimezoneOffset("+02:00");
});

afterEach(() => device.stop());

function configure(
  advance_expression: string,
  conditions: [field: string, type: string, operator: string, value: string][],
) {
  device.fill("SFExpression", [{ expression_id: "E1", advance_expression, error_message: "Not this one" }]);
  device.fill(
    "SFExpressionComponent",
    conditions.map(([source_field_name, field_type, operator, value], index) => ({
      expression_id: "E1",
      sequence: String(index + 1),
      source_field_name,
      field_type,
      operator,
      value,
    })),
  );
}

const order = (values: object) => ({ attributes: { type: ORDER }, ...values });

// AND binds tighter than OR: read from left to right, `1 OR 2 AND 3` over true, false, false would
// be false. A number without a result counts as not met, so `1 AND 4` is false and `NOT 4` is
// true, while broken syntax throws.
it.each<[string, boolean[], boolean | "a fault"]>([
  ["1 AND (2 OR NOT 3)", [true, false, false], true],
  ["1 and (2 or not 3)", [true, false, true], false],
  ["1 OR 2 AND 3", [true, false, false], true],
  ["1AND2", [true, true], true],
  [" 1", [true, false], true],
  ["1 AND 4", [true, true], false],
  ["NOT 4", [true, true], true],
  ["  ", [true], false],
  ["1 AND", [true], "a fault"],
  ["(1", [true], "a fault"],
  ["1 2", [true, true], "a fault"],
  ["1 XOR 2", [true, true], "a fault"],
])("%s over %j is %s", (expression, results, expected) => {
  if (expected === "a fault") expect(() => combine(expression, results)).toThrow(SyntaxError);
  else expect(combine(expression, results)).toBe(expected);
});

describe("a record qualifies by", () => {
  // The empty number is below 1 because `Number("")` is 0. With the offset of two hours, 23:30 on
  // 1 March is 01:30 on 2 March, the day that the condition names. Against `now`, moments are
  // compared: by days, a minute ago would usually equal today and not be less. Quotes, backslash
  // and `$EQ(1,1)` have to stay plain text inside the generated comparison.
  it.each<[string, string, string, string, unknown, boolean]>([
    ["a text", "picklist", "eq", 'He said "no" \\ $EQ(1,1)', 'He said "no" \\ $EQ(1,1)', true],
    ["a text that isn't there", "picklist", "eq", "Open", undefined, false],
    ["a number that stands for nothing", "double", "lt", "1", "", true],
    ["the emptiness of a number", "double", "isnull", "", "", true],
    ["a box that nobody has ticked yet", "boolean", "eq", "False", null, true],
    ["the day on the technician's clock", "datetime", "eq", "2026-03-02", "2026-03-01 23:30:00", true],
    ["a day to come", "date", "gt", "today", "2999-01-01", true],
    ["something that nobody can compare", "date", "contains", "2", "2026-03-02", false],
    ["a time that has just passed", "datetime", "lt", "now", new Date(Date.now() - 60_000).toISOString(), true],
    ["a time that has just passed, the other way", "datetime", "gt", "now", "2026-03-02 10:00:00", false],
  ])("%s", async (_, type, operator, value, stored, expected) => {
    configure("", [["Field", type, operator, value]]);
    expect(await Expressions.evaluate({ expressionId: "E1", data: order({ Field: stored }) })).toEqual([expected]);
  });

  // Values are looked up by exact name, so the condition's spelling must first give way to the one
  // in the object's description.
  it("a field whose name the condition writes in another letter case", async () => {
    configure("", [["zavaz__CITY__c", "string", "eq", "Rome"]]);
    expect(await Expressions.evaluate({ expressionId: "E1", data: order({ ZAVAZ__City__c: "Rome" }) })).toEqual([true]);
  });

  it("every condition, also where the office has numbered none", async () => {
    configure("1 AND 2", [
      ["City", "string", "eq", "Rome"],
      ["Zip", "string", "eq", "00184"],
    ]);
    // Empty numbers all sort as 0, so the order of the rows decides. Each condition then forms its
    // own group, and `1 AND 2` still finds two places.
    device.run("UPDATE SFExpressionComponent SET sequence = ''");
    const data = [order({ City: "Rome", Zip: "00184" }), order({ City: "Rome", Zip: "00185" })];
    expect(await Expressions.evaluate({ expressionId: "E1", data })).toEqual([true, false]);
  });

  it.each(["", "1 AND 2"])("all conditions of the same number, with the logic %j", async (logic) => {
    configure(logic, [
      ["City", "string", "eq", "Rome"],
      ["Zip", "string", "eq", "00184"],
      ["Street", "string", "isnull", ""],
    ]);
    // Turns the numbers 1, 2, 3 into 1, 1, 2: City and Zip share place 1 and must both be met,
    // while Street takes place 2. A record without Zip or City fails at place 1.
    device.run("UPDATE SFExpressionComponent SET sequence = max(sequence - 1, 1)");
    const data = [order({ City: "Rome", Zip: "00184" }), order({ City: "Rome" }), order({ Zip: "00184" })];
    expect(await Expressions.evaluate({ expressionId: "E1", data })).toEqual([true, false, false]);
  });

  it("conditions without a number by their places", async () => {
    configure("1 OR 2", [
      ["City", "string", "eq", "Rome"],
      ["Zip", "string", "eq", "00184"],
    ]);
    // Without a number, Zip sorts as 0 and moves ahead of City, but it keeps a place of its own,
    // so either field alone satisfies the logic.
    device.run("UPDATE SFExpressionComponent SET sequence = '' WHERE sequence = 2");
    const data = [order({ City: "Rome" }), order({ Zip: "00184" }), order({})];
    expect(await Expressions.evaluate({ expressionId: "E1", data })).toEqual([true, true, false]);
  });

  // The result alone hides the mistake: `1 OR 2` with one condition is true because condition 1 is
  // met, yet nothing stands at place 2. Nothing stands at place 0 either, since places count from
  // 1.
  it.each<[string, string, string, string, boolean]>([
    ["logic that nobody understands", CITY, "string", "1 AND (2", false],
    ["logic about a condition that isn't there", CITY, "string", "1 OR 2", true],
    ["logic that begins to count at zero", CITY, "string", "0", false],
    ["a field that technicians may not see", "Secret__c", "string", "", false],
    ["a field that nobody has chosen", "", "string", "", false],
    ["a comparison that doesn't exist", "ZAVAZ__Scheduled_Date_Time__c", "date", "", false],
  ])("conditions only after the office has changed %s", async (_, field, type, logic, result) => {
    configure(logic, [[field, type, type === "date" ? "contains" : "eq", "Rome"]]);
    const data = order({ [CITY]: "Rome" });
    expect(await Expressions.evaluate({ expressionId: "E1", data })).toEqual([result]);
    const [verdict] = await Expressions.evaluate({ expressionId: "E1", data, returnMessage: true });
    // The complaint names the logic if there is one, otherwise the field and its operator. An
    // empty field is read as null and the expression's id takes its place, which gives `E1 eq`.
    const mistake = logic || `${field || "E1"} ${type === "date" ? "contains" : "eq"}`;
    const message = `These conditions can't be checked until the office changes them: Not this one (${mistake})`;
    expect(verdict).toEqual({ result, message, isUncheckable: true });
  });

  // `1 OR 1` doesn't mention condition 2, so its unknown field raises no complaint. A blank logic
  // is trimmed to none, which brings in both conditions, and the unknown field makes them
  // uncheckable.
  it.each([
    ["1 OR 1", { result: true, message: "Not this one" }],
    [" ", { result: false, isUncheckable: true }],
  ])("the conditions that the logic %j names, or by all if it names none", async (logic, verdict) => {
    configure(logic, [
      [CITY, "string", "eq", "Rome"],
      ["Secret__c", "string", "eq", "Rome"],
    ]);
    const data = order({ [CITY]: "Rome" });
    const verdicts = await Expressions.evaluate({ expressionId: "E1", data, returnMessage: true });
    expect(verdicts).toEqual([expect.objectContaining(verdict)]);
  });

  it("every condition, unless the expression says otherwise, and with its reason", async () => {
    configure("1 OR 2", [
      [CITY, "string", "eq", "Rome"],
      [CITY, "string", "eq", "Oslo"],
    ]);
    const data = [order({ [CITY]: "Rome" }), order({ [CITY]: "Oslo" }), order({ [CITY]: "Bern" })];
    expect(await Expressions.evaluate({ expressionId: "E1", data, returnMessage: true })).toEqual([
      { result: true, message: "Not this one" },
      { result: true, message: "Not this one" },
      { result: false, message: "Not this one" },
    ]);
    // A missing expression gives one verdict for all three records: true as a plain answer, but
    // false and uncheckable where messages are asked for.
    expect(await Expressions.evaluate({ expressionId: "missing", data })).toEqual([true]);
    const message = "These conditions can't be checked until the office changes them: (missing)";
    expect(await Expressions.evaluate({ expressionId: "missing", data, returnMessage: true })).toEqual([
      { result: false, message, isUncheckable: true },
    ]);
  });
});

// Read as midnight in UTC, a bare date would fall on the day before at eight hours west, and the
// comparison with today would fail.
it("knows a day that a mapping has filled as today, also west of Greenwich", async () => {
  DatetimeUtil.setTimezoneOffset("-08:00");
  configure("", [["Due", "date", "eq", "today"]]);
  const Due = DatetimeUtil.macroDrivenDatetime("Today", "YYYY-MM-DD", "HH:mm:ss");
  expect(await Expressions.evaluate({ expressionId: "E1", data: [order({ Due })] })).toEqual([true]);
  expect(await Expressions.evaluate({ expressionId: "E1", data: [] })).toEqual([]);
});

it("opens records in the view that the technician last chose, as long as it fits", async () => {
  configure("", [["ZAVAZ__City__c", "string", "eq", "Rome"]]);
  device.fill(ORDER, [{ Id: "a0W000000000001AAA", ZAVAZ__City__c: "Oslo" }]);
  for (const name of ["A", "B", "C"]) {
    device.fill("SFProcess", [{ process_id: name, process_unique_id: name, process_type: "VIEW RECORD" }]);
    // View A requires Rome and the record has Oslo, so A doesn't qualify; B and C have no
    // expression that could rule them out.
    const expression_id = name === "A" ? "E1" : "";
    device.fill("SFProcessComponent", [
      { Id: name, process_id: name, component_type: "TARGET", object_name: ORDER, expression_id },
    ]);
  }
  const request = { recordId: "a0W000000000001AAA", objectName: ORDER, processType: "VIEW RECORD" };
  const views = async (considerDefaultView: boolean) => {
    const processes = await MetaData.getQualifiedProcessesForRecord({ ...request, considerDefaultView });
    return processes.map(({ process_unique_id }) => process_unique_id);
  };
  expect(await views(false)).toEqual(["B", "C"]);
  await MetaData.setDefaultView({ objectName: ORDER, defaultProcess: "C" });
  expect(await views(true)).toEqual(["C"]);
  await MetaData.setDefaultView({ objectName: ORDER, defaultProcess: "A" });
  // A chosen view that doesn't qualify leaves the whole list the first time. The same call then
  // returns only B, the first that fits, so the order of these two calls matters.
  expect(await views(true)).toEqual(["B", "C"]);
  expect(await views(true)).toEqual(["B"]);
});
