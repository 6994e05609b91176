/*
 * Tests two ways to evaluate text: KLOR.executeExpressions compares the fields of a record, and
 * $EXPR.executeExpression runs whole snippets on a context. The comparisons share one record and a
 * time zone offset of zero. Snippets answer with their last value or, if asynchronous, through
 * $RETURN.
 */
import { beforeAll, describe, expect, it, vi } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import "./jsee.ts";

// Times without a zone then count as UTC, on which the expected values that end in Z rely.
beforeAll(() => DatetimeUtil.setTimezoneOffset(0));

describe("comparisons", () => {
  // Numbers and flags are texts here, hence $NUMBER and $BOOLEAN in the expressions: as text,
  // "7.5" would sort after "10". In Planned, month 11 is December. The field Missing, used below,
  // is absent on purpose.
  const record = {
    Status: "Open",
    Hours: "7.5",
    Urgent: "true",
    Started: "2026-12-22",
    Due: "2026-12-22 22:15:00",
    Skills: "Gas;Water",
    Kind: "Repair, urgent",
    Note: `He said "it's \\ open" $EQ(1,1)`,
    Closed: null,
    Opens: "8:00",
    Planned: new Date(2026, 11, 22, 23, 30),
    Unreadable: "soon",
  };

  // Rows that compare with the present compute their result from the clock, so they hold before
  // and after the date. "8:00" has to be read as a time: as text it would come after "14:30". $IN
  // needs one common part: "Gas;Water" and "Water;Power" share Water. A comma separates the wanted
  // values in "Closed, Open", but not where a semicolon does, nor in the field: "Repair, urgent"
  // stays one value.
  it.each([
    ['$EQ(Status,"Open")', true],
    ['$NE(Status,"Open")', false],
    ["$GT($NUMBER(Hours),$NUMBER(10))", false],
    ["$GE($NUMBER(Hours),$NUMBER(-7.5))", true],
    ["$EQ($BOOLEAN(Urgent),$BOOLEAN('true'))", true],
    ["$EQ($BOOLEAN(Missing),$BOOLEAN(false))", true],
    ["$EQ($DATE(Started),$DATE('2026-12-22'))", true],
    ["$DATEEQ($DATE(Due),$DATE(Started))", true],
    ["$DATEEQ($TIMEZONEDATE(Planned),$DATE(Started))", true],
    ["$GT($DATE(Planned),$DATE(Due))", true],
    ["$LT($DATE(Due),$DATENOW())", new Date() > new Date("2026-12-22T22:15:00Z")],
    ["$LE($NUMBER(.5),$NUMBER(Hours))", true],
    ["$GT($DATE(Due),$DATE('2026-12-22 22:15:00'))", false],
    ["$DATELT($TIMEZONEDATE(Due),$DATETODAY())", new Date() > new Date("2026-12-23T00:00:00Z")],
    ['$EQ(Opens,"08:00:00.000Z")', true],
    ['$LT(Opens,"14:30")', true],
    ['$IN(Skills,"Water;Power")', true],
    ['$NOTIN(Skills,"Power")', true],
    ['$IN(Kind,"Repair")', false],
    ['$IN(Kind,"Inspection;Repair, urgent")', true],
    ['$IN(Status,"Closed, Open")', true],
    ['$STARTS(Status,"Op")', true],
    ['$NOTCONTAINS(Status,"pe")', false],
    ["$ISNULL(Closed)", true],
    ["$ISNOTNULL(Status)", true],
    [String.raw`$EQ(Note,"He said \"it\'s \\ open\" $EQ(1,1)")`, true],
  ])("%s is %s", (expression, result) => {
    expect(KLOR.executeExpressions([expression], record)).toEqual([result]);
  });

  it("with a missing value have a result of their own", () => {
    const results = KLOR.executeExpressions(
      [
        '$EQ(Closed,"x")',
        "$GT($NUMBER(Missing),$NUMBER(1))",
        "$EQ(Status,null)",
        "$DATEGT($DATE(Unreadable),$DATETODAY())",
        "$DATEIN($DATE(Due),$DATETODAY())",
      ],
      record,
    );
    // These results are neither true nor false, and callers recognise them with this function. A
    // date that can't be read, such as "soon", gives one as well.
    expect(results.map(KLOR.executeExpressionsResultInvalid)).toEqual([true, true, true, true, true]);
  });

  it("know the day that it is for the user, wherever the device thinks it is", () => {
    // Auckland is 13 hours ahead of UTC in December, so 22:15 on the 22nd is 11:15 on the 23rd
    // there.
    DatetimeUtil.setTimezone("Pacific/Auckland");
    const nextDay = "$DATEEQ($DATE(Due),$DATE('2026-12-23'))";
    expect(KLOR.executeExpressions([nextDay, "$EQ($DATETODAY(),$DATE(Today))"], { ...record, Today: "today" })).toEqual(
      [true, true],
    );
    // beforeAll runs only once, so the later tests need the offset put back here.
    DatetimeUtil.setTimezoneOffset(0);
  });

  // Covers calls of other functions, an open bracket, a bare field, two comparisons in one text
  // and access through this. The name constructor is there because a plain object inherits it, so
  // a simple lookup among the known functions would find it.
  it.each([
    "alert(1)",
    "$EQ(Status,alert(1))",
    "$EQ(Status",
    "Status",
    '$EQ(Status,"Open");$EQ(1,1)',
    "$EQ(this['alert'](1),1)",
    "constructor(Status)",
    "$EQ(constructor(Status),1)",
  ])("never run what they read: %s", (expression) => {
    vi.stubGlobal("alert", () => expect.unreachable());
    expect(() => KLOR.executeExpressions([expression], record)).toThrow();
  });
});

describe("snippets", () => {
  it("answer with the value of their last statement", () => {
    const callback = vi.fn();
    const receiver = {};
    // The context is JSON text, but the snippet reads it as an object. The prices add up to 3.5,
    // which rounds to 4. $FORMAT puts "{1}" in place of {0} and then fills both with 4, hence "4
    // 4".
    const value = $EXPR.executeExpression(
      "var total = 0; for (var line of context.lines) { total = $ADD(total, line.price); } $FORMAT('{0} {1}', '{1}', Math.round(total));",
      '{"lines": [{"price": 1.5}, {"price": 2}]}',
      callback,
      receiver,
    );
    expect(value).toBe("4 4");
    expect(callback.mock.calls).toEqual([["4 4"]]);
    // The receiver becomes this in the callback.
    expect(callback.mock.contexts).toEqual([receiver]);
  });

  it("answer once, when they are ready, if they are asynchronous", async () => {
    const callback = vi.fn();
    // The last argument makes the snippet asynchronous: its answer is what it passes to $RETURN,
    // not its last value.
    $EXPR.executeExpression("Promise.resolve(context).then($RETURN)", 7, callback, undefined, true);
    expect(callback).not.toHaveBeenCalled();
    // One turn is enough, because the snippet's then was queued before this await.
    await Promise.resolve();
    expect(callback).toHaveBeenCalledWith(7);
    expect(() => $EXPR.executeExpression("$RETURN(1); $RETURN(2)", {}, callback, undefined, true)).toThrow(
      "Attempted to RETURN twice in the same expression!",
    );
  });

  it("declare functions and variables as scripts do", () => {
    const snippet =
      "total = 0; function add(price) { total += price } var prices = context; prices.forEach(add); total";
    // The sum is 1 + 2. The function has to reach total, which is assigned without a declaration,
    // and neither name may end up among the globals.
    expect($EXPR.executeExpression(snippet, [1, 2])).toBe(3);
    expect(globalThis).not.toHaveProperty("total");
    expect(globalThis).not.toHaveProperty("add");
  });

  it("may log a line, ask the technician and wait", async () => {
    const log = vi.spyOn(console, "log").mockReturnValue();
    vi.stubGlobal("confirm", () => true);
    const snippet = "console.log('Prices'); if (confirm('Sure?')) window.setTimeout(() => $RETURN(context), 1)";
    // The promise resolves only if confirm, window.setTimeout and the late $RETURN work together.
    expect(await new Promise((answer) => $EXPR.executeExpression(snippet, 7, answer, undefined, true))).toBe(7);
    expect(log).toHaveBeenCalledWith("Prices");
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });

  it("may declare once more what they are given", () => {
    // The right side must still see the given context, although var declares the same name again.
    expect($EXPR.executeExpression("var context = $EXPR.toObject(context); context.hours", { hours: 2 })).toBe(2);
  });

  // The names come from the client, the page, Node and, with toString, from what objects inherit.
  // The forms with a dot must give undefined, not throw, so this and window have to be objects
  // within a snippet.
  it.each(["KLOR", "globalThis", "process", "this.process", "window.process", "toString"])("don't find %s", (name) => {
    expect($EXPR.executeExpression(`typeof ${name}`)).toBe("undefined");
  });
});
