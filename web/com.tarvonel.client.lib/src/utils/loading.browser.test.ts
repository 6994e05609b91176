/*
 * Runs scripts from blob addresses through `KLOR.requireScript` with `async: false`, so that both
 * tests can check the outcome on the next line without awaiting anything.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";

const fileOf = (text: string) => URL.createObjectURL(new Blob([text]));
const page = globalThis as { steps?: string };

it("has scripts run in their order before it returns, where nobody may go on without them", () => {
  // A strict `eval` would keep both names to itself; the second script sees them because each runs
  // as global code.
  const files = ['"use strict"; const first = "one"; var second = "two"', 'steps = [first, second].join(", ")'].map(
    fileOf,
  );
  KLOR.requireScript(files, () => (page.steps += ", done"), undefined, undefined, { async: false });
  expect(page.steps).toBe("one, two, done");
});

it("says at once which of them fails", () => {
  const faulty = fileOf("nobodyKnowsThis()");
  const failures: string[] = [];
  const fail = ({ message }: Error) => failures.push(message);
  for (const file of [faulty, "blob:gone"]) KLOR.requireScript(file, undefined, fail, undefined, { async: false });
  expect(failures).toEqual([`${faulty} Failed to compile`, "blob:gone Failed to load"]);
});
