import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { Org } from "#org/org";
import type { Device } from "./device.ts";
import { FilledTablet } from "./filled-tablet.ts";

let filled: FilledTablet;
let org: Org;
let tablet: Device;
let page: Page;

beforeAll(async () => {
  filled = await FilledTablet.start();
  ({ org, device: tablet } = filled);
  page = tablet.page;
  await tap("Calendar");
}, 60_000);
afterAll(() => filled.throwAway());

function tap(name: string | RegExp): Promise<void> {
  return page.getByRole("button", { name, exact: true }).filter({ visible: true }).first().tap();
}

/** What is on screen of the calendar; the periods beside it wait out of reach. */
function shown(): Locator {
  return page.locator(".calendar-view:not([inert])").filter({ visible: true });
}

function title(): Promise<string> {
  return page.locator(".dpxevent-nav-title").filter({ visible: true }).innerText();
}

it("shows the appointments of today, and the work order behind one of them", async () => {
  const visit = shown().getByRole("button", { name: "WO-00003" });
  await visit.dblclick();
  const titleBar = page.locator(".dpx-console-titlebar");
  await expect.poll(() => titleBar.innerText()).toContain("Work Order\nWO-00003");
  await titleBar.getByRole("button").first().tap();
  await visit.waitFor();
  expect(await page.getByRole("button", { name: "Day", exact: true }).getAttribute("aria-pressed")).toBe("true");
});

it("leads from a day of the month and of the week to its appointments, and back to today", async () => {
  const today = await title();
  await tap("Month");
  await page.locator(".dpxevent-month", { hasText: "Training" }).filter({ visible: true }).first().tap();
  await shown().getByRole("button", { name: "Training" }).waitFor();
  const tomorrow = await title();
  expect(tomorrow).not.toBe(today);
  await tap("Week");
  await shown().getByRole("button", { name: "Training" }).waitFor();
  await tap("Today");
  await page.locator(".dpxevent-nav-weekday-button.today").tap();
  await expect.poll(title).toBe(today);
});

it("shows after a sync what the office has changed", async () => {
  const visit = shown().getByRole("button", { name: "WO-00003" });
  await visit.waitFor();
  org.happen("an appointment goes to a colleague");
  await page.evaluate(() => {
    KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!.startSync({ type: "ONECALLSYNC" });
  });
  await visit.waitFor({ state: "detached" });
});

it("asks for the times of an appointment that was dragged, and shows it there", async () => {
  const visit = shown().getByRole("button", { name: "00001026" });
  await visit.scrollIntoViewIfNeeded();
  const top = () => visit.evaluate((bar) => Number.parseFloat(bar.style.top));
  const before = await top();
  for (const answer of ["Cancel", "Save"]) {
    await drag(visit, 100);
    await expect.poll(top).toBe(before + 100);
    await tap(answer);
    await expect.poll(top).toBe(answer === "Save" ? before + 100 : before);
  }
});

/** Holds an appointment until it can be moved, and drops it some pixels further down. */
async function drag(visit: Locator, distance: number): Promise<void> {
  const { x, y } = (await visit.boundingBox())!;
  await page.mouse.move(x + 200, y + 20);
  await page.mouse.down();
  await visit.locator(".dpxevent-icon-edit").waitFor();
  await page.mouse.move(x + 200, y + 20 + distance, { steps: 5 });
  await page.mouse.up();
}
