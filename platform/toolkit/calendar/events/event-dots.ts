import { html, render, type TemplateResult } from "lit-html";
import { type Accessors, Configurable, type Defaults, fill, type Row, type Template } from "#toolkit/toolkit";
import { addDays, startOfDay } from "../days.ts";
import type { CalendarGridView, GridViewPlugin } from "../view.ts";
import type { CalendarEventRecord } from "./event-record.ts";

export interface MonthEventDotsOptions {
  startEventField?: string;
  endEventField?: string;
  /** One dot for each event, instead of one for each day with events. */
  multiEventDots?: boolean;
  wrapperCls?: string;
  eventDotCls?: string;
  /** Pixels. */
  dotWidth?: number;
  /** The content of a day with events. It gets the class of a dot, and as many `events` as there is room for. */
  eventTpl?: Template;
}

/** Marks the days of a month that have events. */
export interface MonthEventDots extends Accessors<Required<MonthEventDotsOptions>> {}
export class MonthEventDots extends Configurable<MonthEventDotsOptions> implements GridViewPlugin {
  static override readonly options: Defaults<MonthEventDots> = {
    startEventField: "start",
    endEventField: "end",
    multiEventDots: false,
    wrapperCls: "simple-event-wrapper",
    eventDotCls: "simple-event",
    dotWidth: 10,
    eventTpl: drawDots,
  };

  calendar!: CalendarGridView;
  disabled = false;
  #needsRefresh = true;

  init(calendar: CalendarGridView): void {
    this.calendar = calendar;
    calendar.simpleEventsPlugin = this;
    if (this.getMultiEventDots()) {
      this.setWrapperCls(`${this.getWrapperCls()}-multi`);
      this.setEventDotCls(`${this.getEventDotCls()}-multi`);
    }
    calendar.showEvents = () => this.showEvents();
    calendar.hideEvents = () => this.hideEvents();
    calendar.removeEvents = () => this.removeEvents();
  }

  afterReset(): void {
    this.reset();
  }

  beforeDateChange(date: Date, old?: Date): void {
    if (date.getTime() !== old?.getTime()) this.reset();
  }

  afterRefresh(): void {
    this.refreshEvents();
  }

  reset(): void {
    this.#needsRefresh = true;
  }

  /** Draws nothing while the plug-in is hidden or the view has no cells for days; the dots are then drawn later. */
  refreshEvents(): void {
    const mode = this.calendar.getViewMode();
    if (!this.#needsRefresh || this.disabled || mode === "DAY" || mode === "WEEK") return;
    this.removeEvents();
    this.calendar.eventStore?.clearFilter();
    for (const { date, unselectable } of this.calendar.__cells) {
      const cell = this.calendar.getDateCell(date);
      if (cell && !unselectable) this.#mark(cell, date);
    }
    this.#needsRefresh = false;
  }

  #mark(cell: HTMLElement, date: Date): void {
    const events = (this.calendar.eventStore?.getRange() ?? []) as CalendarEventRecord[];
    const isOfDay = (event: CalendarEventRecord) => this.filterFn(event, date);
    const ofDay = this.getMultiEventDots() ? events.filter(isOfDay) : [events.find(isOfDay) ?? []].flat();
    if (ofDay.length === 0) return;
    const [dotWidth, cellWidth] = [this.getDotWidth(), cell.offsetWidth];
    const holder = document.createElement("span");
    holder.className = `x-event-dots ${this.getWrapperCls()}`;
    holder.style.width = `${Math.min(ofDay.length * dotWidth, cellWidth)}px`;
    const shown = ofDay.slice(0, Math.floor(cellWidth / dotWidth));
    render(fill(this.getEventTpl(), { eventDotCls: this.getEventDotCls(), events: shown }), holder);
    cell.append(holder);
  }

  /** Whether an event touches a day. A store's search passes the record's id before the day. */
  filterFn(event: CalendarEventRecord, idOrDate: string | Date, date = idOrDate as Date): boolean {
    const [start, end] = [this.getStartEventField(), this.getEndEventField()].map((field) => event.get(field) as Date);
    return start! < startOfDay(addDays(date, 1)) && end! >= date;
  }

  hideEvents(): void {
    this.disabled = true;
    for (const holder of this.#holders) holder.hidden = true;
  }

  showEvents(): void {
    this.disabled = false;
    for (const holder of this.#holders) holder.hidden = false;
  }

  removeEvents(): void {
    for (const holder of this.#holders) holder.remove();
  }

  get #holders(): HTMLElement[] {
    return [...this.calendar.element.querySelectorAll<HTMLElement>(".x-event-dots")];
  }
}

function drawDots({ eventDotCls, events }: Row): TemplateResult {
  return html`${(events as CalendarEventRecord[]).map(() => html`<span class=${eventDotCls}></span>`)}`;
}
