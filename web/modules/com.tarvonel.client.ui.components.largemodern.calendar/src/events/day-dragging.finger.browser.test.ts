/*
 * Drags an event of the day view with simulated fingers while syncs, listeners and other fingers
 * interfere. Each test gets a fresh calendar with one visit from 9 to 10, whose bar begins at 900
 * pixels, as an hour is 100 pixels high. A long press takes hold of the bar, moving shifts it, and
 * lifting reports the minutes, which the listeners collect in `heard` along with taps. The last
 * dragged bar is kept so that tests can undo its move or make it wait.
 */
import { html } from "lit-html";
import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { addOpenRecordRemoteId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { clearScreen } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import type { CalendarCarousel } from "#toolkit/calendar/carousel";
import { drag, fingers, pause, touch } from "#toolkit/testing/pointers";
import type { Row } from "#toolkit/toolkit";
import { prepareCalendar, showCalendar } from "../testing/calendar.ts";
import type { DraggableEvent } from "./day-draggable.ts";

/** A subject replaces the title, in an element of its own. */
const drawVisit = ({ title, subject }: Row) =>
  subject
    ? html`<b style="display: block; height: 100%">${subject}</b>`
    : html`<i style="display: block; height: 100%">${title}</i>`;

let calendar: CalendarCarousel;
/** The events that listeners have received, and the last bar that was dragged. */
let heard: unknown[];
let dragged: DraggableEvent | undefined;

beforeAll(prepareCalendar);
beforeEach(async () => {
  heard = [];
  dragged = undefined;
  // This id was given on the device; `bringAnew` later replaces it with the server's.
  const visit = { event_id: "made here", title: "Visit", start: "2026-06-16 09:00:00", end: "2026-06-16 10:00:00" };
  calendar = showCalendar([visit], { viewMode: "day", enableEventBars: { eventBarTpl: drawVisit } });
  calendar.setDate(new Date(2026, 5, 16));
  calendar.on("eventdragend", (_record, minutes, draggable) => {
    heard.push(minutes);
    dragged = draggable;
  });
  calendar.on("eventtap", () => heard.push("tap"));
  await vi.waitFor(() => expect(calendar.view.rendered).toBe(true));
  // Brings nine o'clock to 200 pixels below the upper edge, leaving room to drag both ways. The
  // pause lets the scrolling take effect before `middle` measures.
  calendar.view.getScrollable()!.scrollTo(null, 700);
  await pause(100);
});
afterEach(clearScreen);

const bar = () => calendar.view.element.querySelector<HTMLElement>("[eventID]")!;
const middle = (): [number, number] => {
  const { x, y, width, height } = bar().getBoundingClientRect();
  return [x + width / 2, y + height / 2];
};

/**
 * One whole touch: press, wait `time`, move by `by`, keep still for `rest`, lift. 900 ms make a
 * long press, 50 ms a tap, and 0 with a movement a scroll. The short pause at the end gives
 * listeners time to run.
 */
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
  // 60 pixels are 36 minutes, and the 30 sideways don't count. Lifting the finger also ends the
  // drag mode.
  expect([heard, bar().style.top, calendar.eventDragEnabled]).toEqual([[36], "960px", false]);
  dragged!.undoMove();
  expect(bar().style.top).toBe("900px");
  await hold(50);
  expect(heard).toEqual([36, "tap"]);
});

it("lets a tap count though a sync brings other words under the finger before it is lifted", async () => {
  await touch("touchStart", Date.now(), ...middle());
  const { eventStore } = calendar.view;
  // With a subject, `drawVisit` makes another element, so the one under the finger leaves the
  // page. Its touch events still go to that old element, and the tap must be recognised
  // nevertheless.
  eventStore!.loadData(eventStore!.getRange().map(({ raw }) => ({ ...raw, subject: "Leak" })));
  calendar.refreshEvents();
  await touch("touchEnd", Date.now());
  await pause(50);
  expect(heard).toEqual(["tap"]);
});

it("scrolls at the edge, as far as the day goes", async () => {
  // Moves the bar above the upper edge and rests there while the view scrolls. The result stops at
  // midnight: nine hours earlier is -540 minutes, and the scroll position is 0.
  await hold(900, [0, -280], 3000);
  expect([heard, calendar.view.getScrollable()!.getPosition().y]).toEqual([[-540], 0]);
});

/** Does what a sync does: the visit gets the server's id and other words, and the office has moved it half an hour earlier. */
function bringAnew(): void {
  // Has to come before the new data: the new row shares no value with the old one, so this link
  // between the ids is what identifies it.
  addOpenRecordRemoteId("made here", "a");
  const changed = { event_id: "a", subject: "Leak", start: "2026-06-16 08:30:00", end: "2026-06-16 09:30:00" };
  calendar.view.eventStore!.loadData([changed]);
  calendar.refreshEvents();
}

it("goes on with an event that a sync has brought anew and moved", async () => {
  const [at, start] = [middle(), Date.now()];
  await touch("touchStart", start, ...at);
  await pause(900);
  await drag(start + 900, at, [0, 50]);
  bringAnew();
  // The finger goes on from where it was. The bar ends at 900 + 100 = 1000 pixels, but the event
  // now starts at 850, so the move is 150 pixels, or 90 minutes.
  await drag(start + 1100, [at[0], at[1] + 50], [0, 50]);
  await touch("touchEnd", Date.now());
  await vi.waitFor(() => expect([heard, bar().style.top]).toEqual([[90], "1000px"]));
});

it("forgets an event that a sync deletes while it is being dragged", async () => {
  const [at, start] = [middle(), Date.now()];
  await touch("touchStart", start, ...at);
  await pause(900);
  await drag(start + 900, at, [0, 50]);
  calendar.view.eventStore!.loadData([]);
  calendar.refreshEvents();
  await touch("touchEnd", Date.now());
  // Drag mode must end even though the event is gone, or the calendar would go on refusing swipes.
  await vi.waitFor(() => expect(calendar.eventDragEnabled).toBe(false));
  expect(heard).toEqual([]);
});

it("shows an event that is held, but not moved, where a sync has put it", async () => {
  await hold(900);
  bringAnew();
  // 8:30 is at 850 pixels. A bar that was never moved has no place of its own to keep.
  expect(bar().style.top).toBe("850px");
});

it("leaves a dropped event in its place until somebody has said whether it may stay", async () => {
  // Dropped at 960 pixels, 36 minutes later than planned.
  await hold(900, [0, 60]);
  let answer = () => {};
  // The executor runs at once, so `answer` is already the real resolver when it is called below.
  const settled = dragged!.stayUntil(
    new Promise<void>((resolve) => {
      answer = resolve;
    }),
  );
  bringAnew();
  expect(bar().style.top).toBe("960px");
  answer();
  // The bar counts as waiting until `stayUntil` has finished, not just until the promise is
  // resolved.
  await settled;
  dragged!.undoMove();
  // Undoing leads to the time that the sync has brought, not to the 900 pixels from before the
  // drag.
  expect(bar().style.top).toBe("850px");
});

it("leaves no event above the others once the calendar has read where it was dropped", async () => {
  const { eventStore } = calendar.view;
  const later = { event_id: "b", title: "Test run", start: "2026-06-16 11:00:00", end: "2026-06-16 12:00:00" };
  eventStore!.loadData([...eventStore!.getRange().map(({ raw }) => raw), later]);
  calendar.refreshEvents();
  const marked = () => [...calendar.view.element.querySelectorAll<HTMLElement>(".event-bar-moved")];
  await hold(900, [0, 60]);
  bar().parentElement!.append(bar()); // so that the next touch takes the other one
  await hold(900, [0, 60]);
  expect(marked()).toHaveLength(2);
  // Nobody asked these bars to wait, so drawing them again puts them back at the times of their
  // events and removes the mark.
  calendar.refreshEvents();
  expect(marked()).toEqual([]);
});

it("follows the finger that has taken the event, and no other", async () => {
  const [x, y] = middle();
  const point = (id: number, y: number) => ({ id, x, y });
  await fingers("touchStart", point(1, y));
  await pause(900);
  await fingers("touchMove", point(1, y + 30));
  await fingers("touchStart", point(1, y + 30), point(2, y + 200));
  // The second finger moves 400 pixels up while the first goes 20 further down; just the first may
  // count.
  await fingers("touchMove", point(1, y + 50), point(2, y - 200));
  await fingers("touchMove", point(1, y + 50)); // the other finger is lifted
  expect(heard).toEqual([]);
  await fingers("touchEnd");
  // From the first finger's start to its end are 50 pixels, hence 30 minutes.
  await vi.waitFor(() => expect([heard, bar().style.top]).toEqual([[30], "950px"]));
});

it("leaves a finger that doesn't wait to the calendar", async () => {
  await hold(0, [0, 100]);
  // Without a long press the movement belongs to the scroller: the bar keeps its place in the day,
  // and the view scrolls towards earlier hours.
  expect([heard, bar().style.top]).toEqual([[], "900px"]);
  expect(calendar.view.getScrollable()!.getPosition().y).toBeLessThan(700);
});

it("moves nothing that a listener refuses", async () => {
  calendar.on("eventdragstart", (_record, draggable: DraggableEvent) => draggable.disable());
  await hold(900, [0, 60]);
  // After a refusal the drag mode must end as well, and the next tap must work as usual.
  expect([heard, bar().style.top, calendar.eventDragEnabled]).toEqual([[], "900px", false]);
  await hold(50);
  expect(heard).toEqual(["tap"]);
});

// retries, since a busy machine may need the two seconds for itself
it("waits two seconds for a drag, from the last long press on", { retry: 3 }, async () => {
  // Held and lifted without moving: the event stays ready to be dragged for a while.
  await hold(900);
  expect(calendar.eventDragEnabled).toBe(true);
  const [at, start] = [middle(), Date.now()];
  await touch("touchStart", start, ...at);
  await pause(2300); // the time limit of the first long press is over
  await drag(start + 2300, at, [0, 50]);
  await touch("touchEnd", Date.now());
  await vi.waitFor(() => expect(heard).toEqual([30]));
  await hold(900);
  // Nobody drags this time, so the mode has to end by itself.
  await vi.waitFor(() => expect(calendar.eventDragEnabled).toBe(false));
});
