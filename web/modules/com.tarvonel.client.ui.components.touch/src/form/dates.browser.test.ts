/*
 * Drives the date and datetime fields through their picker as a user would, by rolling, tapping
 * and typing, and compares the rows that are selected with the value that the field returns. Two
 * clocks matter: the zone of the device, changed by `travel`, and the zone of the user, set
 * through DatetimeUtil. Stored values are in UTC, so expected values differ from the rows wherever
 * the user's zone does. Each roll waits for its selection before the next step, since a move in
 * one slot can renew the values of the others.
 */
import { afterEach, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { DatetimeUtil } from "#lib/datetimeutils";
import { openPicker, touch } from "#toolkit/testing/pointers";
import { clearScreen, prepareWidgets, show } from "../testing/page.ts";

beforeAll(async () => {
  prepareWidgets();
  await page.viewport(390, 844);
});
afterEach(() => {
  clearScreen();
  // A zone set by one test would shift the stored times that the next one expects.
  DatetimeUtil.setTimezone("UTC");
});

const slot = (title: string) => page.getByRole("listbox", { name: title, exact: true });
/**
 * The rows come in document order, so comparisons with this list also check the order of the
 * slots.
 */
const chosen = () => [...document.querySelectorAll(".x-picker-value[aria-selected]")].map((row) => row.textContent);

const press = async (name: string) => {
  await userEvent.click(page.getByRole("button", { name }));
  // Waits until the picker has left the page, or its rows could still be found after the next one
  // opens.
  await vi.waitFor(() => expect(document.querySelector(".x-picker")).toBeNull());
};

/** Scrolls a slot to a value as a finger does, and waits until the slot has selected it. */
async function roll(title: string, value: string): Promise<void> {
  const row = slot(title).getByRole("option", { name: value, exact: true }).element() as HTMLElement;
  const values = row.parentElement!;
  // This needs rows of equal height: with rows of 40 pixels, the row at index 5 is reached at 200.
  values.scrollTop = [...values.children].indexOf(row) * row.offsetHeight;
  await vi.waitFor(() => expect(row.ariaSelected).toBe("true"));
}

/** Moves the device to another time zone until the end of the test. */
async function travel(timezoneId: string): Promise<void> {
  const take = (zone: string) => cdp().send("Emulation.setTimezoneOverride" as never, { timezoneId: zone } as never);
  await take(""); // resets the zone that an earlier test may have set
  await take(timezoneId);
  // The override belongs to the browser and not to the page's state, so it is taken back even if
  // the test fails.
  onTestFinished(() => take(""));
}

it("keeps its day when the device crosses into another zone", async () => {
  await travel("Europe/Berlin");
  const field = show("klor.field.date", { value: "2021-03-15" });
  // Midnight of March 15 in Berlin is still the evening of March 14 in New York. A day that was
  // kept as a moment would move back by one.
  await travel("America/New_York");
  expect(field.getValue()).toBe("2021-03-15");
  await openPicker(field);
  expect(chosen()).toEqual(["2021", "March", "15"]);
  await press("Done");
  expect(field.getValue()).toBe("2021-03-15");
});

describe("rolling slots", () => {
  // None of these values is offered by itself: 10:07 is no step of five minutes, and the other two
  // lie before the usual range of days or years. The 27 seconds would be lost if Done wrote the
  // time again.
  it.each([
    ["klor.field.datetime", "2026-06-16 10:07:27"],
    ["klor.field.datetime", "2019-02-28 23:59:00"],
    ["klor.field.date", "2003-01-31"],
  ] as const)("leave a %s of %s as it is when nobody moves them", async (type, value) => {
    const field = show(type, { value });
    const heard = vi.fn();
    field.on("change", heard);
    await openPicker(field);
    await press("Done");
    expect([field.getValue(), heard.mock.calls.length]).toEqual([value, 0]);
  });

  it.each([
    ["HH:mm", { hour: 12, minute: 30 }, ["January 30, 2026", "12", "30"]],
    ["HH:mm", {}, ["January 30, 2026", "9", "00"]],
    ["h:mm A", { hour: 12, minute: 30, ampm: "AM" }, ["January 30, 2026", "12", "30", "AM"]],
  ] as const)("take a value as they show it (%s)", async (format, time, expected) => {
    DatetimeUtil.setTimezone("Asia/Kolkata");
    const field = show("klor.field.datetime", { format });
    await openPicker(field);
    // The picker takes the parts as shown on its slots, so the hour 12 with AM means half past
    // midnight and must still appear as 12.
    field.getPicker().setValue({ date: new Date(2026, 0, 30).getTime(), ...time });
    expect(chosen()).toEqual(expected);
  });

  it("change only the part that is moved, on the user's clock", async () => {
    DatetimeUtil.setTimezone("Asia/Kolkata");
    // 04:37 in UTC is 10:07 in Kolkata, five and a half hours ahead. PM makes it 22:07, and the
    // hour 12 then gives 12:07 PM, which is stored as 06:37. The seconds are dropped with the
    // first change.
    const field = show("klor.field.datetime", { value: "2026-01-31 04:37:12", format: "YYYY-MM-DD h:mm A" });
    await openPicker(field);
    expect(chosen()).toEqual(["January 31, 2026", "10", "07", "AM"]);
    await roll("AM/PM", "PM");
    await roll("Hour", "12");
    await press("Done");
    expect([field.__input.value, field.getValue()]).toEqual(["2026-01-31 12:07 PM", "2026-01-31 06:37:00"]);
  });

  it("go on with each quick tap on the next value", async () => {
    const field = show("klor.field.date", { value: "2024-03-15" });
    await openPicker(field);
    // The point lies in the row just below the selected one. It is measured once, because the next
    // value rolls into the same place after each tap.
    const { x, bottom } = slot("Day").getByRole("option", { selected: true }).element().getBoundingClientRect();
    const start = Date.now();
    // The taps begin 180 milliseconds apart, so a new one can arrive while the slot still rolls.
    // Three of them lead from 15 to 18.
    for (const time of [start, start + 180, start + 360]) {
      await touch("touchStart", time, x + 10, bottom + 10);
      await touch("touchEnd", time + 40);
    }
    await vi.waitFor(() => expect(chosen()).toContain("18"));
  });

  it("show what the night in which the clocks change makes of a time, and the time itself once it has rolled by", async () => {
    // The device needs the zone as well, since its own Date has to skip the hour.
    await travel("Europe/Berlin");
    DatetimeUtil.setTimezone("Europe/Berlin");
    const field = show("klor.field.datetime", { value: "2026-03-28 01:30:00", format: "YYYY-MM-DD HH:mm" });
    await openPicker(field);
    await roll("Date", "March 29, 2026");
    // The value is 2:30 in Berlin. On March 29 the clock goes from two to three, so the same time
    // reads 3:30, but the picker remembers 2:30 for the following day.
    expect(chosen().slice(1)).toEqual(["3", "30"]);
    await roll("Date", "March 30, 2026");
    expect(chosen().slice(1)).toEqual(["2", "30"]);
    await press("Done");
    expect(field.__input.value).toBe("2026-03-30 02:30");
  });

  it("reach days of long ago by month and year", async () => {
    const field = show("klor.field.datetime", { value: "2026-05-31 10:07:00" });
    await openPicker(field);
    await userEvent.click(page.getByRole("button", { name: "Date" }));
    for (const name of ["2009", "Jun"]) await userEvent.click(page.getByRole("radio", { name }));
    // June has no 31st, so the day becomes the 30th. June 3 can be rolled to because the slot now
    // also offers 30 days on either side of it.
    expect(chosen()[0]).toBe("June 30, 2009");
    await roll("Date", "June 3, 2009");
    await press("Done");
    expect(field.getValue()).toBe("2009-06-03 10:07:00");
  });

  it("offer the days that a month has, in the order of the user's dates", async () => {
    const field = show("klor.field.date", { value: "2024-03-31", format: "DD.MM.YYYY" });
    await openPicker(field);
    expect(chosen()).toEqual(["31", "March", "2024"]);
    await roll("Month", "February");
    expect(chosen()).toEqual(["29", "February", "2024"]);
    await roll("Month", "May"); // rolling on to a shorter month must not change the chosen day
    expect(chosen()).toEqual(["31", "May", "2024"]);
    await roll("Month", "February");
    await roll("Year", "2025");
    await userEvent.keyboard("{Enter}");
    // The chosen day is still 31. It is cut to 29 in February 2024 and to 28 a year later.
    expect(field.getValue()).toBe("2025-02-28");
  });

  it("turn by key, and are left by key without a change", async () => {
    const field = show("klor.field.datetime", { value: "2026-06-16 10:30:00" });
    field.focus();
    // The digits go to the hour, and the arrow moves the minutes by one step, from 30 to 35. Enter
    // first opens the picker and later confirms it.
    await userEvent.keyboard("{Enter}{Tab}14{Tab}{ArrowDown}{Enter}");
    expect(field.getValue()).toBe("2026-06-16 14:35:00");
    // End moves a slot, Escape drops that move, and the last Enter opens the picker again to show
    // the old time.
    await userEvent.keyboard("{Enter}{End}{Escape}{Enter}");
    expect(chosen().slice(1)).toEqual(["14", "35"]);
    await userEvent.keyboard("{Escape}");
    expect(field.getValue()).toBe("2026-06-16 14:35:00");
  });

  it("fill an empty field with the present minute, and only with Done", async () => {
    // Only Date is faked. Timers keep running, as the waiting in `press` depends on them.
    vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-06-16T10:07:30Z") });
    onTestFinished(() => void vi.useRealTimers());
    const field = show("klor.field.datetime");
    await openPicker(field);
    await press("Cancel");
    expect(field.getValue()).toBe("");
    await openPicker(field);
    await press("Done");
    // The minute is exact, not rounded to a step of five, and the 30 seconds are cut off.
    expect(field.getValue()).toBe("2026-06-16 10:07:00");
  });
});
