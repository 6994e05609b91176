/*
 * Runs formulas through an engine and compares the result with an expected value or with the error
 * object. Before each test the clock is stopped, the zone set to Berlin and a new engine given its
 * records, so both tables can use fixed dates and the same data. The first table holds formulas
 * that give a value, if only an empty text; the second holds those that fail while being parsed or
 * worked out.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { FormulaFieldEngine } from "./formula-field-engine.ts";

/**
 * `Price` adds up to 5 + 7.5 + 0 = 12.5: "abc" counts as 0 but still as a line, so the average is
 * 12.5 / 3. The last line has no `Rest`, which makes 0 the highest value.
 */
const lines = [{ Price: "5", Rest: -3 }, { Price: 7.5, Rest: "-5" }, { Price: "abc" }];
const ORDER = { Hours: "7.5", Start: "2026-12-22 09:30", "Two words": "x", Urgent: false, Note: "" };

let engine: FormulaFieldEngine;

beforeEach(() => {
  // In Berlin this is already 00:30:15 on the 23rd, so a day taken from UTC would be wrong.
  vi.useFakeTimers({ now: new Date("2026-12-22T23:30:15Z") });
  DatetimeUtil.setTimezone("Europe/Berlin");
  engine = new FormulaFieldEngine();
  // Has to come before `addContext`, which adds to a root that `initialize` creates.
  engine.initialize({ contextRoots: ["$D"] });
  engine.addContext({ ORDER, LINES: lines, NONE: [] }, "$D");
});

afterEach(() => void vi.useRealTimers());

it.each<[string, unknown]>([
  ["-1.5e1", -15],
  [String.raw`'It\'s "5"'`, `It's "5"`],
  ["$D.ORDER.Hours", "7.5"],
  ['$D["ORDER"] . Missing', ""],
  ['$D.ORDER["Two words"]', "x"],
  ["$D.LINES[1].Price", 7.5],

  ["$ADD('12abc', 0.5)", 12.5],
  ["$ADD($D.ORDER.Note,$F.MULTIPLY('abc',1))", 0],
  ["$SUBTRACT(1,$FLOAT(' 2.5 h'))", -1.5],
  ["$DIVIDE(7,2)", 3.5],
  ["$DIVIDE(1,0)", ""],

  ["$EQUAL(5,'5.0')", true],
  ["$EQUAL($ADD(0.1,0.2),0.3)", true],
  ["$EQUAL('1234567890123456','1234567890123457')", false],
  ["$EQUAL('abc1','xyz1')", false],
  ["$EQUAL(0,'0')", false],
  ["$EQUAL(true,'false')", true],
  ["$NOTEQUAL('2013-05-30','2013-5-30')", true],
  ["$EQUAL($D.ORDER.Missing,'')", true],
  ["$EQUAL($D.ORDER.Note,null)", true],
  ["$EQUAL($D.ORDER.Missing,0)", false],
  ["$LESSTHAN('10','9')", false],
  ["$LESSTHAN('apple','b')", true],
  ["$LESSTHANEQUAL('',0)", true],
  ["$LESSTHAN($D.ORDER.Missing,10)", true],
  ["$GREATERTHAN('2026-12-23',$D.ORDER.Start)", true],

  ["$AND()", true],
  ["$AND(true,'true')", false],
  ["$OR()", false],
  ["$OR(false,$NOT($D.ORDER.Urgent))", true],
  ["$IF('false',1,2)", 1],

  ["$DATE(2013,5,3)", "2013-05-03"],
  ["$DATE(2013,5,0)", ""],
  ["$DATE(2013,13,1)", ""],
  ["$DATEVALUE($D.ORDER.Start)", "2026-12-22"],
  ["$DATETIMEVALUE($D.ORDER.Start)", "2026-12-22 09:30:00"],
  ["$ADD($DAY($D.ORDER.Start),$ADD($MONTH($D.ORDER.Start),$YEAR($D.ORDER.Start)))", 2060],
  ["$DAY('soon')", ""],
  ["$TODAY()", "2026-12-23"],
  ["$NOW()", "2026-12-23 00:30:15"],
  ["$DATEDIFF('2026-12-22 12:00',$D.LINES,'INDAYS')", ""],
  ["$DATEDIFF('2026-12-20 12:00','2026-12-22','INDAYS')", 1.5],
  ["$DATEDIFF('2026-12-20','2026-12-22','INHOURS')", 0],
  ["$MULTIPLY($DATEDIFF('2026-10-24 22:00','2026-10-25 06:00','INDAYS'),24)", 9], // the night has an hour more
  ["$DATEDIFF('2026-10-24','2026-10-26','INDAYS')", 2],
  ["$DATEDIFF('2026-10-20 08:00','2026-10-28 08:00','INDAYS')", 8], // and eight days cost no more

  ["$SUMOF($D.LINES,'Price')", 12.5],
  ["$F.AVGOF($D.LINES,'Price')", 12.5 / 3],
  ["$MAXOF($D.LINES,'Rest')", 0],
  ["$MINOF($D.LINES,'Rest')", -5],
  ["$MAXOF($D.NONE,'Rest')", 0],
  ["$AVGOF($D.MISSING,'Rest')", 0],
])("%s is %j", (formula, value) => {
  expect(engine.resolveFormula(formula)).toEqual(value);
});

// `$IF` fails although its condition picks 1, because all operands are worked out before the
// function runs.
it.each([
  "",
  "1 + 2",
  "$ADD(1,)",
  "$ADD(1,2",
  "'open",
  "12abc",
  "ORDER.Hours",
  "$D.MISSING.Hours",
  "$SUMOF($D.ORDER,'Hours')",
  "$IF(true,1,$D.MISSING.Hours)",
  "$F.FLOAT(1)",
  "$POWER(2,3)",
  "$D.constructor.constructor('alert(1)')",
])("%s can't be worked out", (formula) => {
  expect(engine.resolveFormula(formula)).toEqual({ error: "Warning: Error found in configured formula." });
});
