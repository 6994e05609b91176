/*
 * Tests how a page's formulas fill fields and how its business rules are checked, on small orders
 * with a few part lines. Each test builds its rules with the helpers below, opens its own page
 * through openOrder and hands the records to model.setData, which makes the formulas run as on
 * loading. After that, tests change raw values or an open line directly and call compute,
 * computeAgain or checkBusinessRules themselves. The expected values are read back from the same
 * data object, because the formulas write their results into it.
 */
import { expect, it } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { RuleEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import { LINE, ORDER, openOrder } from "../../testing/order-page.ts";

const types = {
  [ORDER]: {
    Total: "currency",
    Planned: "datetime",
    Due: "datetime",
    Note: "string",
    Contact: "reference",
    Visits: "double",
  },
  [LINE]: { Quantity: "double", Price: "currency", Total: "currency" },
};

/**
 * Builds a rule entry as the page layout holds it, with field names wrapped, so that Formula
 * becomes ZAVAZ__Formula__c. The steps keep their order, which matters because the first one's
 * Expression_Type helps decide whether the rule counts as a check or a formula.
 */
function rule(aliasName: string | null, bizRule: object, ...steps: object[]): RuleEntry {
  const named = (fields: object) =>
    Object.fromEntries(Object.entries(fields).map(([name, value]) => [`ZAVAZ__${name}__c`, value]));
  const ruleInfo = { bizRule: named(bizRule), bizRuleDetails: steps.map(named) };
  return { aliasName, sequence: 1, message: "Too many", ruleInfo };
}

/**
 * An aliasName of null puts the formula among the header's rules; otherwise it names the section
 * whose lines it fills.
 */
const formula = (aliasName: string | null, Field_Name: string, Formula: string) =>
  rule(aliasName, { Rule_Type: "Field Update Rule" }, { Field_Name, Formula, Expression_Type: "Field_Update_Rule" });

const LINE_TOTAL = formula("WO_PARTS", "Total", "$MULTIPLY($D.WO_PARTS.Quantity,$D.WO_PARTS.Price)");
/**
 * Adds up the line totals, so it depends on LINE_TOTAL having filled them before. The rules call
 * the section WO_PARTS, while the data keeps its lines under DL_WO_EDIT_PARTS.
 */
const ORDER_TOTAL = formula(null, "Total", '$SUMOF($D.WO_PARTS,"Total")');

it("changes only what formulas find to be different", async () => {
  // In Berlin the clock shows 02:50 twice that night, at 00:50 and at 01:50 UTC. A formula that
  // merely copies Planned has to give back the second one, or the comparison below would find a
  // change.
  DatetimeUtil.setTimezone("Europe/Berlin");
  const rules = [
    LINE_TOTAL,
    ORDER_TOTAL,
    ...["Planned", "Note", "Contact"].map((field) => formula(null, field, `$D.WO.${field}`)),
  ];
  const Contact = { fieldapiname: "Contact", fieldvalue: { key: "003", value: "Bo" } };
  const SECOND_TIME_02_50 = "2026-10-25 01:50:37"; // clocks go back
  const header = { Id: "a0W1", Total: "20.50", Planned: SECOND_TIME_02_50, Note: null, Contact };
  const parts = [
    {
      Id: "a0L1",
      Quantity: 2,
      Price: "10.25",
      Total: { fieldapiname: "Total", fieldvalue: { key: "20.5", value: "20.5" } },
    },
    { Quantity: 0, Price: 3, Total: 0 },
  ];
  const { page, model, data } = await openOrder({ types, header, parts, rules });
  // The stored values differ from the results in form but not in value: "20.50" and the pair with
  // "20.5" both equal 2 * 10.25, and 0 * 3 equals the stored 0. Comparing the JSON text shows that
  // none of them is rewritten, not even in another notation.
  const before = JSON.stringify(data.getRawValues());
  model.setData(data);
  expect(JSON.stringify(data.getRawValues())).toBe(before);

  // The second line now gives 2 * 3 = 6, and the header 20.5 + 6 = 26.5.
  data.getRawValues().details!["DL_WO_EDIT_PARTS"]!.lines[1]!["Quantity"] = 2;
  expect(page.rules.compute("save")).toEqual({ errors: [], warnings: [] });
  const { Total, details } = data.getRawValues();
  expect([Total, details!["DL_WO_EDIT_PARTS"]!.lines[1]!["Total"]]).toEqual([26.5, 6]);
});

it("rounds what formulas find as the server does, before others add it up", async () => {
  const { data, model } = await openOrder({
    types,
    header: {},
    parts: [
      { Quantity: 1.25, Price: 9.99 },
      { Quantity: 1, Price: 1.005 },
      { Quantity: -1, Price: 2.675 },
      { Quantity: 0.25, Price: 85.5 },
      { Quantity: 0.25, Price: 85.5 },
    ],
    rules: [LINE_TOTAL, ORDER_TOTAL],
  });
  model.setData(data);
  const { Total: sum, details } = data.getRawValues();
  const totals = details!["DL_WO_EDIT_PARTS"]!.lines.map(({ Total }) => Total);
  // Halves are rounded away from zero: 1.005 becomes 1.01 although its binary value lies slightly
  // below, and -2.675 becomes -2.68. The sum shows that lines are rounded first: the unrounded
  // products add up to 53.5675, which would give 53.57 instead of 53.58.
  expect([...totals, sum]).toEqual([12.49, 1.01, -2.68, 21.38, 21.38, 53.58]);
});

it("tells in which fields of lines nothing typed lasts: not where a formula only completes it", async () => {
  const rules = [LINE_TOTAL, formula("WO_PARTS", "Quantity", "$ADD($D.WO_PARTS.Quantity,1)"), ORDER_TOTAL];
  const { page, model, data } = await openOrder({ types, header: {}, parts: [{ Id: "a0L1", Price: 3 }, {}], rules });
  model.setData(data);
  // Quantity is left out because its formula reads Quantity itself, so what is typed there still
  // counts. The second line has no Id and isn't listed.
  expect(page.rules.computed!.lines).toEqual({ Total: ["a0L1"] });
});

it("computes again what hangs on a changed line, also where a formula reads its own field, unless it counts or reads the clock", async () => {
  const header = { Id: "a0W1", Total: 60, Note: "Low", Visits: 3 };
  const rules = [
    LINE_TOTAL,
    ORDER_TOTAL,
    formula(null, "Note", "$IF($GREATERTHAN($D.WO.Total,500),'High',$D.WO.Note)"),
    formula(null, "Visits", "$ADD($D.WO.Visits,1)"),
    formula(null, "Due", "$IF(true,$F.NOW(),'')"),
  ];
  const { page, model, data } = await openOrder({
    types,
    header,
    parts: [{ Id: "a0L1", Quantity: 2, Price: 30 }],
    rules,
  });
  model.setData(data);
  const [line] = data.getRawValues().details!["DL_WO_EDIT_PARTS"]!.lines;
  const Due = "2026-12-22 10:30:00";
  data.getRawValues()["Due"] = Due;
  for (const [Price, Total, Note] of [
    [300, 600, "High"],
    [301, 602, "High"],
    [30, 60, "Low"], // the price was mistyped
  ] as const) {
    line!["Price"] = Price;
    // Note has to be worked out from the loaded "Low" each time: at a total of 60 the formula
    // returns its own field, which by then holds "High". Visits stays at 3 + 1 = 4 instead of
    // growing with each run, and the Due entered after loading isn't replaced by the current time.
    await page.rules.computeAgain();
    expect(data.getRawValues()).toMatchObject({ Total, Note, Visits: 4, Due });
    expect(page.rules.computed!.values).toMatchObject({ Total, Note, Visits: 4 });
  }
});

it("shows what formulas make of an open line, from what was typed there, and tells the page once the line is confirmed", async () => {
  const [QUANTITY, PRICE, TOTAL] = ["Actual_Quantity2", "Actual_Price2", "Estimated_Line_Total"].map(
    (name) => `ZAVAZ__${name}__c`,
  ) as [string, string, string];
  const [quantity, price] = [`$D.WO_PARTS.${QUANTITY}`, `$D.WO_PARTS.${PRICE}`];
  const limit = `$MULTIPLY(${quantity},10)`;
  const { page, model, data, path } = await openOrder({
    types: {
      [ORDER]: { Total: "currency" },
      [LINE]: { [QUANTITY]: "double", [PRICE]: "currency", [TOTAL]: "currency" },
    },
    header: { Id: "a0W1" },
    parts: [
      { [QUANTITY]: 9, [PRICE]: 1 },
      { [QUANTITY]: 3, [PRICE]: 20, sourceRecordId: "a0L2" },
    ],
    rules: [
      formula("WO_PARTS", PRICE, `$IF($GREATERTHAN(${price},${limit}),${limit},${price})`),
      formula("WO_PARTS", TOTAL, `$MULTIPLY(${quantity},${price})`),
      formula(null, "Total", `$SUMOF($D.WO_PARTS,"${TOTAL}")`),
    ],
  });
  model.setData(data);
  const section = page.getDetailMetaModel()!.getDetail(path)!;
  // Stands in for the input fields on the screen: the bindings write to it and read from it.
  const shown: Record<string, unknown> = {};
  const open = () => {
    const { lines } = model.getDetailValueFromPath(path);
    section.setExtendedEditRowBindingContext({ data: lines[1]! });
    for (const name of [QUANTITY, PRICE, TOTAL]) {
      const show = (value: unknown) => {
        shown[name] = value;
      };
      section.getFieldInfo(name)!.createBinding(show, () => shown[name]);
    }
    return lines;
  };
  // Enters a value as if typed and shares it with the open line. The formulas answer
  // asynchronously, so the result is polled.
  const type = (name: string, value: number) => {
    shown[name] = value;
    section.record.share(section.getFieldInfo(name)!.getDataBinding());
    return expect.poll(() => [shown[PRICE], shown[TOTAL]]);
  };

  for (const isConfirmed of [false, true]) {
    const lines = open();
    // The price is capped at ten times the quantity: 3 allows 30, which gives 90. The typed 50 is
    // remembered, so a quantity of 4 gives 40 and 160, and 8 allows the full 50 and gives 400.
    await type(PRICE, 50).toEqual([30, 90]);
    await type(QUANTITY, 4).toEqual([40, 160]);
    await type(QUANTITY, 8).toEqual([50, 400]);
    expect(section.record.input).toMatchObject({ [PRICE]: { fieldvalue: { value: 50 } } });
    expect(section.record.input).not.toHaveProperty(TOTAL);
    if (isConfirmed) section.extendedEditPersistBindings();
    section.resetRowBindingContext();
    model.setDetailValueToPath(path, { lines });
    await page.rules.computeAgain();
    // The first line adds 9 * 1 = 9. An unconfirmed edit leaves 3 * 20 = 60 and so 69; a confirmed
    // one gives 8 * 50 = 400 and so 409.
    expect(data.getRawValues()["Total"]).toBe(isConfirmed ? 409 : 69);
  }

  // whoever types on while the formulas wait for the database keeps every digit
  open();
  const noteNames = page.rules.noteNames.bind(page.rules);
  page.rules.noteNames = async (data) => {
    shown[PRICE] = 57;
    await noteNames(data);
  };
  // The total comes from the 5 that was shared, 8 * 5 = 40, while the 57 typed during the wait
  // stays in its field.
  await type(PRICE, 5).toEqual([57, 40]);
});

it("changes nothing when a formula fails, until the technician has agreed", async () => {
  const rules = [LINE_TOTAL, formula(null, "Total", "$SUMOF(")];
  const parts = [{ Quantity: 2, Price: 3 }];
  const { page, model, data, bus } = await openOrder({ types, header: { Total: 1 }, parts, rules });
  const heard: unknown[] = [];
  bus.bind("DPXDELIVERY.FIELD_UPDATE_VALIDATION_ERROR", ({ data }) => heard.push(data));
  const before = JSON.stringify(data.getRawValues());
  model.setData(data);
  // On loading, one broken formula also holds back the line total that could be computed. The
  // confirmed save below does apply it, 2 * 3 = 6, and leaves the header's Total at 1.
  expect(heard).toMatchObject([{ request: { eventType: "onload", result: { warnings: [{}] } } }]);
  expect(JSON.stringify(data.getRawValues())).toBe(before);

  page.rules.compute("confirmed save");
  expect(data.getRawValues()).toMatchObject({
    Total: 1,
    details: { DL_WO_EDIT_PARTS: { lines: [{ Quantity: 2, Price: 3, Total: 6 }] } },
  });
});

it("checks each rule where it belongs", async () => {
  const limit = (aliasName: string | null, object: string, Rule_Type?: string) =>
    rule(
      aliasName,
      { Source_Object_Name: object, Message_Type: "Warning", Rule_Type },
      { Field_Name: "Total", Operator: "gt", Operand: "5", Parameter_Type: "Value", Expression_Type: "Business_Rule" },
    );
  // No section is called Unknown, so the second rule falls to the header. Despite its Rule_Type it
  // is checked, because its first step is a Business_Rule. Both totals of 6 exceed 5, and the
  // header's warning comes first.
  const rules = [limit("WO_PARTS", LINE), limit("Unknown", ORDER, "Field Update Rule")];
  const { page, model, data } = await openOrder({ types, header: { Total: 6 }, parts: [{ Total: 6 }], rules });
  model.setData(data);
  const { warnings } = await page.rules.checkBusinessRules();
  expect(warnings.map(({ message }) => message)).toEqual(["Too many", "Parts: Too many"]);
});
