import { html, render, type TemplateResult } from "lit-html";
import {
  type Accessors,
  Container,
  type Defaults,
  type Listeners,
  listenToGestures,
  Store,
  type Template,
} from "#toolkit/toolkit";
import { addDays, isSameDay, isWeekend, startOfDay, userNow } from "./days.ts";
import type { MonthEventDots } from "./events/event-dots.ts";
import type { CalendarEventsPlugin } from "./events/events-plugin.ts";
import { CalendarCellRecord, type Cell } from "./view/cell.ts";
import { drawMonth, moveToDay } from "./view/month-grid.ts";
import { CLASSES, type GridViewOptions, type GridViewPlugin } from "./view/options.ts";
import { PERIODS, type Period, SLOT_MINUTES, type ViewMode } from "./view/period.ts";
import { drawTimes, hourLabel } from "./view/time-grid.ts";

export type { GridViewOptions, GridViewPlugin };

/**
 * How far a view is drawn: "new" while it is being created, "waiting" until its carousel calls `catchUp`, "outdated" when
 * something has changed since it was drawn.
 */
type Drawing = "new" | "waiting" | "outdated" | "drawn";

/** Shows one month, week or day, or the frame of a map. */
export interface CalendarGridView extends Accessors<typeof CLASSES> {}
export class CalendarGridView extends Container<GridViewOptions> {
  static override readonly options: Defaults<CalendarGridView> = { ...Container.options, ...CLASSES };

  #currentDate?: Date;
  value?: Date;
  viewMode = "MONTH";
  eventStore?: Store;
  weekStart = 0;
  maxWeekDays = 7;
  minDate?: Date;
  maxDate?: Date;
  timeSlotDateTpls: Partial<Record<ViewMode, Template>> = {};
  slotHeight = 50;
  scrollerEvents?: Listeners;
  eventsPlugin?: CalendarEventsPlugin;
  simpleEventsPlugin?: MonthEventDots;
  /** Added by the plug-in that draws dots. */
  showEvents?(): void;
  hideEvents?(): void;
  removeEvents?(): void;

  /** The times of the first cell, and of the one after the last. */
  __calendarStartDate = 0;
  __calendarEndDate = 0;
  __cells: Cell[] = [];

  readonly #store = Store.create({ model: CalendarCellRecord });
  /** Whether the cells match the view's latest settings. */
  #areCellsCurrent = false;
  #drawing: Drawing = "new";

  override initialize(): void {
    super.initialize();
    this.element.classList.add("calendar-view");
    this.element.style.setProperty("--slot-height", `${this.slotHeight}px`);
    if (!this.#currentDate) this.currentDate = this.value ?? userNow();
    if (this.minDate) this.minDate = startOfDay(this.minDate);
    if (this.maxDate) this.maxDate = startOfDay(this.maxDate);
    this.#takeMode(this.viewMode);
    listenToGestures(this.element, { tap: (event) => this.#onTap(event) }, this.__lifetime);
    this.element.addEventListener("keydown", (event) => this.#onKey(event), { signal: this.__lifetime });
    this.on("painted", () => this.#drawChanges(), undefined, { own: true });
    this.#drawing = "outdated";
    this.refresh();
  }

  get #period(): Period {
    return PERIODS[this.getViewMode()];
  }

  get #companions(): GridViewPlugin[] {
    return this.getPlugins() as GridViewPlugin[];
  }

  getViewMode(): ViewMode {
    return this.viewMode.toUpperCase() as ViewMode;
  }

  setViewMode(viewMode: string): void {
    const mode = viewMode.toUpperCase() as ViewMode;
    for (const companion of this.#companions) companion.beforeModeChange?.(mode);
    if (mode === this.getViewMode()) return;
    this.#takeMode(mode);
    if (this.#drawing === "new") return;
    this.refreshEvents(); // a layout that was used before still has the events of an earlier date
    this.#tellPeriod("none");
  }

  #takeMode(viewMode: string): void {
    this.viewMode = viewMode.toUpperCase();
    this.element.dataset["mode"] = this.viewMode;
    const isScrolling = this.viewMode === "DAY" || this.viewMode === "WEEK";
    const before = this.getScrollable();
    this.setScrollable(isScrolling ? "vertical" : null);
    const scroller = this.getScrollable();
    if (scroller === before) return;
    before?.clearListeners();
    for (const [event, listener] of Object.entries(this.scrollerEvents ?? {})) scroller?.on(event, listener);
  }

  #tellPeriod(direction: "none" | "forward" | "back"): void {
    const { min, max } = this.getPeriodMinMaxDate();
    this.fire("periodchange", this, min, max, direction);
  }

  /** Whether the grid is on the page. */
  get rendered(): boolean {
    return this.innerElement.childElementCount > 0;
  }

  /** Draws the grid and its events. After a `reset`, it creates the cells first. */
  refresh(callback?: (this: CalendarGridView) => void): void {
    const isChanged = !this.#areCellsCurrent;
    if (isChanged) this.populateStore();
    this.#areCellsCurrent = true;
    if (this.#drawing === "drawn") this.#drawing = "outdated";
    this.#drawChanges();
    // a view that is hidden and shown again between two frames is never "painted"
    if (this.#drawing === "outdated") requestAnimationFrame(() => this.#drawChanges());
    if (isChanged) callback?.call(this);
  }

  #drawChanges(): void {
    if (this.#drawing === "outdated") this.catchUp();
  }

  /** Postpones the drawing until `catchUp` is called. */
  __wait(): void {
    this.#drawing = "waiting";
  }

  /** Draws the view if it isn't up to date. A hidden view is drawn when it appears. Fires "drawn" (view). */
  catchUp(): void {
    if (this.#drawing === "drawn" || this.isDestroyed || !this.element.checkVisibility()) return;
    this.#drawing = "drawn";
    render(this.#template(), this.innerElement);
    for (const companion of this.#companions) companion.afterRefresh?.();
    this.fire("drawn", this);
  }

  /** Reads the events again. */
  refreshEvents(): void {
    for (const companion of this.#companions) companion.beforeEventsRefresh?.();
    this.reset();
    this.refresh();
  }

  reset(): void {
    this.#areCellsCurrent = false;
    for (const companion of this.#companions) companion.afterReset?.();
  }

  populateStore(): void {
    const start = this.getStartDate(this.currentDate);
    const count = this.getTotalDays(this.currentDate);
    const now = userNow();
    this.__cells = Array.from({ length: count }, (_, index) =>
      this.#createCell(this.#period.getCellDate(start, index), now),
    );
    this.__calendarStartDate = start.getTime();
    this.__calendarEndDate = this.#period.getCellDate(start, count).getTime();
    this.#store.loadData(this.__cells as unknown as Record<string, unknown>[]);
  }

  #createCell(date: Date, now: Date): Cell {
    const unselectable = !this.__isSelectable(date);
    return {
      date,
      today: isSameDay(date, now),
      unselectable,
      selected: !unselectable && isSameDay(date, this.value),
      prevMonth: date.getMonth() < this.currentDate.getMonth(),
      nextMonth: date.getMonth() > this.currentDate.getMonth(),
      weekend: isWeekend(date),
    };
  }

  protected __isSelectable(date: Date): boolean {
    return !((this.minDate && date < this.minDate) || (this.maxDate && date > this.maxDate));
  }

  #template(): TemplateResult {
    const mode = this.getViewMode();
    const classesOf = (cell: Cell) => this.#classesOf(cell);
    if (mode === "MAP") return html`<div class="calendar-map" viewType="map"></div>`;
    if (mode === "MONTH") return this.__drawMonth(this.__cells, this.#reachableDay(), classesOf);
    const isShown = (date: Date) => mode === "DAY" || this.maxWeekDays === 7 || !isWeekend(date);
    return drawTimes(this.__cells, isShown, this.timeSlotDateTpls[mode] ?? hourLabel, classesOf);
  }

  protected __drawMonth(cells: Cell[], reachable: number, classesOf: (cell: Cell) => string): TemplateResult {
    return drawMonth(cells, reachable, classesOf);
  }

  #reachableDay(): number {
    const { __cells: cells } = this;
    const chosen = cells.findIndex(({ selected }) => selected);
    return chosen >= 0 ? chosen : cells.findIndex(({ date }) => isSameDay(date, this.currentDate));
  }

  #classesOf(cell: Cell): string {
    const classes = [
      cell.selected && this.getSelectedItemCls(),
      cell.unselectable && this.getUnselectableCls(),
      cell.weekend && this.getWeekendCls(),
      cell.today && this.getTodayCls(),
    ];
    return classes.filter(Boolean).join(" ");
  }

  /** Ignores taps on events, which are in elements of their own beside the cells. */
  #onTap({ target }: Event): void {
    const touched = target as HTMLElement;
    const cell = touched.closest<HTMLElement>("[data-cell]");
    if (cell && !touched.closest(`.${this.getUnselectableCls()}`)) this.__choose(cell);
  }

  #onKey(event: KeyboardEvent): void {
    const cell = event.target as HTMLElement;
    if (!cell.matches("td[data-cell]")) return;
    const isChoice = event.key === "Enter" || event.key === " ";
    if (!isChoice && !moveToDay(cell, event.key)) return;
    event.preventDefault();
    if (isChoice && !cell.classList.contains(this.getUnselectableCls())) this.__choose(cell);
  }

  /** Selects the date of a cell, as a tap on it does. */
  __choose(cell: HTMLElement): void {
    const date = this.getCellDate(cell);
    const old = this.getValue() ?? this.getCurrentDate();
    this.selectCell(cell);
    if (date.getTime() !== old.getTime()) {
      this.value = new Date(date);
      this.fire("selectionchange", this, date, old);
    }
    this.fire("selectionmade", this, date, old);
  }

  selectCell(cell: HTMLElement): void {
    const selected = this.getSelectedItemCls();
    for (const other of this.element.querySelectorAll(`[data-cell].${selected}`)) other.classList.remove(selected);
    cell.classList.add(selected);
  }

  /** The chosen date. Like all dates here it is a copy: whoever asked may count on with it. */
  getValue(): Date | undefined {
    return this.value && new Date(this.value);
  }

  getSelected(): Date | undefined {
    return this.getValue();
  }

  setValue(date?: Date | null): void {
    this.value = date ? new Date(date) : undefined;
    this.reset();
    this.refresh();
  }

  /** Another object each time the view is set to a date, even to the same one. */
  get __chosenDate(): Date | undefined {
    return this.#currentDate;
  }

  /** A copy, since others count on with it. */
  get currentDate(): Date {
    return (this.#currentDate && new Date(this.#currentDate)) as Date; // the frame of a map has none
  }

  set currentDate(date: Date | null | undefined) {
    this.#currentDate = date ? new Date(date) : undefined;
  }

  getCurrentDate(): Date {
    return this.currentDate;
  }

  /** Shows the period around another date. */
  setDate(date: Date): void {
    this.checkSetDate(date, this.currentDate);
    this.currentDate = date;
    this.reset();
  }

  checkSetDate(date: Date, old?: Date): void {
    for (const companion of this.#companions) companion.beforeDateChange?.(date, old);
  }

  /** Shows the period that is this many periods away. */
  refreshDelta(periods: number): void {
    const date = this.getDeltaDate(this.currentDate, periods);
    const { min, max } = this.#period.getMinMax(date, this.weekStart);
    if ((this.minDate && max < this.minDate) || (this.maxDate && min > this.maxDate)) return;
    this.setDate(date);
    this.refresh();
    this.#tellPeriod(periods > 0 ? "forward" : "back");
  }

  getStartDate(date: Date): Date {
    return this.#period.getStartDate(date, this.weekStart);
  }

  getTotalDays(date: Date): number {
    return this.#period.getTotalDays(date, this.weekStart);
  }

  getDeltaDate(date: Date, periods: number): Date {
    return this.#period.getDeltaDate(date, periods);
  }

  getPeriodMinMaxDate(): { min: Date; max: Date } {
    return this.#period.getMinMax(this.currentDate, this.weekStart);
  }

  isDateInView(date: Date): boolean {
    const { min, max } = this.getPeriodMinMaxDate();
    return date >= min && date < addDays(max, 1);
  }

  /** Whether an event belongs to the period. */
  eventFilterFn(start: Date, end: Date): boolean {
    const mode = this.getViewMode();
    const first = mode === "MAP" ? this.#mapDate() : new Date(this.__calendarStartDate);
    if (!first) return false;
    const days = { MONTH: this.__cells.length, WEEK: 7, DAY: 1, MAP: 1 }[mode];
    return start < addDays(first, days) && end >= first;
  }

  /** All views of a map show the day of the middle one. */
  #mapDate(): Date | undefined {
    const middle = this.eventsPlugin?.getMap?.()?.carousel?.getAt<CalendarGridView>(1);
    return middle?.currentDate && startOfDay(middle.currentDate);
  }

  /** The cell that shows a date; on days and weeks, the cell of its half hour. */
  getDateCell(date: Date): HTMLElement | null {
    const isMonth = this.getViewMode() === "MONTH";
    const first = this.__cells.findIndex((cell) => isSameDay(cell.date, date));
    const slot = isMonth ? 0 : Math.floor((date.getHours() * 60 + date.getMinutes()) / SLOT_MINUTES);
    return first < 0 ? null : this.element.querySelector(`[data-cell="${first + slot}"]`);
  }

  getCellDate(cell: HTMLElement): Date {
    return new Date(this.__cells[Number(cell.dataset["cell"])]!.date);
  }

  /** Unmarks the chosen events. */
  deselectEventBars(): void {
    for (const companion of this.#companions) companion.afterDeselect?.();
  }

  getDayTimeSlotSize(): number {
    return SLOT_MINUTES;
  }

  getWeekStart(): number {
    return this.weekStart;
  }

  getMaxWeekDays(): number {
    return this.maxWeekDays;
  }

  setMaxWeekDays(days: number): void {
    if (days === this.maxWeekDays) return;
    this.maxWeekDays = days;
    if (this.#drawing !== "new" && this.getViewMode() === "WEEK") this.refreshEvents();
  }

  isSameDay(date: Date, other?: Date | null): boolean {
    return isSameDay(date, other);
  }

  isWeekend(date: Date): boolean {
    return isWeekend(date);
  }

  getStore(): Store {
    return this.#store;
  }
}
