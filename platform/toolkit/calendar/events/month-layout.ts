/*
 * Draws the generated bars, one for each event and date, as one list element per day. Bars are
 * grouped by date, sorted by start and cut to the lines of a cell. The plug-in supplies each
 * element, and style variables carry its place in the grid.
 */
import { html, render } from "lit-html";
import { fill, type Store } from "#toolkit/toolkit";
import { startOfDay } from "../days.ts";
import type { EventBar } from "./event-bar-record.ts";
import { EventLayoutBase } from "./event-layout.ts";
import type { CalendarEventRecord } from "./event-record.ts";

/** The number of lines that fit into a cell of a month. */
const MOST = 4;

/** Lists the events of each day, earliest first. All events of a day share one bar, and a tap on it leads to the day. */
export class MonthEventLayout extends EventLayoutBase {
  /**
   * Both ends are cut to midnight, so an event from 23:00 on the 3rd to 00:00 on the 4th is listed
   * on both days.
   */
  override eventFilterFn(event: CalendarEventRecord, _unused: null, time: number): boolean {
    return startOfDay(this.__startOf(event)).getTime() <= time && startOfDay(this.__endOf(event)).getTime() >= time;
  }

  override renderEventBars(store: Store): void {
    const days = new Map<number, EventBar[]>();
    for (const bar of this.__barsOf(store)) {
      const time = bar.Date.getTime();
      days.set(time, [...(days.get(time) ?? []), bar]);
    }
    // Sorted here because the view's store may run latest first.
    for (const bars of days.values()) this.#drawDay(bars.toSorted((a, b) => this.#compare(a.Record, b.Record)));
  }

  #compare(a: CalendarEventRecord, b: CalendarEventRecord): number {
    return this.__startOf(a).getTime() - this.__startOf(b).getTime();
  }

  #drawDay(bars: EventBar[]): void {
    const plugin = this.getPlugin();
    const cells = this.getCalendar().__cells;
    const index = cells.findIndex(({ date }) => date.getTime() === bars[0]!.Date.getTime());
    // The count takes a line itself: of 6 events, 3 are listed and `moreCount` is 3.
    const shown = bars.length > MOST ? bars.slice(0, MOST - 1) : bars;
    const entries: object[] = shown.map(({ Record }) => ({ ...Record.data, moreCount: undefined }));
    if (bars.length > MOST) entries.push({ woName: "", account: "", subject: "", moreCount: bars.length - MOST + 1 });

    const events = bars.map(({ Record }) => Record);
    // Hidden events are passed too, so the spoken description can include them.
    const list = plugin.takeBar(`day ${index}`, events, ["calendar-month-events"]);
    // With 42 cells, index 16 gives 6 weeks, week 2, column 2.
    list.style.cssText = `--weeks: ${cells.length / 7}; --week: ${Math.floor(index / 7)}; --column: ${index % 7}; --spacing: ${plugin.getEventBarSpacing()}px`;
    const drawEntry = (data: object) => fill(plugin.getEventBarTpl(), data as Record<string, unknown>);
    render(html`<ul class="${plugin.getEventBarCls()}-inner">${entries.map(drawEntry)}</ul>`, list);
  }
}
