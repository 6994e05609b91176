/*
 * Walks through the month picker as a user would: from December 2026 to the next month by the
 * button, then to June 2009 by the choice of all months. Appointments have to mark their days, and
 * selectionmade has to come only for days of the shown month.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { clearScreen, prepareWidgets, show } from "#modules/com.tarvonel.client.ui.components.touch/src/testing/page";
import { MonthEventDots } from "#toolkit/calendar/events/event-dots";
import { Store } from "#toolkit/toolkit";
import "./module.ts";

beforeAll(prepareWidgets);
afterEach(clearScreen);

const day = (date: string) => document.querySelector<HTMLElement>(`td[datetime="${date}"]`)!;
const marked = () =>
  [...document.querySelectorAll("td:has(.simple-event)")].map((cell) => cell.getAttribute("datetime"));

it("marks the days of a month on which something is planned, and leads to its neighbours", async () => {
  // The first appointment passes midnight and marks two days, and the two on the 24th share one
  // marked cell. The one on New Year's Day is not marked while December is shown.
  const data = [
    { start: "2026-12-24 22:00:00", end: "2026-12-25 02:00:00" },
    { start: "2026-12-24 09:00:00", end: "2026-12-24 10:00:00" },
    { start: "2027-01-01 09:00:00", end: "2027-01-01 10:00:00" },
  ];
  const month = show("klor.monthpicker", {
    value: new Date(2026, 11, 24, 15),
    eventStore: Store.create({ model: "Event", data }),
    plugins: [MonthEventDots.create()],
  });
  const choose = vi.fn();
  month.on("selectionmade", (_month: unknown, date: Date) => choose(date.toDateString()));
  await vi.waitFor(() => expect(marked()).toEqual(["24-12-2026", "25-12-2026"]));
  expect(day("24-12-2026").className).toContain("selected");

  // This day fills up December's last week, so it can be seen but not chosen.
  await userEvent.click(day("01-01-2027"));
  expect(choose).not.toHaveBeenCalled();
  await userEvent.click(document.querySelector(".goto-nextmonth")!);
  await vi.waitFor(() => expect(marked()).toEqual(["01-01-2027"]));
  await userEvent.click(day("01-01-2027"));
  await userEvent.click(document.querySelector(".goto-month")!);
  // The year is chosen first, then the month.
  for (const name of ["2009", "Jun"]) await userEvent.click(page.getByRole("radio", { name }));
  await userEvent.click(day("03-06-2009"));
  expect(choose.mock.calls).toEqual([["Fri Jan 01 2027"], ["Wed Jun 03 2009"]]);
});
