import type { Accessors, ContainerOptions, Defaults, Plugin } from "#toolkit/toolkit";
import { Carousel, type Component, type Listener } from "#toolkit/toolkit";
import { userNow } from "./days.ts";
import { MonthEventDots, type MonthEventDotsOptions } from "./events/event-dots.ts";
import { CalendarEventsPlugin, type EventsPluginOptions } from "./events/events-plugin.ts";
import { PERIODS, type ViewMode } from "./view/period.ts";
import { CalendarGridView, type GridViewOptions } from "./view.ts";

declare module "#lib/utils" {
  interface Classes {
    calendar: typeof CalendarCarousel;
  }
}

export interface CalendarCarouselOptions extends ContainerOptions {
  /** "month", "week", "day" or "map". */
  viewMode?: string;
  /** Whether a swipe shows another period. */
  enableSwipeNavigate?: boolean;
  /** Shows dots on the days that have events, instead of the events themselves. */
  enableSimpleEvents?: boolean | MonthEventDotsOptions;
  /** Shows the events; ignored if `enableSimpleEvents` is set. */
  enableEventBars?: boolean | EventsPluginOptions;
  /** Settings for every view. */
  viewConfig?: GridViewOptions;
  /** 7, or 5 for Monday to Friday. */
  maxWeekDays?: number;
  onSelectionChange?: (view: CalendarGridView, date: Date, old: Date) => void;
}

export type Direction = "forward" | "backward" | "skip";

/** Events of a view that the carousel fires, too. */
const PASSED_ON = [
  "periodchange",
  "eventtap",
  "eventlongpress",
  "selectionchange",
  "timeslotchange",
  "selectionmade",
  "eventdragstart",
  "eventdragend",
  "drawn",
];

/**
 * A calendar to swipe through: the period before, the one that is shown, and the one after. Fires "periodchange" (view, first
 * date, last date, direction) and "datechange" (view) when it shows another one, and "timeslotchange" ({x, y}) when its days have
 * been scrolled to other hours.
 */
export interface CalendarCarousel
  extends Accessors<Required<Pick<CalendarCarouselOptions, "viewMode" | "maxWeekDays" | "enableSwipeNavigate">>>,
    Accessors<Pick<CalendarCarouselOptions, "enableSimpleEvents" | "enableEventBars" | "viewConfig">> {}
export class CalendarCarousel extends Carousel<CalendarCarouselOptions> {
  static override readonly options: Defaults<CalendarCarousel> = {
    ...Carousel.options,
    viewMode: "month",
    enableSwipeNavigate: true,
    enableSimpleEvents: false,
    enableEventBars: false,
    viewConfig: {},
    maxWeekDays: 7,
  };

  /** The view on the screen. */
  view!: CalendarGridView;
  /** Set while an event is being dragged: the finger then doesn't move the calendar. */
  eventDragEnabled = false;
  /** How far down the days are scrolled. */
  #height = 0;
  #isRebuilt = false;

  override initialize(): void {
    super.initialize();
    this.element.classList.add("calendar-carousel");
    if (!this.getEnableSwipeNavigate()) this.innerElement.style.overflow = "hidden";
    this.#show(userNow());
    this.on("activeitemchange", this.#follow, this, { own: true });
    this.#listenToKeys();
    this.innerElement.addEventListener("scrollend", () => this.#drawNeighbours(), { signal: this.__lifetime });
    this.on("painted", () => this.#drawNeighboursSoon(), undefined, { own: true });
    const { onSelectionChange } = this.__settings;
    if (onSelectionChange) this.on("selectionchange", onSelectionChange as Listener);
  }

  #build(date: Date): void {
    const step = PERIODS[this.getViewMode() as ViewMode].getDeltaDate;
    const views = [-1, 0, 1].map((periods) => this.#createView(step(date, periods)));
    this.add(views as unknown as Component[]);
    this.view = views[1]!;
    for (const view of views) if (view !== this.view) view.__wait();
    this.#drawNeighboursSoon();
    this.#keepKeysFromNeighbours(true);
  }

  /** Keys reach only the view on the screen. Fingers also reach a neighbour that is sliding in. */
  #keepKeysFromNeighbours(isKept: boolean): void {
    for (const view of this.views) view.element.inert = isKept && view !== this.view;
  }

  #listenToKeys(): void {
    const { __lifetime: signal, element } = this;
    element.addEventListener("pointerdown", () => this.#keepKeysFromNeighbours(false), { signal });
    window.addEventListener("keydown", () => this.#keepKeysFromNeighbours(true), { signal, capture: true });
    element.addEventListener("keydown", (event) => this.#moveByKey(event), { signal });
  }

  #moveByKey(event: KeyboardEvent): void {
    const isMove = event.key === "ArrowLeft" || event.key === "ArrowRight";
    if (!isMove || event.defaultPrevented || !this.getEnableSwipeNavigate()) return;
    event.preventDefault();
    if (event.key === "ArrowLeft") this.previous();
    else this.next();
    this.view.innerElement.focus({ preventScroll: true }); // the focused element is about to move out of sight
  }

  #createView(currentDate: Date): CalendarGridView {
    const view = this.__createGrid({
      ...this.getViewConfig(),
      plugins: this.#createPlugins(),
      currentDate,
      viewMode: this.getViewMode(),
      maxWeekDays: this.getMaxWeekDays(),
      onTableHeaderTap: (event, header) => this.onTableHeaderTap(event, header),
    });
    view.enableBubble(...PASSED_ON);
    const bringToHeight = () => this.#height && view.getScrollable()?.scrollTo(null, this.#height);
    view.on("drawn", bringToHeight, undefined, { own: true, single: true });
    view.getScrollable()?.on("scrollend", (_scroller: unknown, x: number, y: number) => {
      if (view !== this.view) return;
      this.#bringToHeightOf(view);
      this.fire("timeslotchange", { x, y });
    });
    return view;
  }

  protected __createGrid(settings: GridViewOptions & { plugins: Plugin[] }): CalendarGridView {
    return CalendarGridView.create(settings);
  }

  /** Scrolls all views to the same hour, so that a technician who looks for a free afternoon sees the afternoon of each day. */
  #bringToHeightOf(view: CalendarGridView): void {
    if (!view.rendered || !view.element.checkVisibility()) return; // a hidden view has no scroll position
    this.#height = view.getScrollable()?.getPosition().y ?? 0;
    for (const other of this.views) if (other !== view) other.getScrollable()?.scrollTo(null, this.#height);
  }

  #createPlugins(): Plugin[] {
    const [dots, bars] = [this.getEnableSimpleEvents(), this.getEnableEventBars()];
    if (dots) return [MonthEventDots.create(dots === true ? {} : dots)];
    if (bars) return [CalendarEventsPlugin.create(bars === true ? {} : bars)];
    return [];
  }

  get views(): CalendarGridView[] {
    return this.getInnerItems() as unknown as CalendarGridView[];
  }

  /** Called when another period has come into view. Prepares the one beyond it. */
  #follow(_carousel: this, next: CalendarGridView, old: CalendarGridView): void {
    const direction = this.#directionTo(next, old);
    const step = PERIODS[this.getViewMode() as ViewMode].getDeltaDate;
    next.catchUp();
    if (direction !== "skip") this.#bringToHeightOf(old);
    this.view = next;
    if (direction !== "skip") {
      const isForward = direction === "forward";
      const beyond = this.#createView(step(next.currentDate, isForward ? 1 : -1));
      if (!this.#isAtRest()) beyond.__wait();
      this.insert(isForward ? 3 : 0, beyond as unknown as Component);
      this.removeInnerAt(isForward ? 0 : 3);
    }
    this.#keepKeysFromNeighbours(true);
    const { min, max } = next.getPeriodMinMaxDate();
    this.fire("periodchange", next, min, max, direction);
    this.fire("datechange", next);
  }

  #isAtRest(): boolean {
    const way = this.view.element.offsetLeft - this.innerElement.offsetLeft - this.innerElement.scrollLeft;
    return Math.abs(way) < 1;
  }

  /** Draws the neighbours, but only once the calendar has come to rest: during a swipe, this would make it stutter. */
  #drawNeighbours(): void {
    if (!this.isDestroyed && this.#isAtRest()) for (const view of this.views) view.catchUp();
  }

  /** The neighbours wait until the period that is shown is on the screen. */
  #drawNeighboursSoon(): void {
    requestAnimationFrame(() => setTimeout(() => this.#drawNeighbours()));
  }

  #directionTo(next: CalendarGridView, old: CalendarGridView): Direction {
    if (this.#isRebuilt) return "skip";
    return this.views.indexOf(next) > this.views.indexOf(old) ? "forward" : "backward";
  }

  /** Shows the period around any date. */
  setDate(date: Date): CalendarGridView {
    this.#bringToHeightOf(this.view);
    this.removeAll(true);
    this.#show(date);
    return this.view;
  }

  #show(date: Date): void {
    this.#isRebuilt = true;
    this.#build(date);
    this.setActiveItem(1, false);
    this.#isRebuilt = false;
  }

  getCurrentDate(): Date {
    return this.view.getCurrentDate();
  }

  getValue(): Date | null {
    return this.view.getSelected() ?? null;
  }

  setValue(date: Date): void {
    this.view.setValue(date);
  }

  /** Reads the events again. A map always shows the same day in all its views, so only the visible one is refreshed. */
  refreshEvents(callback?: () => void): void {
    const views = this.getViewMode() === "MAP" ? [this.view] : this.views;
    for (const view of this.view ? views : []) view.refreshEvents();
    callback?.();
  }

  protected applyViewMode(viewMode: string): string {
    return viewMode.toUpperCase();
  }

  protected updateViewMode(viewMode: string): void {
    if (!this.view) return;
    const date = this.view.currentDate;
    for (const [index, view] of this.views.entries()) {
      view.setDate(PERIODS[viewMode as ViewMode].getDeltaDate(date, index - 1));
      view.setViewMode(viewMode);
    }
  }

  protected updateMaxWeekDays(days: number): void {
    for (const view of this.views) view.setMaxWeekDays(days);
  }

  override onDragStart(touch: TouchEvent): unknown {
    return this.getEnableSwipeNavigate() && !this.eventDragEnabled && super.onDragStart(touch);
  }

  onTableHeaderTap(_event: Event, header: HTMLElement): void {
    if (header.classList.contains(this.view.getPrevPeriodCls())) this.previous();
    if (header.classList.contains(this.view.getNextPeriodCls())) this.next();
  }
}
