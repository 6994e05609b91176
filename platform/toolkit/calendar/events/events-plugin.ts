import { listenToGestures } from "#toolkit/core/gestures";
import { type Accessors, Configurable, type Defaults, type Template } from "#toolkit/toolkit";
import type { CalendarCarousel } from "../carousel.ts";
import type { ViewMode } from "../view/period.ts";
import type { CalendarGridView, GridViewPlugin } from "../view.ts";
import { Bars } from "./bars.ts";
import type { EventLayoutBase } from "./event-layout.ts";
import type { CalendarEvent, CalendarEventRecord } from "./event-record.ts";
import { LAYOUTS } from "./layouts.ts";

/** What the views of a map share. */
export interface SharedMap {
  carousel?: CalendarCarousel;
}

export interface EventsPluginOptions {
  viewModeProcessor?: EventLayoutBase;
  /** The content of a bar, filled with the event's data. */
  eventBarTpl?: Template;
  /** What a screen reader says of a bar, given its events. By default, it reads the content. */
  eventBarName?: (events: CalendarEvent[]) => string;
  eventBarCls?: string;
  /** The event field that holds a style class for the bar. */
  cssClassField?: string;
  /** The event field that holds the colour of its strip in a month. */
  colourField?: string;
  /** In pixels, or "duration" for a height that follows the length of the event. Anything else gives the lowest bars. */
  eventHeight?: number | "duration";
  startEventField?: string;
  endEventField?: string;
  eventWrapperCls?: string;
  eventBarSelectedCls?: string;
  /** Pixels between bars. */
  eventBarSpacing?: number;
  eventWrapperEl?: HTMLElement;
  longPressedFlag?: boolean;
  /** Whether events can be dragged to another time, if the page's day view supports it. */
  allowEventDragAndDrop?: boolean;
  getMap?: () => SharedMap | undefined;
}

type Missing = "eventBarName" | "eventWrapperEl" | "viewModeProcessor";
type Kept = Omit<EventsPluginOptions, "getMap" | Missing>;

/** Shows the events on one view of a calendar, and fires "eventtap" and "eventlongpress" on that view. */
export interface CalendarEventsPlugin
  extends Accessors<Required<Kept>>,
    Accessors<Pick<EventsPluginOptions, Missing>> {}
export class CalendarEventsPlugin extends Configurable<EventsPluginOptions> implements GridViewPlugin {
  static override readonly options: Defaults<CalendarEventsPlugin> = {
    viewModeProcessor: undefined,
    eventBarTpl: "{title}",
    eventBarName: undefined,
    eventBarCls: "event-bar",
    cssClassField: "css",
    colourField: "colour",
    eventHeight: "duration",
    startEventField: "start",
    endEventField: "end",
    eventWrapperCls: "event-wrapper",
    eventBarSelectedCls: "event-bar-selected",
    eventBarSpacing: 1,
    eventWrapperEl: undefined,
    longPressedFlag: false,
    allowEventDragAndDrop: false,
  };

  calendar!: CalendarGridView;
  getMap?: () => SharedMap | undefined;
  readonly #layouts = new Map<ViewMode, EventLayoutBase>();
  readonly #bars = new Bars();
  /** The last touch, and the bar on which it began. */
  #pressed?: { touch: PointerEvent; bar?: HTMLElement };

  init(calendar: CalendarGridView): void {
    this.calendar = calendar;
    calendar.eventsPlugin = this;
    this.onViewModeUpdate(calendar.getViewMode());
    this.#listen();
  }

  getCalendar(): CalendarGridView {
    return this.calendar;
  }

  beforeEventsRefresh(): void {
    this.resetViewModeProcessor();
  }

  beforeModeChange(mode: ViewMode): void {
    this.onViewModeUpdate(mode);
  }

  afterDeselect(): void {
    this.deselectEvents();
  }

  afterRefresh(): void {
    this.refreshEvents();
  }

  onViewModeUpdate(viewMode: string): void {
    const layout = this.createViewModeProcessorIfNeeded(viewMode);
    if (layout !== this.getViewModeProcessor()) this.removeEvents(); // each layout has its own bars
    this.setViewModeProcessor(layout);
  }

  resetViewModeProcessor(): void {
    this.getViewModeProcessor()?.reset();
  }

  createViewModeProcessorIfNeeded(viewMode: string): EventLayoutBase | undefined {
    const mode = viewMode.toUpperCase() as ViewMode;
    if (!this.#layouts.has(mode)) {
      const Layout = this.getViewModeProcessorClass(mode);
      if (Layout) this.#layouts.set(mode, Layout.create({ calendar: this.calendar, plugin: this }));
    }
    return this.#layouts.get(mode);
  }

  getViewModeProcessorClass(viewMode: string): typeof EventLayoutBase | undefined {
    return LAYOUTS[viewMode.toUpperCase() as ViewMode];
  }

  /** Draws the bars again. */
  refreshEvents(): void {
    this.getViewModeProcessor()?.generateEventBars();
    if (this.getEventWrapperEl()) this.#drawBars();
    else this.createEventWrapper();
  }

  /** Draws the bars again, since some layouts place them by sizes that they have measured. */
  onComponentResize(): void {
    this.refreshEvents();
  }

  /**
   * For modules that run a step of their own before one of the view's. Returns a function that runs both, and returns the
   * result of the view's step.
   */
  createPreSequence<Arguments extends unknown[], Answer>(
    step: (...values: Arguments) => Answer,
    before?: (...values: Arguments) => unknown,
    owner?: object,
  ): (...values: Arguments) => Answer {
    if (!before) return step;
    return function sequence(this: unknown, ...values) {
      before.apply(owner ?? this, values);
      return step.apply(this, values);
    };
  }

  removeEvents(): void {
    this.getEventWrapperEl()?.remove();
    this.setEventWrapperEl(undefined);
    this.#bars.forget();
  }

  createEventWrapper(): void {
    if (this.getEventWrapperEl() || !this.calendar.rendered) return;
    const isMap = this.calendar.getViewMode() === "MAP";
    const container = isMap ? this.getMapEventsWrapperContainer() : this.getEventsWrapperContainer();
    if (!container) return;
    const wrapper = document.createElement("div");
    wrapper.className = `x-events ${this.getEventWrapperCls()}`;
    this.setEventWrapperEl(wrapper);
    this.#drawBars();
    // after the bars are in it, so that the page changes only once; what the view draws anew may replace all that follows it
    container.prepend(wrapper);
  }

  #drawBars(): void {
    this.#holdTouch();
    const layout = this.getViewModeProcessor();
    const bars = this.calendar.getViewMode() === "MAP" ? undefined : layout?.eventBarStore;
    this.#bars.draw(this.getEventWrapperEl()!, () => bars && layout!.renderEventBars(bars));
  }

  /**
   * If a sync replaces the text under a finger, only an element that has captured the pointer hears that the finger is lifted.
   * Capturing it on every touch would make quick swipes go a day too far now and then.
   */
  #holdTouch(): void {
    const { touch, bar } = this.#pressed ?? {};
    if (!touch || !bar?.isConnected) return;
    if ((touch.target as Element).hasPointerCapture(touch.pointerId)) bar.setPointerCapture(touch.pointerId);
  }

  /** The element of a bar, which stays the same for the same key. A tap on it is reported for the first of its events. */
  takeBar(key: string, events: CalendarEventRecord[], classes: string[]): HTMLElement {
    const bar = this.#bars.take(key, [this.getEventBarCls(), ...classes].join(" "));
    bar.setAttribute("eventID", events[0]!.internalId);
    const told = this.getEventBarName()?.(events.map(({ raw }) => raw as unknown as CalendarEvent)) ?? null;
    // a bar with several events is called what eyes read there, and the rest describes it
    const [name, description] = events.length === 1 ? [told, null] : [null, told];
    if (name !== bar.ariaLabel) bar.ariaLabel = name;
    if (description !== bar.ariaDescription) bar.ariaDescription = description;
    if (!bar.parentElement) this.getEventWrapperEl()!.append(bar);
    return bar;
  }

  /** In a month, events are outside the table: screen readers would take them for a part of the header or the day. */
  getEventsWrapperContainer(): HTMLElement | null {
    const { element, innerElement } = this.calendar;
    return this.calendar.getViewMode() === "MONTH" ? innerElement : element.querySelector<HTMLElement>("tr td");
  }

  getMapEventsWrapperContainer(): HTMLElement | null {
    return this.calendar.element.querySelector<HTMLElement>('div[viewType="map"]');
  }

  /** Listens on the view, which stays while bars come and go. */
  #listen(): void {
    const { element, __lifetime: lifetime } = this.calendar;
    const isOnBar = (event: Event) =>
      this.calendar.getViewMode() !== "MAP" && this.getEventWrapperEl()?.contains(this.barOf(event) ?? null);
    const gestures = {
      tap: (event: PointerEvent) => isOnBar(event) && this.onEventWrapperTap(event),
      longpress: (event: PointerEvent) => isOnBar(event) && this.onEventWrapperLongPress(event),
    };
    listenToGestures(element, gestures, lifetime);
    // a long press that became a drag or a scroll ends without a tap, so the flag must not swallow the next one
    const begin = (touch: PointerEvent) => {
      if (!touch.isPrimary) return;
      this.setLongPressedFlag(false);
      this.#pressed = { touch, bar: this.barOf(touch) };
    };
    element.addEventListener("pointerdown", begin, { signal: lifetime });
    element.addEventListener("keydown", (event) => isOnBar(event) && this.#onKey(event), { signal: lifetime });
    element.addEventListener("contextmenu", (event) => isOnBar(event) && this.#onMenu(event), { signal: lifetime });
  }

  /** The bar on which a browser event happened, even if a sync has since replaced the text under the finger. */
  barOf(event: Event): HTMLElement | undefined {
    if (event === this.#pressed?.touch) return this.#pressed.bar;
    return (event.target as HTMLElement).closest<HTMLElement>(`div.${this.getEventBarCls()}`) ?? undefined;
  }

  /** Enter and space work like a tap. */
  #onKey(event: KeyboardEvent): void {
    if (event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    this.#choose("eventtap", event);
  }

  /** The right mouse button and the menu key work like a long press. A long touch, which is one, has its menu prevented. */
  #onMenu(event: Event): void {
    if (event.defaultPrevented) return;
    event.preventDefault();
    this.onEventWrapperLongPress(event);
  }

  onEventWrapperTap(event: Event): void {
    if (this.getLongPressedFlag()) {
      this.setLongPressedFlag(false);
      return;
    }
    this.#choose("eventtap", event);
  }

  onEventWrapperLongPress(event: Event): void {
    this.setLongPressedFlag(true);
    this.#choose("eventlongpress", event);
  }

  /** Does nothing if the event has been deleted in the meantime. */
  #choose(name: "eventtap" | "eventlongpress", event: Event): void {
    const bar = this.barOf(event);
    const record = this.getEventRecord(bar?.getAttribute("eventID"));
    if (!bar || !record) return;
    this.deselectEvents();
    bar.classList.add(this.getEventBarSelectedCls());
    this.calendar.fire(name, record, event, this);
  }

  deselectEvents(): void {
    const selected = this.getEventBarSelectedCls();
    for (const bar of this.calendar.element.querySelectorAll(`.${selected}`)) bar.classList.remove(selected);
  }

  getEventRecord(eventID?: string | null): CalendarEventRecord | undefined {
    const isMeant = ({ internalId }: { internalId: string }) => internalId === eventID;
    return eventID
      ? (this.calendar.eventStore?.getRange().find(isMeant) as CalendarEventRecord | undefined)
      : undefined;
  }
}
