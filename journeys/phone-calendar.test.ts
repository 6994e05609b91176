import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { signIn } from "#org/testing/visitor";
import type { Device } from "./device.ts";
import type { FilledDevice } from "./filled-device.ts";
import { holdAndDrag, swipe } from "./finger.ts";
import { shareDevice } from "./shared-device.ts";

let filled: FilledDevice;
let phone: Device;
let page: Page;

shareDevice("phone", async (shared) => {
  filled = shared;
  ({ device: phone } = filled);
  page = phone.page;
  await appointment("Northfield Dairy").first().waitFor();
});

const button = (name: string) => page.getByRole("button", { name, exact: true }).filter({ visible: true }).last();
const field = (label: string) => page.getByLabel(label, { exact: true }).and(page.locator("input"));
const title = () => page.locator(".dpx-console-titlelabel").innerText();

/** Some day from now on, written as in the title. */
function day(days: number): string {
  return write(days, { weekday: "long", month: "short", day: "numeric" });
}

function write(days: number, format: Intl.DateTimeFormatOptions): string {
  const date = new Date(new Date().toLocaleDateString("en-US", { timeZone: "Europe/Berlin" }));
  date.setDate(date.getDate() + days);
  return date.toLocaleDateString("en-US", format);
}

/** The appointments of the visible day. The days before and after it are drawn beside the screen. */
function appointment(name: string): Locator {
  return page.locator(".calendar-view:nth-child(2) .event-bar").filter({ hasText: name });
}

/** The hours at which each of them starts and ends. */
function hours(name: string): Promise<[from: number, to: number][]> {
  return appointment(name).evaluateAll((bars) =>
    bars.map((bar) => {
      const [top, height] = [bar.style.top, bar.style.height].map(Number.parseFloat);
      return [top!, top! + height!].map((pixels) => Math.round(pixels / 7.2) / 10) as [number, number];
    }),
  );
}

async function goTo(days: number): Promise<void> {
  await page.locator(".dpx-console-titlelabel").tap();
  const month = write(days, { month: "long", year: "numeric" });
  if (!(await page.locator(".month-header").innerText()).includes(month)) await page.locator(".goto-nextmonth").tap();
  const [m, d, y] = write(days, { year: "numeric", month: "2-digit", day: "2-digit" }).split("/");
  await page.locator(`td[datetime="${d}-${m}-${y}"]`).tap();
  await expect.poll(title).toBe(day(days));
}

it("begins with today, and goes on from day to day with an appointment that lasts past midnight", async () => {
  expect(await title()).toBe(day(0));
  await expect.poll(() => hours("Van check")).toEqual([[15, 15.7]]); // drawn longer than it is, to leave room for a finger
  await swipe(page, -250);
  await expect.poll(title).toBe(day(1));
  await expect.poll(() => hours("Northfield Dairy")).toEqual([[22, 24]]);
  await swipe(page, -250);
  await expect.poll(() => hours("Northfield Dairy")).toEqual([[0, 2]]);
  expect(await appointment("Harbour Clinic").locator("i").isVisible()).toBe(false); // there is no icon for "Critical"
});

it("shows any day of the year, and today again at once", async () => {
  await goTo(9);
  expect(await hours("Northfield Dairy")).toEqual([[0, 24]]); // the second of three days
  await goTo(10);
  expect(await hours("Northfield Dairy")).toEqual([[0, 12]]);
  await page.locator(".dpx-console-titlelabel").tap();
  await button("Today").tap();
  await expect.poll(title).toBe(day(0));
});

it("shows whole names on a small phone, too, where two appointments stand beside each other", async () => {
  await phone.turn(1);
  const names = page.locator(".calendar-view:nth-child(2) .klor-event-title");
  expect(await names.count()).toBeGreaterThan(1);
  const areWhole = () => names.evaluateAll((all) => all.every((name) => name.scrollWidth <= name.clientWidth));
  await expect.poll(areWhole).toBe(true);
  await phone.turn(0);
});

it("goes on by a day with each of several quick swipes", async () => {
  for (let swipes = 0; swipes < 3; swipes++) await swipe(page, -250);
  await expect.poll(title).toBe(day(3));
  for (let swipes = 0; swipes < 3; swipes++) await swipe(page, 250);
  await expect.poll(title).toBe(day(0));
});

it("leads to the work order behind an appointment, and back to the same day, however the phone is held", async () => {
  await appointment("Northfield Dairy").first().tap();
  await expect.poll(title).toContain("WO-00001");
  await phone.turn(2);
  await page.evaluate(() => document.hardwareBackHandler!());
  await expect.poll(title).not.toContain("WO-00001");
  await page.waitForTimeout(500); // until the calendar has stopped moving
  expect(await title()).toBe(day(0));
  await phone.turn(0);
});

it("gives an appointment other times on its own page, and tells the office", async () => {
  await holdAndDrag(page, appointment("Van check"));
  await button("Edit Appointment").tap();
  await choose("End Date Time", { Hour: "4" });
  await button("Save").tap();
  await expect.poll(() => hours("Van check")).toEqual([[15, 16.3]]);
  await phone.sync();
  expect(await atOffice("Van check")).toEqual([75]);
});

it("deletes an appointment, unless it is for a work order", async () => {
  await holdAndDrag(page, appointment("Northfield Dairy").first());
  await button("Edit Appointment").waitFor();
  expect(await button("Delete Appointment").count()).toBe(0);
  await button("Cancel").tap();
  await holdAndDrag(page, appointment("Van check"));
  await button("Delete Appointment").tap();
  await button("Delete").tap();
  await appointment("Van check").waitFor({ state: "detached" });
  await phone.sync();
  expect(await atOffice("Van check")).toEqual([]);
});

it("plans a new event, which the office hears of", async () => {
  await button("Actions").tap();
  await button("New Event").tap();
  await page.locator(".x-field").filter({ hasText: "Subject" }).getByRole("button").filter({ visible: true }).tap();
  await page.locator("textarea").filter({ visible: true }).fill("Night watch");
  await button("Update").tap();
  // some people set large letters on their phone
  await page.addStyleTag({ content: ".x-picker-value { font-size: 22px !important }" });
  await field("Start Date Time").tap();
  const dates = page.getByRole("listbox", { name: "Date" }).locator(".x-picker-value");
  const areCut = (rows: Element[]) =>
    rows.some((row) => row.scrollHeight > row.clientHeight || row.scrollWidth > row.clientWidth);
  expect(await dates.evaluateAll(areCut)).toBe(false);
  await button("Done").tap();
  const dateOf = (days: number) => write(days, { month: "long", day: "numeric", year: "numeric" });
  await choose("End Date Time", { Date: dateOf(-1) });
  await button("Save").tap();
  await page.getByText("The end lies before the start.").waitFor(); // the calendar couldn't show such an appointment
  await button("Review and Update").tap();
  await choose("End Date Time", { Date: dateOf(1) });
  await button("Save").tap();
  await appointment("Night watch").waitFor();
  await swipe(page, -250);
  await expect.poll(title).toBe(day(1));
  expect(await appointment("Night watch").count()).toBe(1);
  await phone.sync();
  const aDay = await page.evaluate(() => {
    const now = new Date();
    return (new Date(now).setDate(now.getDate() + 1) - now.getTime()) / 60_000; // the clocks may change on that day
  });
  const [duration] = await atOffice("Night watch");
  expect([aDay, aDay + 1]).toContain(duration); // a minute may have passed between the two choices
});

it("says when the org has no page for new events", async () => {
  await page.evaluate(() => {
    const query = "DELETE FROM SFProcess WHERE process_type = 'STANDALONE CREATE'";
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await button("Actions").tap();
  await button("New Event").tap();
  await page.getByText("An edit process is not associated with this record.").waitFor();
  await button("OK").tap();
});

it("starts anew where clocks show another time, but only when nobody is at it or has something open to edit", async () => {
  const starts = (timeZone: string, minutes: number) =>
    page.evaluate(
      ([timeZone, minutes]) => {
        const { now } = Date;
        const write = Date.prototype.toLocaleString;
        const { reloadPage } = KLOR;
        let count = 0;
        KLOR.reloadPage = () => void count++;
        Date.now = () => now() + minutes * 60_000;
        Date.prototype.toLocaleString = function (locale?: Intl.LocalesArgument, options?: Intl.DateTimeFormatOptions) {
          return write.call(this, locale, { timeZone, ...options });
        };
        document.dispatchEvent(new Event("visibilitychange"));
        Date.now = now;
        Date.prototype.toLocaleString = write;
        KLOR.reloadPage = reloadPage;
        return count;
      },
      [timeZone, minutes] as const,
    );
  await phone.waitUntilSynced(); // the page never reloads during a sync
  expect(await starts("America/New_York", 5)).toBe(0);
  expect(await starts("Europe/Copenhagen", 20)).toBe(0);
  expect(await starts("America/New_York", 20)).toBe(1);
  await phone.takeStep(3, "Edit work order");
  await button("Save").waitFor();
  expect(await starts("America/New_York", 20)).toBe(0);
});

/** Turns some wheels of a time picker, and leaves the others as they are. */
async function choose(label: string, parts: Record<string, string>): Promise<void> {
  await field(label).tap();
  for (const [slot, value] of Object.entries(parts)) {
    await page
      .getByRole("listbox", { name: slot, exact: true })
      .getByRole("option", { name: value, exact: true })
      .tap();
  }
  await button("Done").tap();
}

/** How many minutes the events with this subject last, as the org has them. */
async function atOffice(subject: string): Promise<number[]> {
  const office = await signIn(filled.org);
  const events = await office.query(`SELECT StartDateTime, EndDateTime FROM Event WHERE Subject = '${subject}'`);
  return events.map(
    ({ StartDateTime, EndDateTime }) => (Date.parse(EndDateTime!) - Date.parse(StartDateTime!)) / 60_000,
  );
}
