import { afterAll, afterEach, expect, it, vi } from "vitest";
import { Answer, type AnyClass, KLOR, type Outcome } from "#lib/utils";

const unheard = vi.fn();
process.on("unhandledRejection", unheard);
afterAll(() => void process.off("unhandledRejection", unheard));
afterEach(() => {
  expect(unheard.mock.calls.splice(0)).toEqual([]);
});

class Stock {
  static async open(name: string): Promise<string> {
    return name;
  }

  async count(part: string): Promise<number> {
    if (part === "none") throw new Error("No such part");
    return part.length;
  }
}

type Plain = {
  new (): Plain;
  open(name: string): Outcome;
  count(part: string): Outcome;
  __base(part: string): Outcome;
};

const example = KLOR.Package("com.example");
/** A class of ours that inherits everything, and one of an office. */
const Van = example.Class("Van", class extends Stock {}) as unknown as Plain;
const OwnVan = example.Class("OwnVan", Van as unknown as AnyClass, {
  count(this: Plain, part: string) {
    return this.__base(part).then((found) => Number(found) + 1);
  },
}) as unknown as Plain;

/** What scripts hear, in order. */
it.each<[string, (hear: (heard: unknown) => void) => unknown, heard: unknown[]]>([
  ["an inherited method", (hear) => new Van().count("pump").done(hear), [4]],
  ["a static one", (hear) => Van.open("north").done(hear), ["north"]],
  ["one that calls the one it replaces", (hear) => new OwnVan().count("pump").always(hear), [5]],
  ["a failure", (hear) => new Van().count("none").done(hear).fail(hear), [new Error("No such part")]],
  ["an answer that is known", (hear) => [Answer.of(1).done(hear), hear("returned")], [1, "returned"]],
  ["a failure in words", (hear) => Answer.of(new Stock().count("none")).tell({ onError: hear }), ["No such part"]],
  ["a callback", (hear) => Answer.of(new Stock().count("pump")).tell({ onSuccess: hear }), [4]],
])("tells scripts the outcome of %s", async (_, call, expected) => {
  const heard: unknown[] = [];
  call((told) => heard.push(told));
  await vi.waitFor(() => expect(heard).toEqual(expected));
});

it("reports a failure once if nobody hears of it", async () => {
  new Van().count("none").done(() => {});
  await vi.waitFor(() => expect(unheard).toHaveBeenCalledExactlyOnceWith(new Error("No such part"), expect.anything()));
  unheard.mockClear();
});
