/*
 * Signs a real browser in at a demonstration org, with the application's files served from memory.
 * Browser, org and file server start once for both tests, while each test gets a new page whose
 * index.html is rewritten on its way to name this org as the login server. One test goes through a
 * whole sign-in; the other begins with the address that a refusal leads back to.
 */
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { openBrowser, type ServedFolder, serveFolder } from "./browser.ts";
import { WEB } from "./device.ts";

let browser: Browser;
let page: Page;
let org: Org;
let web: ServedFolder;

beforeAll(async () => {
  [browser, org, web] = await Promise.all([openBrowser(), startOrg(), serveFolder(WEB)]);
});

afterAll(async () => {
  await browser.close();
  await org.stop();
  web.close();
});

/** A page that a deployment has set up for its own login server. */
beforeEach(async () => {
  page = await browser.newPage();
  await page.route("**/index.html*", async (route) => {
    const response = await route.fetch();
    const body = (await response.text()).replace(/(name="login-server" content=")[^"]+/, `$1${org.address}`);
    await route.fulfill({ response, body });
  });
});

it("signs a browser in, and leaves no token in its address", async () => {
  await page.goto(`${web.address}index.html`);
  await page.getByLabel("Username").fill("tech@demo.example");
  await page.getByLabel("Password").fill("demo");
  await page.getByRole("button", { name: "Sign in" }).click();
  // The optional calls give undefined on a page without KLOR, so the wait outlasts the way through
  // the login page.
  await page.waitForFunction(() => globalThis.KLOR?.getCurrentApplication?.() !== undefined);
  // The whole address is compared, so even a leftover fragment or query fails here.
  expect(page.url()).toBe(`${web.address}index.html`);
  expect(await page.evaluate(() => KLOR.getClient().getApplicationParameter("session-id"))).toBeTruthy();
});

it("does not turn in circles when the login server refuses", async () => {
  await page.goto(`${web.address}index.html#error=access_denied`);
  await page.getByRole("alert").getByRole("button", { name: "Sign in" }).click();
  await page.getByLabel("Username").waitFor();
});
