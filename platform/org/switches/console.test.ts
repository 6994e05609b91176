/*
 * Starts an org and operates its console, first with a request that names a foreign origin and
 * then in a real browser.
 */
import { chromium } from "playwright-core";
import { expect, it } from "vitest";
import { startOrg } from "#org/org";
import { findChromium } from "../../../tools/chromium.mjs";

it("obeys a person on its own page, and no other page", async () => {
  const org = await startOrg();
  const fromElsewhere = await fetch(org.address, {
    method: "POST",
    headers: { Origin: "http://evil.example" },
    body: new URLSearchParams({ toggle: "at most 10 records a page" }),
  });
  expect(fromElsewhere.status).toBe(403);
  expect(org.switches.pageSize).toBe(2000);

  const browser = await chromium.launch({ executablePath: findChromium() });
  const page = await browser.newPage();
  await page.goto(org.address);
  await page.getByRole("button", { name: "at most 10 records" }).click();
  // The button shows as pressed only once the page has been loaded again, so by then the switch
  // has been thrown.
  await page.getByRole("button", { name: "at most 10 records", pressed: true }).waitFor();
  expect(org.switches.pageSize).toBe(10);
  await browser.close();
  await org.stop();
});
