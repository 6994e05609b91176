/*
 * Joins a carousel, its event store and the panel around them into one view of the calendar, in
 * one of four modes. Events come in through fill and dates through goTo, which only keeps the date
 * if the card is hidden; arrive makes the move once the card is visible. When the carousel is
 * painted or changes its date, the card reads the period back from the carousel's view and writes
 * the title, the texts for the previous and next period and, for a week, the weekday buttons into
 * the panel.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import {
  dayTexts,
  monthTexts,
  type PeriodTexts,
  spokenEvents,
  TimeMarker,
  weekTexts,
} from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens";
import { KLORStore } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { CalendarCarousel } from "#toolkit/calendar/carousel";
import { addDays, isSameDay, userNow } from "#toolkit/calendar/days";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";
import type { EventsPluginOptions } from "#toolkit/calendar/events/events-plugin";
import type { ItemSettings, Row } from "#toolkit/toolkit";
import { CalendarPanel } from "../api/calendar-panel.ts";
import { dayBar, monthLine, weekBar } from "./event-bars.ts";

export type CardMode = "day" | "week" | "month" | "map";

interface Look {
  itemId: string;
  cls: string;
  storeId: string;
  bars: EventsPluginOptions;
}

/**
 * Holds what differs between the modes. A new mode needs an entry here, or the Record type doesn't
 * compile.
 */
const LOOKS: Record<CardMode, Look> = {
  day: {
    itemId: "dailyCalendar",
    cls: "dpxevent-view-daily",
    storeId: "dayEventStore",
    bars: { eventBarTpl: dayBar, eventBarSpacing: 5 },
  },
  week: {
    itemId: "weeklyCalendar",
    cls: "dpxevent-view-weekly",
    storeId: "weeklyEventStore",
    bars: { eventBarTpl: weekBar },
  },
  month: {
    itemId: "monthlyCalendar",
    cls: "dpxevent-view-monthly",
    storeId: "monthEventStore",
    bars: {
      eventBarTpl: monthLine,
      eventBarCls: "dpxevent-bar-month",
      eventBarSelectedCls: "dpxevent-bar-month-selected",
    },
  },
  map: { itemId: "mapCalendar", cls: "dpxevent-view-map", storeId: "mapEventStore", bars: {} },
};

export interface CardOptions {
  /**
   * Called with the day whose button was tapped. Only the week has such buttons.
   */
  onWeekDay(day: Date): void;
}

/** One of the calendar's views: a calendar below the name of its period. */
export class CalendarCard {
  readonly store: KLORStore;
  readonly carousel: CalendarCarousel;
  readonly container: CalendarPanel;
  /**
   * Absent for the month and the map, where showHour does nothing.
   */
  readonly #marker?: TimeMarker;
  /** The date that a hidden calendar will show as soon as it is visible. */
  #destination?: Date;

  constructor(
    readonly mode: CardMode,
    private readonly options: CardOptions,
  ) {
    const { itemId, cls, storeId } = LOOKS[mode];
    // Has to exist before the carousel, whose view is given this store.
    this.store = KLORStore.create({ storeId, model: "Event" });
    this.carousel = CalendarCarousel.create({
      viewMode: mode,
      flex: 1,
      width: "100%",
      viewConfig: { weekStart: 0, eventStore: this.store },
      enableEventBars: this.__barOptions(),
      enableSwipeNavigate: mode !== "map", // a finger moves the map itself
      ...(mode === "week" && {
        responsiveConfig: { wideScreen: { maxWeekDays: 7 }, narrowScreen: { maxWeekDays: 5 } },
      }),
    });
    this.container = CalendarPanel.create({ itemId, cls, height: "100%", calendar: this.carousel });
    // Created before the first call of #present, which asks it to show the hour.
    if (mode === "day" || mode === "week") this.#marker = new TimeMarker(this.carousel, 2);
    for (const event of ["painted", "datechange"]) this.carousel.on(event, () => this.#present());
    // A new width can switch the week between seven and five days, so the buttons have to be made
    // again. Unlike #present, this doesn't bring the hour back into view.
    this.carousel.on("resize", () => this.#showTexts());
    this.#present();
  }

  /**
   * The constructor calls this, so an override can use the mode, but none of the subclass's own
   * fields, which aren't set yet.
   */
  protected __barOptions(): EventsPluginOptions {
    return { ...LOOKS[this.mode].bars, eventBarName: spokenEvents };
  }

  /** Shows other events without moving the calendar. */
  fill(events: CalendarEvent[]): void {
    this.store.loadData(events as unknown as Row[]);
    this.carousel.refreshEvents();
  }

  /** Moves the calendar to a date. A hidden calendar moves only when it is shown: swiping through the days has to be smooth. */
  goTo(date: Date, isShown: boolean): void {
    // Of several dates given while the calendar is hidden, only the last is kept.
    this.#destination = date;
    if (isShown) this.arrive();
  }

  /** The date that the calendar shows, or will show as soon as it is visible. */
  getDate(): Date {
    return this.#destination ?? this.carousel.getCurrentDate();
  }

  /** Whether the calendar shows a date, or will show it as soon as it is visible. */
  isShowing(date: Date): boolean {
    return this.#destination ? isSameDay(this.#destination, date) : this.carousel.view.isDateInView(date);
  }

  /**
   * To be called when the card becomes visible. If no date is waiting, the calendar stays where it
   * is.
   */
  arrive(): void {
    const destination = this.#destination;
    // Cleared before the move, so that getDate and isShowing already answer from the carousel if a
    // listener asks them during it.
    this.#destination = undefined;
    if (destination) this.carousel.setDate(destination);
  }

  #present(): void {
    this.#showTexts();
    this.showHour();
  }

  /** Brings the present time into view, if today is shown. */
  showHour(): void {
    this.#marker?.show(true);
  }

  #showTexts(): void {
    const { title, previous, next } = this.#texts();
    this.container.setDateText(title);
    this.container.setPrevText(previous);
    this.container.setNextText(next);
    if (this.mode === "week") this.container.setWeekDays(this.#weekDays());
  }

  #texts(): PeriodTexts {
    const { view } = this.carousel;
    if (this.mode === "month") return monthTexts(view.getCurrentDate());
    // The map gets the same texts as a day.
    if (this.mode !== "week") return dayTexts(view.getCurrentDate());
    const { min, max } = view.getPeriodMinMaxDate();
    return weekTexts(min, max);
  }

  #weekDays(): ItemSettings[] {
    const { view } = this.carousel;
    const { min: sunday } = view.getPeriodMinMaxDate();
    const days = Array.from({ length: 7 }, (_, day) => addDays(sunday, day));
    // A five-day week loses its weekend: from Sunday 14 June 2026, the days 14 to 20 shrink to 15
    // to 19.
    return days.filter((day) => view.getMaxWeekDays() > 5 || !view.isWeekend(day)).map((day) => this.#weekDay(day));
  }

  #weekDay(day: Date): ItemSettings {
    const { view } = this.carousel;
    // For 16 June 2026, the two parts hold "Tue" and "16", each with its own class for styling.
    const part = (name: string, format: string) =>
      `<span class="dpxevent-week-${name}">${DatetimeUtil.getFormattedDatetime(day, format)}</span>`;
    return {
      xtype: "dpxevent.calendar.weekday",
      text: `${part("name", "ddd")} ${part("date", "DD")}`,
      cls: [
        "dpxevent-nav-weekday-button",
        isSameDay(day, userNow()) ? view.getTodayCls() : "",
        view.isWeekend(day) ? view.getWeekendCls() : "",
      ],
      handler: () => this.options.onWeekDay(day),
    };
  }

  /**
   * Leaves the carousel and the container to whoever shows them.
   */
  destroy(): void {
    this.#marker?.stop();
    this.store.destroy();
  }
}
