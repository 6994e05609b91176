/*
 * Drives the map screen of one shared tablet: first through the day's work orders, then through
 * what the page's security policy lets run, then through the loss and return of the network. The
 * tests use the same page one after the other, so the first has to walk back from the record to
 * the map, where the last one starts.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import type { FilledDevice } from "./filled-device.ts";
import { shareDevice } from "./shared-device.ts";

let filled: FilledDevice;
let page: Page;

shareDevice("tablet", async (shared) => {
  filled = shared;
  page = filled.device.page;
  // The position is granted and set before the map opens, so that the device can be among the
  // markers counted below.
  await page.context().grantPermissions(["geolocation"]);
  await page.context().setGeolocation({ latitude: 54.3165, longitude: 10.1332 });
  await tap("Map");
});

/**
 * Playwright ignores `exact` when the name is a pattern. Hidden buttons of other screens are left
 * out, and the first visible match gets the tap.
 */
function tap(name: string | RegExp): Promise<void> {
  return page.getByRole("button", { name, exact: true }).filter({ visible: true }).first().tap();
}

/**
 * A function, because `page` has no value until the shared device is ready.
 */
const orders = (): Locator => page.getByRole("button", { name: "Northfield Dairy" });
const box = (): Locator => page.locator(".klor-dpxevent-marker-popup");

it("leads from home over today's work orders, and from each of them to its record", async () => {
  await expect.poll(() => orders().count()).toBe(3);
  await page.locator(".dpxevent-map polyline").first().waitFor({ state: "attached" });
  // home at the start and at the end, and the device
  await expect.poll(() => page.locator(".map-marker:not(button)").count()).toBe(3);

  await orders().first().tap();
  // With the `s` flag, `.*` also runs over line breaks between the time and the gate.
  await expect.poll(() => box().innerText()).toMatch(/8:00 AM.*Gate 2\nHolstenstrasse 10\nKiel, SH\nGermany 24103/s);
  await tap("Get Directions");
  // This latitude differs from the device's own 54.3165, so the device's position alone can't
  // satisfy the check.
  await expect.poll(() => filled.device.opened.join()).toContain("54.3222");
  await box().waitFor({ state: "detached" });

  await orders().first().tap();
  await tap("Details");
  const titleBar = page.locator(".dpx-console-titlebar");
  await expect.poll(() => titleBar.innerText()).toContain("Work Order\nWO-00001");
  await titleBar.getByRole("button").first().tap();
  await expect.poll(() => orders().count()).toBe(3);
});

it("lets the map service work in the background, and runs no script of anybody else", async () => {
  const answer = await page.evaluate(() => {
    const worker = new Worker(URL.createObjectURL(new Blob(["postMessage('drawn')"])));
    return new Promise((resolve) => {
      worker.onmessage = ({ data }) => resolve(data);
      // An error event yields a value too, so that a refused worker fails the comparison instead
      // of leaving the test to wait.
      worker.onerror = () => resolve("refused");
    });
  });
  expect(answer).toBe("drawn");

  const refused = await page.evaluate((src) => {
    // The listener is in place before the script is appended, so the violation can't be missed.
    const answer = new Promise((resolve) => {
      addEventListener("securitypolicyviolation", ({ blockedURI }) => resolve(blockedURI), { once: true });
    });
    document.head.append(Object.assign(document.createElement("script"), { src }));
    return answer;
  }, "http://maps.example/script");
  expect(refused).toBe("http://maps.example/script");
});

it("says that there is no signal, goes on to other days, and draws the day when the signal comes", async () => {
  await filled.device.setNetwork(false);
  const title = page.locator(".dpxevent-nav-title").filter({ visible: true });
  const today = await title.innerText();
  await page.locator(".dpxevent-nav-next").filter({ visible: true }).tap();
  await page.getByText("Cannot connect to the internet, maps will have limited functionality.").waitFor();
  await expect.poll(() => orders().count()).toBe(0);
  // `:enabled` makes the tap wait until the button can be used again.
  await page.locator(".dpxevent-nav-prev:enabled").filter({ visible: true }).tap();
  await expect.poll(() => title.innerText()).toBe(today);
  filled.device.container.switches.noNetwork = false;
  // Nothing is tapped after the signal returns: the orders have to appear by themselves.
  await expect.poll(() => orders().count()).toBe(3);

  filled.device.container.switches.noNetwork = true;
  await page.reload(); // the map has to load later, too, if it wasn't there at the start
  await filled.device.waitUntilReady();
  await tap("Map");
  const reason = page.locator(".dpxevent-map", { hasText: "Cannot connect" });
  await reason.waitFor();
  filled.device.container.switches.noNetwork = false;
  await expect.poll(() => orders().count()).toBe(3);
});
