/** Runs in the browser: weeks to swipe through and a full day, drawn by the calendar and as fixed markup. */
import { html } from "lit-html";
import { spokenEvents } from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens";
import {
  prepareCalendar,
  showCalendar,
} from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/testing/calendar";
import { clearScreen } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import type { CalendarCarousel } from "#toolkit/calendar/carousel";

const FIRST = new Date(2026, 5, 14);

const twoDigits = (number: number) => String(number).padStart(2, "0");

/** Appointments of one to two hours, spread over this many days from the first one on. */
function appointments(count: number, days: number) {
  return Array.from({ length: count }, (_, index) => {
    const date = new Date(2026, 5, 14 + (index % days));
    const day = `2026-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
    const hour = 7 + (index % 11);
    const [start, end] = [`${day} ${twoDigits(hour)}:00:00`, `${day} ${twoDigits(hour + 1)}:30:00`];
    return { start, end, woName: `WO-${index}`, account: "Northfield Dairy", location: "Kiel, SH" };
  });
}

const bar = ({ woName, account, location }: Record<string, unknown>) => html`<div class="dpxevent-text">
  <div class="dpxevent-title">${woName}</div>
  <div class="dpxevent-account">${account}</div>
  <div class="dpxevent-location">${location}</div>
</div>`;

async function open(viewMode: string, events: ReturnType<typeof appointments>): Promise<CalendarCarousel> {
  prepareCalendar();
  clearScreen();
  const calendar = showCalendar(events, {
    viewMode,
    enableEventBars: { eventBarTpl: bar, eventBarName: spokenEvents },
  });
  calendar.setDate(FIRST);
  while (!calendar.views.every(({ rendered }) => rendered)) await new Promise(requestAnimationFrame);
  // wait until the last ones are laid out, too
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
  return calendar;
}

let frames = 0;
requestAnimationFrame(function count() {
  frames++;
  requestAnimationFrame(count);
});

export async function openWeeks(events: number): Promise<void> {
  await open("week", appointments(events, 70));
}

/** How many frames the browser has drawn so far. */
export function countFrames(): number {
  return frames;
}

/** How many milliseconds it takes to draw the events of a full day, and the same markup without the calendar. */
export async function drawDay(): Promise<{ ours: number; markup: number }> {
  const { view } = await open("day", appointments(40, 1));
  const drawn = (draw: () => void) => {
    const start = performance.now();
    draw();
    view.element.getBoundingClientRect();
    return performance.now() - start;
  };
  const ours = drawn(() => view.refreshEvents());
  const wrapper = view.element.querySelector(".event-wrapper")!;
  const markup = wrapper.innerHTML;
  wrapper.replaceChildren();
  view.element.getBoundingClientRect();
  return { ours, markup: drawn(() => (wrapper.innerHTML = markup)) };
}
