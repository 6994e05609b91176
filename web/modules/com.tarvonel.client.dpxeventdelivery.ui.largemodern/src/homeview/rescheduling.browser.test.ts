/*
 * Checks in a real calendar how a Rescheduling marks an appointment and asks for other times. The
 * first test brings in new data between two looks at the mark; the second counts how often the
 * question is asked.
 */
import { beforeAll, expect, it, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { addOpenRecordRemoteId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import {
  prepareCalendar,
  showCalendar,
} from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/testing/calendar";
import { dayBar } from "./event-bars.ts";
import { Rescheduling } from "./rescheduling.ts";

beforeAll(prepareCalendar);

it("leaves the sign that leads to other times where it stands when a sync brings new data", async () => {
  const visit = (event_id: string, subject: string) => ({
    event_id,
    subject,
    start: "2026-06-16 09:00:00",
    end: "2026-06-16 10:00:00",
  });
  const calendar = showCalendar([visit("a", "Other"), visit("made here", "Held")], {
    viewMode: "day",
    enableEventBars: { eventBarTpl: dayBar },
  });
  // Created before the date is set, and not kept: it works through the events of the calendar
  // alone.
  new Rescheduling(calendar, async () => {});
  calendar.setDate(new Date(2026, 5, 16));
  const { view } = calendar;
  await vi.waitFor(() => expect(view.rendered).toBe(true));
  // Finds the bars whose edit sign has lost its hiding class, so an empty list means that no
  // appointment is marked.
  const marked = () =>
    [...view.element.querySelectorAll("[eventID]:has(.dpxevent-icon-edit:not(.dpxevent-icon-edit-hidden))")].map(
      (bar) => bar.textContent!.trim(),
    );

  // The second event in the store, "Held", whose id is still the one made on the device.
  const held = view.eventStore!.getRange()[1];
  view.fire("eventlongpress", held, new PointerEvent("pointerdown"), view.eventsPlugin);
  expect(marked()).toEqual(["Held"]);
  // Tells which id the record has after the sync. Without this link nothing would connect the
  // marked "made here" with the "b" in the new data.
  addOpenRecordRemoteId("made here", "b");
  view.eventStore!.loadData([visit("a", "Other"), visit("b", "Held")]);
  calendar.refreshEvents();
  expect(marked()).toEqual(["Held"]);
});

it("asks for other times at once after a click with the right mouse button, as the menu key does", async () => {
  const visit = { subject: "Visit", start: "2026-06-16 09:00:00", end: "2026-06-16 10:00:00" };
  const calendar = showCalendar([visit], { viewMode: "day", enableEventBars: { eventBarTpl: dayBar } });
  const ask = vi.fn(async () => {});
  new Rescheduling(calendar, ask);
  const view = calendar.setDate(new Date(2026, 5, 16));
  await vi.waitFor(() => expect(view.rendered).toBe(true));
  const bar = view.element.querySelector<HTMLElement>("[eventID]")!;
  await userEvent.click(bar, { button: "right" });
  expect(ask).toHaveBeenCalledTimes(1);
  // Follows the click without choosing the bar again, so the keys act on whatever that click has
  // left in focus.
  await userEvent.keyboard("{Shift>}{F10}{/Shift}");
  expect(ask).toHaveBeenCalledTimes(2);
});
