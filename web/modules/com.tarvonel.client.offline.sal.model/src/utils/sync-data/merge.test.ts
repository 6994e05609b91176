/*
 * Runs `merge` over a table of situations in which a technician and others have changed one
 * record, and then over a separate case for computed fields. Small helpers build the edits and the
 * stored texts, so that an example reads as before, after and the server's present value. Nearly
 * all examples use the single field `city`, whatever way of combining values they are about; that
 * way comes from the example's kind or, for counts, from an entry in the base. Each result is
 * compared in two steps: the edits with their new bases, and then the names of the fields in
 * question.
 */
import { expect, it } from "vitest";
import { type Edit, type Kind, merge } from "./merge.ts";

/**
 * `merge` hands the flag through unchanged, so an expected edit has to repeat `true` if the given
 * one was on its way. Left out, it is false on both sides.
 */
const edit = (base: object, mine: object, isOnItsWay = false): Edit => ({
  base: { ...base },
  mine: { ...mine },
  isOnItsWay,
});
/**
 * Puts `city` into the base even if its value is empty. For an edit that knows no former value,
 * the examples use `edit({}, …)` instead, because `merge` goes by whether the base has the field,
 * not by what it holds.
 */
const city = (base: unknown, mine: unknown, isOnItsWay?: boolean) => edit({ city: base }, { city: mine }, isOnItsWay);
/**
 * The `counted` entry marks `city` as a count, so these examples need no kind. It only takes
 * effect if every edit with `city` in its base has it: with `visits(1, 2)` followed by `city(2,
 * 7)` and a 3 on the server, nothing is added up, and the technician is asked.
 */
const visits = (base: number, mine: number, isOnItsWay?: boolean) =>
  edit({ city: base, counted: "city" }, { city: mine }, isOnItsWay);
/**
 * Expected texts are compared character by character, so the order of the keys matters: it has to
 * be the one in which the merged text is written.
 */
const answers = (given: object) => JSON.stringify(given);
/**
 * The keys' order becomes the order of the list. One example has the server's text begin with
 * `rpm` and expects the same of the merged text, although the technician's own begins with `bar`.
 */
const readings = (given: object) =>
  JSON.stringify({
    fields: [
      {
        title: "Pump",
        technicalAttributes: Object.entries(given).map(([label, defaultValue]) => ({ label, defaultValue })),
      },
    ],
  });

interface Example {
  /**
   * Completes the test's title, which begins with "decides when".
   */
  when: string;
  /**
   * From the oldest to the newest, since each edit is applied to the result of the one before.
   */
  edits: Edit[];
  /**
   * A field that is missing here keeps both its base and the technician's value.
   */
  theirs: object;
  /**
   * Needs as many edits as were given, in the same order: none is dropped, even if nothing of it
   * is left to send.
   */
  merged: object[];
  /**
   * Just the names, in the order in which `merge` reports them. Left out, no question may arise.
   */
  disputed?: string[];
  /**
   * Applies to `city` alone. Without it, one side's value replaces the other's, unless the base
   * marks a count.
   */
  kind?: Kind;
}

// Counts show best how edits build on each other. With 1 to 2, then 2 to 3, and a 3 on the server,
// the first becomes 3 + 2 - 1 = 4, and the second starts from there: 4 + 3 - 2 = 5. If an edit
// from 1 to 2 is on its way and the server has 4, the growth of 3 covers the one visit, so 4
// stays. An edit from 2 to 2 divides by zero: with 3 on the server, the result is Infinity, which
// also counts as arrived.
it.each<Example>([
  {
    when: "nobody else has changed the field",
    edits: [city("Moss", "Oslo")],
    theirs: { city: "Moss", note: "Ring" },
    merged: [city("Moss", "Oslo")],
  },
  {
    when: "others have changed it in the same way",
    edits: [city("Moss", "Oslo")],
    theirs: { city: "Oslo" },
    merged: [city("Oslo", "Oslo")],
  },
  {
    when: "others have changed one field in another way, and taken back another",
    edits: [edit({ city: "Moss", note: "Ring", zip: "1" }, { city: "Oslo", note: "Knock", zip: "2" })],
    theirs: { city: "Bergen", note: "Ring" },
    merged: [edit({ city: "Bergen", note: "Ring", zip: "1" }, { city: "Oslo", note: "Knock", zip: "2" })],
    disputed: ["city"],
  },
  {
    when: "others have changed what was typed back during a sync",
    edits: [edit({ city: "Moss", note: "Ring" }, { city: "Moss", note: "Knock" })],
    theirs: { city: "Bergen", note: "Ring" },
    merged: [edit({ city: "Bergen", note: "Ring" }, { city: "Bergen", note: "Knock" })],
  },
  {
    when: "others have changed what this sync had sent, and what was typed back since",
    edits: [city("Oslo", "Oslo"), edit({}, { city: "Oslo" })],
    theirs: { city: "Bergen" },
    merged: [city("Bergen", "Bergen"), edit({}, { city: "Oslo" })],
  },
  {
    when: "the server may have got another value before the former one was typed back",
    edits: [edit({}, { city: "Oslo" }, true), city("Moss", "Moss")],
    theirs: { city: "Bergen" },
    merged: [edit({}, { city: "Oslo" }, true), city("Bergen", "Moss")],
    disputed: ["city"],
  },
  {
    when: "others have moved the end of an appointment whose beginning was changed here",
    edits: [edit({ StartDateTime: "09:00", EndDateTime: "10:00" }, { StartDateTime: "08:00", EndDateTime: "10:00" })],
    theirs: { StartDateTime: "09:00", EndDateTime: "11:00" },
    merged: [edit({ StartDateTime: "09:00", EndDateTime: "11:00" }, { StartDateTime: "08:00", EndDateTime: "10:00" })],
    disputed: ["StartDateTime", "EndDateTime"],
  },
  {
    when: "others have changed no more than the letters' case",
    edits: [city("oslo", "Moss")],
    theirs: { city: "OSLO" },
    merged: [city("OSLO", "Moss")],
    disputed: ["city"],
  },
  {
    when: "others have typed the same digits with a point",
    edits: [city("", "15 l")],
    theirs: { city: "1.5 l" },
    merged: [city("1.5 l", "15 l")],
    disputed: ["city"],
  },
  {
    when: "others have typed a 0 into the empty field",
    edits: [city("", 12)],
    theirs: { city: 0 },
    merged: [city(0, 12)],
    disputed: ["city"],
  },
  {
    when: "others have emptied the field, and a 0 was typed here",
    edits: [city(5, 0)],
    theirs: { city: null },
    merged: [city("", 0)],
    disputed: ["city"],
  },
  {
    when: "others have typed the same without the blank at its end",
    edits: [city("Moss", "Oslo ")],
    theirs: { city: "Oslo" },
    merged: [city("Oslo", "Oslo ")],
  },
  {
    when: "others have changed what an edit only mentions",
    edits: [edit({ city: "Moss", zip: "1" }, { city: "Oslo" })],
    theirs: { city: "Moss", zip: "2" },
    merged: [edit({ city: "Moss", zip: "2" }, { city: "Oslo" })],
  },
  {
    when: "nobody knows what stood there before",
    edits: [edit({}, { city: "Oslo" })],
    theirs: { city: "Bergen" },
    merged: [edit({}, { city: "Oslo" })],
  },
  {
    when: "the answer got lost, and the server has it in a form of its own",
    edits: [city("", "Use the gate ", true), city("Use the gate ", "Ring")],
    theirs: { city: "Use the gate" },
    merged: [city("Use the gate", "Use the gate ", true), city("Use the gate ", "Ring")],
  },
  {
    when: "the server has dropped the blank that was typed over a text, and its answer got lost",
    edits: [city("Moss", " ", true)],
    theirs: { city: null },
    merged: [city("", " ", true)],
  },
  {
    when: "the server has put the choices that were sent into its own order, and its answer got lost",
    edits: [city("Moss", "Moss;Ski", true)],
    theirs: { city: "Ski;Moss" },
    merged: [city("Ski;Moss", "Moss;Ski", true)],
  },
  {
    when: "the answer about another field got lost, and others have emptied this one",
    edits: [edit({}, { note: "Ring" }, true), city("Moss", "Oslo")],
    theirs: { city: null },
    merged: [edit({}, { note: "Ring" }, true), city("", "Oslo")],
    disputed: ["city"],
  },
  {
    when: "the answer got lost, and others have typed a 0 into the field that was emptied",
    edits: [city(5, "", true)],
    theirs: { city: "0" },
    merged: [city("0", "", true)],
    disputed: ["city"],
  },
  {
    when: "the answer got lost, and others have changed a number since",
    edits: [city(1, 15, true)],
    theirs: { city: 1.5 },
    merged: [city(1.5, 15, true)],
    disputed: ["city"],
  },
  {
    when: "the answer got lost, and others have put a minus before the same number since",
    edits: [city(answers({ a: "1" }), answers({ a: "5" }), true)],
    theirs: { city: answers({ a: "-5" }) },
    kind: "answered",
    merged: [city(answers({ a: "-5" }), answers({ a: "5" }), true)],
    disputed: ["city"],
  },
  {
    when: "an answer about another question got lost, and others have corrected the spelling of this one since",
    edits: [city(answers({ a: "oslo", b: "1" }), answers({ a: "oslo", b: "5" }), true)],
    theirs: { city: answers({ a: "Oslo", b: "5" }) },
    kind: "answered",
    merged: [city(answers({ a: "Oslo", b: "5" }), answers({ a: "Oslo", b: "5" }), true)],
  },
  {
    when: "the office's rules have made something else of what was sent",
    edits: [city("Oslo", "Moss"), edit({}, { city: "OSLO 1" })],
    theirs: { city: "OSLO 1" },
    merged: [city("OSLO 1", "Moss"), edit({}, { city: "OSLO 1" })],
  },
  {
    when: "two have counted one visit each",
    edits: [visits(1, 2)],
    theirs: { city: 2 },
    merged: [visits(2, 3)],
  },
  {
    when: "visits were counted before and during a sync, and two elsewhere",
    edits: [visits(1, 2), visits(2, 3)],
    theirs: { city: 3 },
    merged: [visits(3, 4), visits(4, 5)],
  },
  {
    when: "a counted visit may be among what the server has",
    edits: [visits(1, 2, true)],
    theirs: { city: 2 },
    merged: [visits(2, 2, true)],
  },
  {
    when: "a counted visit may be among three others",
    edits: [visits(1, 2, true)],
    theirs: { city: 4 },
    merged: [visits(4, 4, true)],
  },
  {
    when: "a counted visit has arrived, as the device has heard, and somebody has counted another one since",
    edits: [visits(2, 2, true)],
    theirs: { city: 3 },
    merged: [visits(3, 3, true)],
  },
  {
    when: "a visit has gone up with the rest of a new record, and another one was counted since",
    edits: [visits(1, 3), edit({}, { city: 2 })],
    theirs: { city: 2 },
    merged: [visits(2, 3), edit({}, { city: 2 })],
  },
  {
    when: "somebody has typed the number during a sync, after a visit was counted",
    edits: [visits(1, 2), city(2, 7)],
    theirs: { city: 3 },
    merged: [visits(3, 2), city(2, 7)],
    disputed: ["city"],
  },
  {
    when: "others have answered another question",
    edits: [city(answers({ a: "1" }), answers({ a: "2" }))],
    theirs: { city: answers({ a: "1", b: "x" }) },
    kind: "answered",
    merged: [city(answers({ a: "1", b: "x" }), answers({ a: "2", b: "x" }))],
  },
  {
    when: "others have answered the same question, and another one",
    edits: [city(answers({ a: "1" }), answers({ a: "2" }))],
    theirs: { city: answers({ a: "3", b: "x" }) },
    kind: "answered",
    merged: [city(answers({ a: "3", b: "x" }), answers({ a: "2", b: "x" }))],
    disputed: ["city"],
  },
  {
    when: "others have measured something else, and the technician has gone on during a sync",
    edits: [
      city(readings({ bar: 1, rpm: 1 }), readings({ bar: 2, rpm: 1 })),
      city(readings({ bar: 2, rpm: 1 }), readings({ bar: 3, rpm: 1 })),
    ],
    theirs: { city: readings({ rpm: 9, bar: 1 }) },
    kind: "measured",
    merged: [
      city(readings({ rpm: 9, bar: 1 }), readings({ rpm: 9, bar: 2 })),
      city(readings({ rpm: 9, bar: 2 }), readings({ rpm: 9, bar: 3 })),
    ],
  },
  {
    when: "others have measured the same, and something else",
    edits: [city(readings({ bar: 1, rpm: 1 }), readings({ bar: 2, rpm: 1 }))],
    theirs: { city: readings({ bar: 5, rpm: 9 }) },
    kind: "measured",
    merged: [city(readings({ bar: 5, rpm: 9 }), readings({ bar: 2, rpm: 9 }))],
    disputed: ["city"],
  },
  {
    when: "the office has taken away what was measured",
    edits: [city(readings({ bar: 1 }), readings({ bar: 2 }))],
    theirs: { city: readings({ rpm: 9 }) },
    kind: "measured",
    merged: [city(readings({ rpm: 9 }), readings({ bar: 2 }))],
    disputed: ["city"],
  },
])("decides when $when", ({ edits, theirs, kind, merged, disputed = [] }) => {
  // Without a kind, the third argument is undefined, and `merge` falls back to its empty default.
  const found = merge(edits, { ...theirs }, kind && { city: kind });
  // Properties that the example doesn't list are ignored, also inside a base or the technician's
  // values, so an example has to name each field that it wants checked.
  expect(found).toMatchObject({ edits: merged });
  // An exact comparison, unlike the one above: one name too many fails, too.
  expect(Object.keys(found.disputed)).toEqual(disputed);
});

// The same numbers in an ordinary field would raise a question, since 15 is neither the 10 from
// before nor the 20 from here. For a computed field, `merge` keeps the 20, moves the base to 15
// and sets a flag for its caller instead.
it("asks nothing where only formulas have found something else, but has them look again", () => {
  const found = merge([city(10, 20)], { city: 15 }, { city: "computed" });
  expect(found).toMatchObject({ edits: [city(15, 20)], disputed: {}, isComputedElsewhere: true });
});
