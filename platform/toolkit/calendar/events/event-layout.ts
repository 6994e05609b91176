import { render } from "lit-html";
import { type Accessors, Configurable, type Defaults, fill, Store } from "#toolkit/toolkit";
import { isSameDay } from "../days.ts";
import { SLOT_MINUTES } from "../view/period.ts";
import type { CalendarGridView } from "../view.ts";
import { barOf, type EventBar, EventBarRecord } from "./event-bar-record.ts";
import { CalendarEventRecord } from "./event-record.ts";
import type { CalendarEventsPlugin } from "./events-plugin.ts";

export interface EventLayoutOptions {
  calendar?: CalendarGridView;
  plugin?: CalendarEventsPlugin;
  eventSortDirection?: "ASC" | "DESC";
}

/** Turns the events of one view into bars. Each view mode has its own layout. */
export interface EventLayoutBase extends Accessors<Required<EventLayoutOptions>> {}
export class EventLayoutBase extends Configurable<EventLayoutOptions> {
  static override readonly options: Defaults<EventLayoutBase> = {
    calendar: undefined,
    plugin: undefined,
    eventSortDirection: "DESC",
  };

  /** The bars, until `reset` is called. Undefined if the period has no events. */
  eventBarStore?: Store;
  /** The events of the period that the view shows. */
  protected __filteredEventStore?: Store;
  startEventField = "start";
  endEventField = "end";
  /** Milliseconds. */
  protected readonly __slotLength = SLOT_MINUTES * 60_000;

  override initialize(): void {
    this.startEventField = this.getPlugin().getStartEventField();
    this.endEventField = this.getPlugin().getEndEventField();
  }

  /** Forgets the bars, so that the next drawing reads the events again. */
  reset(): void {
    const store = this.getCalendar().eventStore;
    if (store && !store.isSorted()) store.sort(this.startEventField, this.getEventSortDirection());
    this.__filteredEventStore = undefined;
    this.eventBarStore = undefined;
  }

  createFilteredEventStore(): Store {
    const view = this.getCalendar();
    const events = view.eventStore?.getRange() ?? [];
    const isShown = (event: CalendarEventRecord) => view.eventFilterFn(this.__startOf(event), this.__endOf(event));
    return Store.create({ model: CalendarEventRecord, data: (events as CalendarEventRecord[]).filter(isShown) });
  }

  /** One bar for each event and date of the view. */
  generateEventBars(): void {
    if (this.eventBarStore) return;
    const events = this.__getFilteredEvents();
    if (events.length === 0) return;
    const bars: EventBar[] = [];
    for (const { date } of this.getCalendar().__cells) {
      const time = date.getTime();
      const ofDate = events.filter((event) => this.eventFilterFn(event, null, time));
      for (const [BarPosition, Record] of ofDate.entries()) {
        bars.push({ EventID: Record.internalId, Date: date, BarLength: 1, BarWidth: 1, BarPosition, Record });
      }
    }
    this.__keepBars(bars);
  }

  /** Whether an event belongs to a date or slot. */
  eventFilterFn(_event: CalendarEventRecord, _unused: null, _time: number): boolean {
    return false;
  }

  /** Draws the bars into the wrapper of the plug-in. */
  renderEventBars(_bars: Store): void {}

  /** The events of the shown period, in the order of the view's store. */
  protected __getFilteredEvents(): CalendarEventRecord[] {
    this.__filteredEventStore ??= this.createFilteredEventStore();
    return this.__filteredEventStore.getRange() as CalendarEventRecord[];
  }

  protected __keepBars(bars: EventBar[]): void {
    this.eventBarStore = Store.create({ model: EventBarRecord, data: bars as unknown as Record<string, unknown>[] });
  }

  protected __barsOf(store: Store): EventBar[] {
    return (store.getRange() as EventBarRecord[]).map(barOf);
  }

  protected __startOf(event: CalendarEventRecord): Date {
    return event.get(this.startEventField) as Date;
  }

  protected __endOf(event: CalendarEventRecord): Date {
    return event.get(this.endEventField) as Date;
  }

  /** The lowest free position. */
  getNextFreePosition(taken: number[]): number {
    let position = 0;
    while (taken.includes(position)) position++;
    return position;
  }

  /** Whether the event continues after the dates that its bar covers. */
  eventBarDoesWrap(bar: EventBar | EventBarRecord): boolean {
    const { Date: first, BarLength, Record } = barOf(bar);
    const last = new Date(first);
    last.setDate(first.getDate() + BarLength - 1);
    return !isSameDay(last, this.__endOf(Record));
  }

  /** Whether the event began before its bar. */
  eventBarHasWrapped(bar: EventBar | EventBarRecord): boolean {
    const { Date: first, Record } = barOf(bar);
    return !isSameDay(first, this.__startOf(Record));
  }

  /** Adds the bar of an event to the wrapper. The caller positions it. */
  createEventBar(bar: EventBar | EventBarRecord, event: CalendarEventRecord): HTMLElement {
    const plugin = this.getPlugin();
    const classes = [`e-${barOf(bar).EventID}`, String(event.get(plugin.getCssClassField()) ?? "")];
    if (this.eventBarDoesWrap(bar)) classes.push("wrap-end");
    if (this.eventBarHasWrapped(bar)) classes.push("wrap-start");
    const element = plugin.takeBar(event.lastingKey, [event], classes);
    render(fill(plugin.getEventBarTpl(), event.data), element);
    return element;
  }
}
