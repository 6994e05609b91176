import type { Browser } from "playwright-core";
import { afterAll, beforeAll } from "vitest";
import { type Org, startOrg } from "#org/org";
import { openBrowser } from "./browser.ts";

/** A browser and the demonstration's org, for all tests of the file that imports them. */
export let browser: Browser;
export let org: Org;

beforeAll(async () => {
  [browser, org] = await Promise.all([openBrowser(), startOrg()]);
});
afterAll(async () => {
  await browser.close();
  await org.stop();
});
