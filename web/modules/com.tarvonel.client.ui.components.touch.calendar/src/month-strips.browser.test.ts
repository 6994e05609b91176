/*
 * Renders a calendar in a real browser and checks where the strips of its appointments land,
 * measured against the day cells they belong to. Three events are chosen so that one crosses from
 * a week into the next and another must share a day with it. The measured strips are then used
 * once more, for a tap that has to name its record. A tap on the arrow for the next month comes
 * last, because it replaces the days that the measurements refer to.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { clearScreen, show } from "#modules/com.tarvonel.client.ui.components.touch/src/testing/page";
import { Store } from "#toolkit/toolkit";
import { prepareCalendar } from "./testing/calendar.ts";

beforeAll(prepareCalendar);
afterEach(clearScreen);

const SPACING = 3;

it("draws an appointment along its days, and goes on with it in the next week", async () => {
  const event = (title: string, start: string, end: string) => ({
    title,
    start: `${start} 09:00:00`,
    end: `${end} 10:00:00`,
  });
  const data = [
    event("Course", "2026-06-05", "2026-06-09"), // Friday to Tuesday
    event("Repair", "2026-06-08", "2026-06-08"),
    event("Check", "2026-06-10", "2026-06-10"),
  ];
  const calendar = show("calendar", {
    width: "100%",
    height: "100%",
    enableEventBars: { eventBarSpacing: SPACING },
    viewConfig: { eventStore: Store.create({ model: "Event", data }) },
  });
  const view = calendar.setDate(new Date(2026, 5, 15));
  const dayOf = (day: number) => view.getDateCell(new Date(2026, 5, day))!.getBoundingClientRect();
  const strips = () => [...view.element.querySelectorAll<HTMLElement>(".event-bar")];
  /** The strip's text, its distances from the edges of its first and last day, and the number of strips below it. */
  const look = (strip: HTMLElement, first: number, last: number) => {
    const { left, right, bottom, height } = strip.getBoundingClientRect();
    // A strip in the lowest place ends one spacing above the bottom of its cell, which gives 0.
    // Each strip beneath it adds its height and one spacing, hence the division.
    const below = (dayOf(first).bottom - bottom - SPACING) / (height + SPACING);
    return [strip.textContent, left - dayOf(first).left, dayOf(last).right - right, below].map((value) =>
      typeof value === "number" ? Math.round(value) : value,
    );
  };
  // Strips get their places in an animation frame after they are rendered, so the first
  // measurements may come too early.
  await vi.waitFor(() => {
    const [friday, sunday, repair, check] = strips();
    // June 7 is a Sunday and begins a week, so Course has two strips. They touch the edge where
    // they meet. Repair sits at 1 because Course holds 0 on June 8, and Check gets 0 again as
    // Course is over.
    expect([look(friday!, 5, 6), look(sunday!, 7, 9), look(repair!, 8, 8), look(check!, 10, 10)]).toEqual([
      ["Course", SPACING, 0, 0],
      ["Course", 0, 2 * SPACING, 0],
      ["Repair", SPACING, SPACING, 1],
      ["Check", SPACING, SPACING, 0],
    ]);
  });

  const open = vi.fn();
  calendar.on("eventtap", (record: { get(name: string): unknown }) => open(record.get("title")));
  await userEvent.click(strips()[2]!);
  expect(open.mock.calls).toEqual([["Repair"]]);
  await userEvent.click(view.element.querySelector(".goto-nextmonth")!);
  await vi.waitFor(() => expect(calendar.getCurrentDate()).toEqual(new Date(2026, 6, 15)));
});
