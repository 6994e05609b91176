/*
 * Checks how parameters are read from a stubbed address, with the module imported afresh for each
 * case.
 */
import { afterEach, expect, it, vi } from "vitest";

afterEach(() => void vi.unstubAllGlobals());

// Only values are decoded, so `x%2B` isn't found as `x+`; a value ends at a second "=".
it.each([
  ["x=a%20b+c&y", "x", "a b c"],
  ["x=a%20b+c&y", "y", undefined],
  ["x=1&x=2", "x", "2"],
  ["x=a=b", "x", "a"],
  ["x=a%2Bb", "x", "a+b"],
  ["x%2B=1", "x+", undefined],
])("the address page?%s gives for %s: %s", async (query, name, value) => {
  vi.resetModules(); // the address is read only once per page
  vi.stubGlobal("location", { href: `http://localhost/page?${query}` });
  const { KLOR } = await import("#lib/utils");
  expect(KLOR.getUrlParameter(name)).toBe(value);
});
