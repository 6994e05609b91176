import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { clearScreen } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { drag, pause, touch } from "#toolkit/testing/finger";
import type { CalendarCarousel } from "../carousel.ts";
import { prepareCalendar, showCalendar } from "../testing/calendar.ts";
import type { DraggableEvent } from "./day-draggable.ts";

let calendar: CalendarCarousel;
/** What listeners are told, and the last bar that was dragged. */
let heard: unknown[];
let dragged: DraggableEvent | undefined;

beforeAll(prepareCalendar);
beforeEach(async () => {
  heard = [];
  dragged = undefined;
  const visit = { id: "a", title: "Visit", start: "2026-06-16 09:00:00", end: "2026-06-16 10:00:00" };
  calendar = showCalendar([visit], { viewMode: "day" });
  calendar.setDate(new Date(2026, 5, 16));
  calendar.on("eventdragend", (_record, minutes, draggable) => {
    heard.push(minutes);
    dragged = draggable;
  });
  calendar.on("eventtap", () => heard.push("tap"));
  await vi.waitFor(() => expect(calendar.view.rendered).toBe(true));
  calendar.view.getScrollable()!.scrollTo(null, 700);
  await pause(100);
});
afterEach(clearScreen);

const bar = () => calendar.view.element.querySelector<HTMLElement>("[eventID]")!;
const middle = (): [number, number] => {
  const { x, y, width, height } = bar().getBoundingClientRect();
  return [x + width / 2, y + height / 2];
};

async function hold(time: number, by?: [x: number, y: number], rest = 0): Promise<void> {
  const [at, start] = [middle(), Date.now()];
  await touch("touchStart", start, ...at);
  await pause(time);
  if (by) await drag(start + time, at, by);
  await pause(rest);
  await touch("touchEnd", Date.now());
  await pause(50);
}

it("tells by how many minutes a held event was moved, and can put it back", async () => {
  await hold(900, [30, 60]);
  expect([heard, bar().style.top, calendar.eventDragEnabled]).toEqual([[36], "960px", false]);
  dragged!.undoMove();
  expect(bar().style.top).toBe("900px");
  await hold(50);
  expect(heard).toEqual([36, "tap"]);
});

it("scrolls at the edge, as far as the day goes", async () => {
  await hold(900, [0, -280], 3000);
  expect([heard, calendar.view.getScrollable()!.getPosition().y]).toEqual([[-540], 0]);
});

it("goes on with an event that a sync has brought anew and moved", async () => {
  const [at, start] = [middle(), Date.now()];
  await touch("touchStart", start, ...at);
  await pause(900);
  await drag(start + 900, at, [0, 50]);
  const changed = { id: "a", title: "Visit", start: "2026-06-16 08:30:00", end: "2026-06-16 09:30:00" };
  calendar.view.eventStore!.loadData([changed]);
  calendar.refreshEvents();
  await drag(start + 1100, [at[0], at[1] + 50], [0, 50]);
  await touch("touchEnd", Date.now());
  await vi.waitFor(() => expect([heard, bar().style.top]).toEqual([[90], "1000px"]));
});

it("leaves a finger that doesn't wait to the calendar", async () => {
  await hold(0, [0, 100]);
  expect([heard, bar().style.top]).toEqual([[], "900px"]);
  expect(calendar.view.getScrollable()!.getPosition().y).toBeLessThan(700);
});

it("moves nothing that a listener refuses", async () => {
  calendar.on("eventdragstart", (_record, draggable: DraggableEvent) => draggable.disable());
  await hold(900, [0, 60]);
  expect([heard, bar().style.top, calendar.eventDragEnabled]).toEqual([[], "900px", false]);
});

it("waits two seconds for a drag, from the last long press on", async () => {
  await hold(900);
  expect(calendar.eventDragEnabled).toBe(true);
  const [at, start] = [middle(), Date.now()];
  await touch("touchStart", start, ...at);
  await pause(2300); // the patience for the first one has ended
  await drag(start + 2300, at, [0, 50]);
  await touch("touchEnd", Date.now());
  await vi.waitFor(() => expect(heard).toEqual([30]));
  await hold(900);
  await vi.waitFor(() => expect(calendar.eventDragEnabled).toBe(false));
});
