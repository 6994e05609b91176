/*
 * Drives the calendar of one tablet as a technician would, and checks what it draws against the
 * device's own database and against the office. The tests share the tablet, its page and the org,
 * and run in order, each starting from the calendar as the one before has left it. Taps go through
 * the visible buttons, SQL through the page, and the office is asked in a session of its own. Some
 * tests slip a refresh or a sync into the middle of a drag, to see that neither disturbs it.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import type { CalendarView } from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens";
import type { Org } from "#org/org";
import { signIn } from "#org/testing/visitor";
import type { Device } from "./device.ts";
import { holdAndDrag } from "./finger.ts";
import { shareDevice } from "./shared-device.ts";

let org: Org;
let tablet: Device;
let page: Page;

shareDevice("tablet", async (filled) => {
  ({ org, device: tablet } = filled);
  page = tablet.page;
  await tap("Calendar");
});

/**
 * Several visible buttons may bear the same name, and the first of them is taken. For a regular
 * expression, Playwright ignores the demand for an exact match.
 */
function tap(name: string | RegExp): Promise<void> {
  return page.getByRole("button", { name, exact: true }).filter({ visible: true }).first().tap();
}

/** The visible part of the calendar. The periods before and after it are drawn too, but can't be reached. */
function shown(): Locator {
  return page.locator(".calendar-view:not([inert])").filter({ visible: true });
}

/**
 * Runs SQL on the device's database. The query is handed over as an argument because a function
 * that runs in the page can't see the variables of the test.
 */
function execute(query: string): Promise<unknown> {
  return page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query);
}

function title(): Promise<string> {
  return page.locator(".dpxevent-nav-title").filter({ visible: true }).innerText();
}

it.each([
  ["work order", "WO-00003", "Work Order\nWO-00003"],
  ["case", "00001026", "00001026"],
])("shows the appointments of today, and the %s behind one of them", async (_object, name, title) => {
  const visit = shown().getByRole("button", { name });
  await visit.dblclick();
  const titleBar = page.locator(".dpx-console-titlebar");
  await expect.poll(() => titleBar.innerText()).toContain(title);
  await titleBar.getByRole("button").first().tap();
  // Once the first button of the title bar has led back, the same appointment must be there again,
  // still in the view by day.
  await visit.waitFor();
  expect(await page.getByRole("button", { name: "Day", exact: true }).getAttribute("aria-pressed")).toBe("true");
});

it("leads from a day of the month and of the week to its appointments, and back to today", async () => {
  const today = await title();
  // go to the day of the training, which may be in the next month
  await page.locator(".dpxevent-nav-next").filter({ visible: true }).tap();
  await tap("Month");
  await shown().locator(".dpxevent-month", { hasText: "Training" }).first().tap();
  await page.getByRole("button", { name: "Day", exact: true, pressed: true }).waitFor();
  await shown().getByRole("button", { name: "Training" }).waitFor();
  const tomorrow = await title();
  expect(tomorrow).not.toBe(today);
  await tap("Week");
  // Matches a name such as "Friday January 2, all day, Training".
  await shown()
    .getByRole("button", { name: /^\w+ \w+ \d+, all day, Training/ })
    .waitFor();
  await tap("Today");
  await tap("+ New"); // the proposed day is the one that is shown
  const proposed = page.getByLabel("Start Date and Time");
  const date = await page.evaluate(() => new Date().toLocaleDateString("en-US", { dateStyle: "short" }));
  await expect.poll(() => proposed.inputValue()).toContain(date);
  await tap("Cancel");
  await tap("Discard Changes");
  await page.locator(".dpxevent-nav-weekday-button.today").tap();
  await expect.poll(title).toBe(today);
});

it("has everything in reach beside another application, on a third of the screen", async () => {
  // The page is shared, so the usual size has to come back at the end, or the later tests would
  // run in the narrow window.
  const usual = page.viewportSize()!;
  await page.setViewportSize({ width: 393, height: 820 });
  await tap("Today");
  const visit = shown().getByRole("button", { name: "WO-00003" });
  await holdAndDrag(page, visit);
  await visit.locator(".dpxevent-icon-edit").tap();
  const save = (await page.getByRole("button", { name: "Save", exact: true }).boundingBox())!;
  // The right edge of the button counts: one that begins at 340 and is 60 wide ends at 400, and
  // would be cut off.
  expect(save.x + save.width).toBeLessThan(393);
  await tap("Cancel");
  await page.setViewportSize(usual);
});

it("shows after a sync what the office has changed", async () => {
  const visit = shown().getByRole("button", { name: "WO-00003" });
  // Without this wait, an appointment that isn't drawn yet would already count as detached below.
  await visit.waitFor();
  org.happen("an appointment goes to a colleague");
  await page.evaluate(() => {
    (KLOR.getCurrentApplication() as unknown as { runManualSyncBackground(): void }).runManualSyncBackground();
  });
  await visit.waitFor({ state: "detached" });
  await page.getByText("Refreshing view").waitFor();
});

it("moves an appointment to where it is dropped, over others only on demand, and tells the office", async () => {
  const visit = shown().getByRole("button", { name: "00001026" });
  // The bar's position comes from its style, where "120px" gives 120, so that it can be compared
  // with the pixels of a drag.
  const top = () => visit.evaluate((bar) => Number.parseFloat(bar.style.top));
  const overlap = page.getByText("This will overlap with an existing event.");
  const before = await top();
  const times = await timesAtOffice(VISIT);

  // The refresh starts with the first touch of the drag that follows, and only with that one. The
  // dragged bar must still end up where it is dropped, and return to its place on Cancel.
  await page.evaluate(() => {
    const view = (KLOR.getCurrentApplication() as unknown as { getCurrentView(): CalendarView }).getCurrentView();
    const refresh = () => void view.deliveryEngine.refreshData(); // a sync that follows a save does this
    addEventListener("pointerdown", refresh, { once: true });
  });
  await holdAndDrag(page, visit, -100);
  await expect.poll(top).toBe(before - 100);
  await page.getByText("00001026 · Northfield Dairy").waitFor();
  await tap("Cancel");
  await expect.poll(top).toBe(before);

  await holdAndDrag(page, visit, -100); // onto the van check
  await tap("Save");
  await overlap.waitFor();
  // No saves nothing and leaves the form open, which is why Save can be tapped again.
  await tap("No");
  await tap("Save");
  await tap("Yes");
  await page.getByText("Select New Start/End Times").waitFor({ state: "detached" });
  await expect.poll(top).toBe(before - 100);

  await tablet.sync();
  // The drag of 100 pixels upwards makes the appointment an hour earlier. Start and end are both
  // compared, so its length must stay the same.
  const anHour = 60 * 60 * 1000;
  expect(await timesAtOffice(VISIT)).toEqual(times.map((time) => time - anHour));

  await holdAndDrag(page, visit, 20); // it still overlaps with the van check, so there is a question at any time of the day
  const moved = "StartDateTime = '2026-01-02 03:00:00', LastModifiedDate = '2026-01-02 03:00:00'";
  // The row changes between the drop and the save, so the save is based on an outdated state. It
  // has to end as a conflict rather than replace the newer times unnoticed.
  await execute(`UPDATE Event SET ${moved} WHERE Id = '${VISIT}'`); // as a sync does
  await tap("Save");
  await tap("Yes");
  await expect.poll(() => execute("SELECT Id FROM ClientSyncConflict")).toEqual([{ Id: VISIT }]);
});

it("shows what the office has refused once the technician has dropped the appointment and decided on its times", async () => {
  await tablet.waitUntilSynced();
  // The test before this one leaves a conflict for the same appointment, with which a plain INSERT
  // could collide.
  await execute(`INSERT OR REPLACE INTO ClientSyncConflict (Id, operation, error_type, error_message, override_flag)
    VALUES ('${VISIT}', 'update', 'error', 'No access', '')`);
  // Not awaited here, because the sync starts only with the touch of the drag below, and waiting
  // now would never end. The listener for its end is bound before the sync can start.
  const isOver = page.evaluate(() => {
    const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!;
    return new Promise<void>((resolve) => {
      manager.bind("SYNC_STOPPED", () => resolve());
      addEventListener("pointerdown", () => manager.startSync({ type: "ONECALLSYNC" }), { once: true });
    });
  });
  await holdAndDrag(page, shown().getByRole("button", { name: "00001026" }), 20);
  await isOver;
  await page.getByText("Select New Start/End Times").waitFor();
  const refused = page.getByText("Unresolved", { exact: true });
  // Looked at only after the sync is over and while the form is open. Any earlier, the message
  // might be missing just because the sync hasn't finished.
  expect(await refused.isVisible()).toBe(false);
  await tap("Cancel");
  await refused.waitFor();
});

const VISIT = "00U000000000005EAA";

/**
 * Asks the org itself, not the tablet, so a change counts only once it has been sent. Gives start
 * and end, in this order, in milliseconds.
 */
async function timesAtOffice(event: string): Promise<number[]> {
  const office = await signIn(org);
  const [times] = await office.query(`SELECT StartDateTime, EndDateTime FROM Event WHERE Id = '${event}'`);
  return ["StartDateTime", "EndDateTime"].map((field) => Date.parse(times![field]!));
}
