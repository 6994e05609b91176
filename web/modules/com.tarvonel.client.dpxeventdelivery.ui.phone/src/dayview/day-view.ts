/*
 * Shows one day of events in a carousel that draws from the view's own store. __build must run
 * before the other overrides that touch the carousel or the marker, because it creates both.
 * Events come in through __fill. Taps open a record, long presses offer changes, and a tap on the
 * title opens the month. The view may be closed while a dialog or the menu is awaited, so
 * isDestroyed is checked before going on.
 */
import { KLOR } from "#lib/utils";
import { named } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import {
  CalendarView,
  dayTitle,
  spokenEvents,
  TimeMarker,
} from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens";
import { CalendarCarousel } from "#toolkit/calendar/carousel";
import { isSameDay, userNow } from "#toolkit/calendar/days";
import type { CalendarEvent, CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import { translate } from "#toolkit/core/texts";
import { define, type ItemSettings, type Row, type Store } from "#toolkit/toolkit";
import type { CalendarMenuNameInstance } from "../api/menu-items.ts";
import { chooseDay } from "./day-choice.ts";
import { eventBar } from "./event-bar.ts";
import { changeEvent } from "./event-changes.ts";

/** One day at a time, with its appointments beside the hours. */
export class DayView extends CalendarView {
  /** The event that was tapped or held last. */
  __selectedevent?: CalendarEventRecord;
  /**
   * Shared with the month picker, which sets its dots by the same events.
   */
  readonly #events: Store = KLOR.create("klor.store", { storeId: "dayEventStore", model: "Event" });
  #calendar!: CalendarCarousel;
  #marker!: TimeMarker;

  protected override updateOptions(): void {
    this.setViewInfo({
      windowTitle: dayTitle(userNow()),
      backText: translate("DPXSEARCH.TAG0012", "Calendar"),
    });
    // Not awaited: the title shows at once, and the menu follows when it has been read.
    void this.#readMenu();
  }

  async #readMenu(): Promise<void> {
    const menu = await named<CalendarMenuNameInstance>("CALENDAR_MENU_ITEMS", { view: this });
    // Accepts numbers and strings. A missing or unreadable priority counts as 0 and so comes
    // before 1.
    const priorityOf = (item: ItemSettings) => Number.parseInt(String(item["priority"]), 10) || 0;
    // Sorts a copy, which leaves the menu's own list alone. Entries of equal priority keep their
    // declared order.
    const menuItems = menu.getMenuConfigItems().toSorted((one, other) => priorityOf(one) - priorityOf(other));
    if (!this.isDestroyed) this.setViewInfo({ menuItems });
  }

  protected override __build(): void {
    this.#calendar = CalendarCarousel.create({
      viewMode: "day",
      flex: 1,
      viewConfig: { weekStart: 0, slotHeight: 36, eventStore: this.#events },
      enableEventBars: { eventBarTpl: eventBar, eventBarName: spokenEvents, eventBarSpacing: 5 },
    });
    this.#marker = new TimeMarker(this.#calendar, 1);
    this.#calendar.on("painted", () => this.#marker.show(true));
    this.#calendar.on("datechange", () => this.#present());
    this.#calendar.on("eventtap", (event: CalendarEventRecord) => {
      void this.__answerTap(() => {
        this.__selectedevent = event;
        return this.__showRecord(event.raw as unknown as CalendarEvent);
      });
    });
    this.#calendar.on("eventlongpress", (event: CalendarEventRecord) => void this.#offerChanges(event));
    this.add(this.#calendar);
    this.setViewInfo({ windowTitleTap: () => void this.#showMonth() });
  }

  async #showMonth(): Promise<void> {
    const day = await chooseDay(this, this.#calendar.getCurrentDate(), this.#events);
    if (!day || this.isDestroyed) return;
    // A new day reaches the title and the marker through datechange and #present. For the day
    // already shown, only the marker is brought back.
    if (!isSameDay(day, this.#calendar.getCurrentDate())) this.#calendar.setDate(day);
    else this.#marker.show(true);
  }

  async #offerChanges(event: CalendarEventRecord): Promise<void> {
    this.__selectedevent = event;
    await changeEvent(this, event);
    // Runs however the sheet was closed, so that the bar doesn't stay selected after a mere
    // Cancel.
    if (!this.isDestroyed) this.deselectEvents();
  }

  #present(): void {
    this.setViewInfo({ windowTitle: dayTitle(this.#calendar.getCurrentDate()) });
    this.#marker.show(true);
  }

  protected override __fill(events: CalendarEvent[]): void {
    this.#events.loadData(events as unknown as Row[]);
    // Needs the loaded store, so the order of these two calls matters.
    this.#calendar.refreshEvents();
    this.#marker.show();
  }

  /**
   * Follows the clock only if the day of the earlier moment is in view; a technician who has
   * turned to another day stays there. With 5 May in view, a step from 23:58 to 23:59 just moves
   * the marker, while a step from 23:59 to 00:00 turns to 6 May.
   */
  protected override __keepUp(before: Date): void {
    if (!this.#calendar.view.isDateInView(before)) return;
    if (isSameDay(before, userNow())) this.#marker.show(true);
    else this.#calendar.setDate(userNow());
  }

  override deselectEvents(): void {
    this.#calendar.view.deselectEventBars();
  }
}

define("com.tarvonel.client.dpxeventdelivery.ui.phone.dayview.DayView", "dpx.event.day", DayView);
