/*
 * Checks how expressions in a document's text are filled: a text with {{...}} goes in, and the
 * text that comes out is compared. One engine with a stubbed owner serves every test here, and its
 * records are added while the module loads. The last two tests also set the locale, and the last
 * one a time zone and another alias. Nothing resets these, so a new test must set whatever it
 * depends on.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { AbstractNodeProcessor, type DeliveryEngineImpl, JSExpressionEngine, type NodeToFill } from "./engine.ts";

KLOR.OrgNamespace = "ZAVAZ";
/**
 * The owner is a stub with just two methods. Since `__getTagValue` returns undefined, the
 * checklist below gets its built-in English words, such as "Section".
 */
const jsee = new JSExpressionEngine({
  getDisplayFormats: () => ({ date: "DD.MM.YYYY", time: "HH:mm" }),
  __getTagValue() {},
} as unknown as DeliveryEngineImpl);
jsee.initialize({ contextRoots: ["$D", "$M"] });
/**
 * `Free` repeats the values of `Qty` but gets no entry under "$M" below. The same sum, 1.5 + 2, is
 * therefore expected as "3.50" for `Qty` and as "3.5" for `Free`. The empty third value adds
 * nothing.
 */
const lines = ["1.5", "2", ""].map((Qty, index) => ({ Id: `a0L${index}`, aliasName: "Lines", Qty, Free: Qty }));
/**
 * The name contains "{1}" and "$&", which mean something to placeholders and to JavaScript's
 * `replace`, and has to come out unchanged. `Type` is expected to show its value, and `Company`
 * its id.
 */
const order = {
  Id: "a0W1",
  Name: "WO-1 {1} $&",
  Type: { value: "Repair", label: "Repair work" },
  Company: { Id: "001", Name: "Northfield" },
  Empty: null,
};
jsee.addContext({ WO: order, Lines: lines }, "$D");
jsee.addContext({ Lines: { Qty: { dataType: "double", scale: 2 } } }, "$M");
// "$X" is not among the roots given to `initialize`, and this second `WO` must not hide the one
// under "$D".
jsee.addContext({ WO: { Name: "elsewhere" } }, "$X");
jsee.setProperty("Today", "16.06.2026");

const textOf = (text: string) => new AbstractNodeProcessor().parseandreplaceExpressions(text, { jsee } as NodeToFill);

// Brackets make an empty result visible. The results of `ADD` follow JavaScript's `+` starting
// from 0: 0 + "2" is "02", and with 3 it becomes "023". `ROUND` gives 1 for 1.005, which is stored
// slightly below that value, and halves go up, so -2.5 becomes -2 and 2.5 becomes 3.
it.each([
  // paths
  ["{{$D.WO.Name}}, {{ $D.WO\n.Company.Name }}", "WO-1 {1} $&, Northfield"],
  ["{{$D.WO.Type}} {{$D.WO.Type.label}} {{$D.WO}} {{$D.WO.Company}}", "Repair Repair work a0W1 001"],
  [
    "{{$D.Lines.length}} {{$D.Lines[0].Qty}} {{$D['Lines'][$F.INT('1x')].Id}} {{$D.Lines}}",
    "3 1.5 a0L1 a0L0,a0L1,a0L2",
  ],
  ["a }} b {{$D.WO.Company.Name}} {{$D.WO.Name", "a }} b Northfield {{$D.WO.Name"],
  ["{0} {{$F.TODAY()}}", "16.06.2026 16.06.2026"],
  // faulty expressions are shown as nothing
  ["[{{$D.WO.None}}{{$D.WO.None.Name}}{{$D.WO.Empty.Name}}{{$D.None}}{{$F.TODAY}}{{1 + 2}}{{}}{{'open}}]", "[]"],
  // expressions can't reach anything of the page or of JavaScript
  [
    "[{{$D.constructor}}{{$D.WO.Name.toUpperCase()}}{{$D.__proto__}}{{window}}{{$F.constructor('x')}}{{$D['constructor']}}]",
    "[]",
  ],
  // texts and booleans
  [String.raw`{{'it\'s'}} {{"\u00e9\\"}} {{-1.50}} {{1e21}} {{true}} {{null}}`, String.raw`it's é\ -1.5 1e+21 true `],
  ["{{$F.BOOL('0')}} {{$F.ISNULL('')}} {{$IF('false', 1, 2)}} {{$F.IF($D.WO.Type, 1, 2)}}", "true true 2 1"],
  ["{{$F.TOUPPER('straße')}} {{$F.TOUPPER($D.WO.Type)}}{{$F.TOUPPER(5)}}", "STRASSE REPAIR"],
  ["{{$F.TOUPPER('<b>R&D:&nbsp;oil</b>')}}", "<B>R&D:&nbsp;OIL</B>"],
  ["{{$F.FORMAT('{0} of {1}', 3)}} {{$F.FORMAT('{0}{1}', '{1}', '$1')}}", "3 of {1} {1}$1"],
  // numbers
  ["{{$F.ADD(1, 2)}} {{$F.ADD(1, '2')}} {{$F.ADD('2', 3)}}", "3 12 023"],
  ["{{$F.INT('12.9')}} {{$F.INT('abc')}} {{$F.INT('0x1A')}} {{$FLOAT('12.5kg')}}[{{$F.FLOAT(1)}}]", "12 0 26 12.5[]"],
  ["{{$F.SUMOF($D.Lines, 'Qty')}} {{$F.SUMOF($D.Lines, 'Free')}} {{$F.SUMOF($D.WO, 'Qty')}}", "3.50 3.5 0"],
  // what lacks a number isn't calculated: a sum of the others would be too low
  ["[{{$F.ADD(1, $D.WO.None)}}{{$F.ADD($D.WO.None, $F.SUMOF($D.Lines, 'Qty'))}}{{$F.ROUND($D.WO.None, 2)}}]", "[]"],
  ["[{{$F.FORMAT('{0} EUR', $F.ADD(1, $D.WO.None))}}{{$F.LNUMBER($F.ROUND($D.WO.None, 2), 2)}}]", "[ EUR]"],
  ["[{{$F.LNUMBER($F.SUMOF($D.Lines, 'Hidden'), 2)}}{{$F.ROUND($F.SUMOF($D.Lines, 'Hidden'), 2)}}]", "[]"],
  [
    "{{$F.SNUMBER($D.Lines[0], 'Qty')}} {{$F.SNUMBER($D.Lines[0], 'Qty', '0')}} {{$F.SNUMBER($D.Lines[0], 'Free')}}",
    "1.50 2 1.5",
  ],
  ["{{$F.ROUND(1.005, 2)}} {{$F.ROUND(-2.5, 0)}} {{$F.ROUND(2.5, 0)}}[{{$F.ROUND(1)}}]", "1 -2 3[]"],
])("fills %s", (text, filled) => {
  expect(textOf(text)).toBe(filled);
});

it("writes numbers as they are read where the technician lives", () => {
  const written = ["de_DE", "fr", "de_CH", "en_US", "en-US"].map((locale) => {
    // Set before the text is filled, because the same engine writes the numbers of all five
    // locales.
    jsee.setProperty("Locale", locale);
    return textOf("{{$F.LNUMBER('1234567.891kg', '2')}} {{$F.LNUMBER(-1234.5)}} {{$F.LNUMBER('abc', 2)}}");
  });
  expect(written).toEqual([
    "1.234.567,89 -1.234,5 abc",
    "1\u00a0234\u00a0567,89 -1\u00a0234,5 abc",
    "1'234'567.89 -1'234.5 abc",
    "1,234,567.89 -1,234.5 abc",
    "1,234,567.89 -1,234.5 abc",
  ]);
});

it("prints a checklist with its days, times and numbers as the technician knows them, also west of Greenwich", () => {
  jsee.setProperty("Locale", "de");
  // Seven hours behind, 01:30 on 16 June becomes 18:30 on 15 June, while the answer without a time
  // must stay on 16 June.
  DatetimeUtil.setTimezoneOffset("-07:00");
  // The position gives the question its id, so the second "Text" is Q7, which has no answer below.
  // The null stands for a question without a type.
  const kinds = ["Date", "DateTime", "Checkbox", "Text", "Picklist", "Number", null, "Text", "Number"];
  const fields = kinds.map((responseType, index) => {
    const question = { questionID: `Q${index}`, question: `${responseType ?? "Free"}?`, responseType };
    // The question is JSON inside a field, and the whole checklist is turned into JSON again
    // further down, so it is encoded twice.
    return { fieldDetail: { ZAVAZ__QuestionInfoJSON__c: JSON.stringify({ question }) } };
  });
  const empty = { sectionDetail: { ZAVAZ__Title__c: "Flow <min>" }, fields: null };
  const sections = [{ sectionDetail: { ZAVAZ__Title__c: "Stock" }, fields }, empty];
  const fieldvalue = { key: "Y", value: "Yes" };
  const times = { Q0: "2026-06-16", Q1: "2026-06-16 01:30:00" };
  const choices = { Q2: "Filter;Oil", Q4: { fieldvalue } };
  const answers = { ...times, ...choices, Q3: "a;b", Q5: 0, Q6: "No type", Q8: 1234.5 };
  const checklist = { processTitle: "Van", page: { header: { sections } } };
  jsee.addContext({ Check: { answers: JSON.stringify(answers), checklist: JSON.stringify(checklist) } }, "$D");
  // Splits at runs of tags, so an empty cell leaves no entry: "Text?" of Q7 is followed directly
  // by the next "Number?".
  const texts = textOf("{{$F.CHECKLIST($D.Check.answers, $D.Check.checklist)}}").split(/(?:<[^>]*>\s*)+/);
  expect(texts.filter(Boolean)).toEqual([
    ...["Checklist result for Van", "Section-Stock", "Question", "Answer"],
    ...["Date?", "16.06.2026", "DateTime?", "15.06.2026 18:30", "Checkbox?", "Filter, Oil"],
    ...["Text?", "a;b", "Picklist?", "Yes", "Number?", "0", "Free?", "No type", "Text?", "Number?", "1234,5"],
    ...["Section-Flow &lt;min&gt;", "Question", "Answer"],
  ]);
});
