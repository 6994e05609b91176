/*
 * Checks the helpers for lists, texts and values that hang on `KLOR`, mostly at their edges:
 * missing lists, empty texts, null and values that only look like data. The framework is imported
 * just for its effect.
 */
import { describe, expect, it, vi } from "vitest";
import "#lib/framework";
import { EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";

describe("lists", () => {
  const { array } = KLOR;

  it("that are missing hold nothing", () => {
    expect([array.indexOf(null, 1), array.get(undefined, 1), array.every([], () => true)]).toEqual([-1, null, false]);
  });

  it("are searched by value or by test", () => {
    const context = { limit: 2 };
    // Has to be a `function`, since an arrow function would ignore the context given as `this`.
    const test = vi.fn(function (this: typeof context, item: number) {
      return item > this.limit;
    });
    // The search stops at the first match: item 3 at index 2 is the last one tested, and 4 is
    // never looked at.
    expect([array.indexOf([1, 2, 3, 4], test, context), test.mock.lastCall]).toEqual([2, [3, 2]]);
    expect([array.contains(["1"], "1"), array.get([0, 1], 1)]).toEqual([true, 1]);
  });

  it("are mapped without empty results, and with the items of lists", () => {
    // 1 and 3 give null and are dropped, 2 stays 2, and 4 gives the list [2, 0], whose items are
    // added singly. The 0 is kept, so being falsy isn't enough to be dropped.
    const halves = (item: number) => (item % 2 ? null : item > 2 ? [item / 2, 0] : item);
    expect(array.map([1, 2, 3, 4], halves)).toEqual([2, 2, 0]);
  });

  it("are walked until somebody says false, also over what is added", () => {
    const list = [0, 1];
    const seen: number[] = [];
    array.forEach(list, (item) => {
      seen.push(item);
      if (item === 1) list.push(2, 3);
      // The first item returns 0, which doesn't stop the walk; only false does. The added 2 is
      // reached, but 3 no longer is.
      return item === 2 ? false : item;
    });
    expect(seen).toEqual([0, 1, 2]);
  });

  it("lose the last match, or all", () => {
    const list = ["a", "b", "a", "c"];
    expect([array.remove(list, "a"), list]).toEqual(["a", ["a", "b", "c"]]);
    // With `true` every match goes, and nothing is returned. Both calls change the list itself.
    expect([array.remove(list, (item) => item !== "b", true), list]).toEqual([undefined, ["b"]]);
  });
});

describe("texts", () => {
  it("take values as they are", () => {
    // The value of `a` goes in literally: its "$&" has no special meaning and its "{{b}}" isn't
    // filled again. The name " a " with spaces is unknown and gives nothing, and the unclosed
    // "{{c" stays.
    expect(KLOR.string.substitute("{{a}}-{{ a }}-{{b}}-{{c", { a: "$&{{b}}", b: null })).toBe("$&{{b}}---{{c");
    expect(KLOR.string.capitalize(KLOR.string.camelCase("standalone_edit_2_x"))).toBe("StandaloneEdit_2X");
  });

  it("end with a suffix unless they are empty", () => {
    // An empty text is refused before the suffix is looked at, although it does end with an empty
    // one.
    expect([KLOR.stringEndsWith("klor-min.js", ".js"), KLOR.stringEndsWith("", "")]).toEqual([true, false]);
  });

  it("become data only when they hold some", () => {
    // Lists and quoted texts are parsed, even after a space, but "12" and "true" stay texts.
    expect(["[1]", ' "a"', "12", "true", 5].map((value) => KLOR.toObject(value))).toEqual([[1], "a", "12", "true", 5]);
    expect(KLOR.toObject("it's")).toBe("it's");
    expect([0, false, "", null].map(KLOR.toJSON)).toEqual([null, null, null, null]);
  });

  it("show data to people", () => {
    expect(KLOR.prettyPrint({ a: 1, b: [2, 3] })).toBe("{\na: 1,\nb: [\n    0. 2,\n    1. 3\n],\n}");
    expect(KLOR.prettyPrint([])).toBe("[\n]");
  });
});

describe("values", () => {
  it.each([
    [null, ""],
    [[], "Array"],
    [4, "number"],
    [new EventDispatcher(), "EventDispatcher"],
    [new Date(), "Date"],
  ])("%o is of the type %s", (value, type) => {
    expect(KLOR.typeOf(value)).toBe(type);
  });

  it("are sorted by number or by text, whatever the letter case", () => {
    // Wraps each value in an object under the given field, sorts these objects by it and takes the
    // values out again.
    const by = (field: string, ...values: unknown[]) =>
      KLOR.sort(
        values.map((value) => ({ [field]: value })),
        field,
      )?.map((item) => item[field]);
    // As texts, 10 would come before 9.
    expect(by("sequence", 10, 9, 1)).toEqual([1, 9, 10]);
    expect(by("label", "b", "A", undefined, "c")).toEqual([undefined, "A", "b", "c"]);
  });

  it("are emptied when they are destroyed", () => {
    const screen = { model: {}, run: () => {} };
    KLOR.destroy(screen);
    // The object itself is emptied, so whoever still holds it can tell by the flag.
    expect(screen).toEqual({ isDestroyed: true });
  });
});
