import type { Accessors, Defaults, Store } from "#toolkit/toolkit";
import { isSameDay, isWeekend } from "../days.ts";
import { SLOT_MINUTES, SLOTS_PER_DAY } from "../view/period.ts";
import type { EventBar } from "./event-bar-record.ts";
import { EventLayoutBase, type EventLayoutOptions } from "./event-layout.ts";
import type { CalendarEventRecord } from "./event-record.ts";
import { type Extent, shareWidth } from "./overlapping-events.ts";

const MINUTES_PER_DAY = 24 * 60;
/** Pixels between a bar that has been shortened and the next one. */
const GAP = 2;
/**
 * The text of a long bar stays in sight while the bar scrolls by, but only for this many of the longest bars: with more, the
 * browser takes seconds to draw.
 */
const MOST_STEADY = 100;

/** What a day shows of an event. */
interface Part {
  event: CalendarEventRecord;
  start: Date;
  /** In pixels from the beginning of the day. The bar may be higher. */
  end: number;
  extent: Extent;
}

export interface WeekLayoutOptions extends EventLayoutOptions {
  /** In pixels; enough for a finger. */
  minEventHeight?: number;
}

/** Places events on days side by side, at their time by the user's clock. */
export interface WeekEventLayout extends Accessors<Required<WeekLayoutOptions>> {}
export class WeekEventLayout extends EventLayoutBase {
  static override readonly options: Defaults<WeekEventLayout> = {
    ...EventLayoutBase.options,
    eventSortDirection: "ASC",
    minEventHeight: 50,
  };

  /** By day and event id. */
  readonly #extents = new Map<string, Extent>();

  /** Whether an event touches the slot that begins at this time. */
  override eventFilterFn(event: CalendarEventRecord, _unused: null, time: number): boolean {
    const start = this.__startOf(event).getTime();
    return start - (start % this.__slotLength) <= time && this.__endOf(event).getTime() >= time;
  }

  override generateEventBars(): void {
    if (this.eventBarStore) return;
    this.#extents.clear();
    const bars = this.#daysShown().flatMap((day, index) => this.#barsOfDay(day, index));
    if (bars.length > 0) this.__keepBars(bars);
  }

  #daysShown(): Date[] {
    const view = this.getCalendar();
    const days = view.__cells.filter((_, index) => index % SLOTS_PER_DAY === 0).map(({ date }) => date);
    return view.getViewMode() === "WEEK" && view.getMaxWeekDays() < 7 ? days.filter((day) => !isWeekend(day)) : days;
  }

  #barsOfDay(day: Date, index: number): EventBar[] {
    const parts = this.__getFilteredEvents()
      .flatMap((event) => this.#partOn(day, event))
      .toSorted((one, other) => one.extent.top - other.extent.top);
    for (const { event, end, extent } of parts) {
      const next = parts.find((other) => other.extent.top > end);
      this.#giveWay(extent, next?.extent.top);
      this.#extents.set(`${index} ${event.internalId}`, extent);
    }
    const shares = shareWidth(parts.map(({ extent }) => extent));
    return parts.map(({ event, start }, position) => ({
      EventID: event.internalId,
      Date: start,
      BarLength: 1,
      BarPosition: shares[position]!.left,
      BarWidth: shares[position]!.width,
      Record: event,
    }));
  }

  /**
   * The part of an event on a day, placed by the clock: the grid has 24 hours even on days when the clocks change. An event that
   * ends at midnight has none on the next day.
   */
  #partOn(day: Date, event: CalendarEventRecord): Part[] {
    const [start, end] = [this.__startOf(event), this.__endOf(event)];
    const begins = isSameDay(day, start);
    if (!begins && (start > day || end <= day)) return [];
    const top = begins ? this.#heightOf(event.minutesOf(this.startEventField)) : 0;
    const bottom = this.#heightOf(isSameDay(day, end) ? event.minutesOf(this.endEventField) : MINUTES_PER_DAY);
    const wanted = this.getPlugin().getEventHeight();
    const height = wanted === "duration" ? bottom - top : Number(wanted) || 0;
    const extent = { top, bottom: top + Math.max(height, this.getMinEventHeight()) };
    return [{ event, start: begins ? start : day, end: bottom, extent }];
  }

  /**
   * The bar of a short visit is higher than the visit is long. If the next visit begins at least half an hour after this one,
   * the bar ends there; otherwise the two would have to share the width.
   */
  #giveWay(extent: Extent, next = Number.POSITIVE_INFINITY): void {
    if (next - extent.top >= this.getCalendar().slotHeight) extent.bottom = Math.min(extent.bottom, next - GAP);
  }

  #heightOf(minutes: number): number {
    return (minutes / SLOT_MINUTES) * this.getCalendar().slotHeight;
  }

  override renderEventBars(store: Store): void {
    const days = this.#daysShown();
    const elements = this.__barsOf(store).map((bar) => {
      const day = days.findIndex((date) => isSameDay(date, bar.Date));
      const element = this.createEventBar(bar, bar.Record);
      this.__place(element, bar, day, days.length);
      return element;
    });
    const heightOf = ({ style }: HTMLElement) => Number.parseFloat(style.height);
    const longestFirst = elements.toSorted((one, other) => heightOf(other) - heightOf(one));
    for (const [index, { classList }] of longestFirst.entries())
      classList.toggle("event-bar-long", index < MOST_STEADY);
  }

  /** Uses shares of the width, so that the bars adapt when the screen turns. */
  protected __place(element: HTMLElement, bar: EventBar, day: number, days: number): void {
    const { top, bottom } = this.#extents.get(`${day} ${bar.EventID}`)!;
    const shareOfDays = (share: number) => `${(share / days) * 100}%`;
    element.style.top = `${top}px`;
    element.style.height = `${bottom - top}px`;
    element.style.left = shareOfDays(day + bar.BarPosition);
    element.style.width = `calc(${shareOfDays(bar.BarWidth)} - ${this.getPlugin().getEventBarSpacing()}px)`;
  }
}
