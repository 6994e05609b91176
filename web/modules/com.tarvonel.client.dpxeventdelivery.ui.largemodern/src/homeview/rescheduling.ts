import { DatetimeUtil } from "#lib/datetimeutils";
import type { CalendarCarousel } from "#toolkit/calendar/carousel";
import type { CalendarEvent, CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import { translateWords } from "#toolkit/core/texts";

/** In server time. */
export type EventTimes = Required<Pick<CalendarEvent, "orignalStartDate" | "orignalEndDate">>;

/** A bar under the technician's finger. */
export interface DraggedBar {
  getElement(): HTMLElement;
  /** Prevents the drag that is about to begin. */
  disable(): void;
  /** Keeps the bar where it was dropped until the technician has answered, even if new data arrive. */
  stayUntil(answer: PromiseLike<unknown>): Promise<unknown>;
  undoMove(): void;
}

/** Asks the technician for an event's times, and proposes those that a drag has led to. Resolves when the dialog has closed. */
export type AskForTimes = (
  event: CalendarEventRecord,
  times?: EventTimes,
  bar?: DraggedBar,
  warning?: string,
) => PromiseLike<void>;

const SIGN = ".dpxevent-icon-edit, .dpxevent-icon-edit-weekview";
const HIDDEN = "dpxevent-icon-edit-hidden";
/** How long the sign stays after a long press, in milliseconds. */
const SIGN_TIME = 2000;
const DAY = 24 * 60;

/** Lets the technician reschedule an event: with the sign that a long press shows, or by dragging the event. */
export class Rescheduling {
  #hiding?: ReturnType<typeof setTimeout>;

  constructor(
    private readonly calendar: CalendarCarousel,
    private readonly askForTimes: AskForTimes,
  ) {
    calendar.on("eventlongpress", (event: CalendarEventRecord, touch: Event) => {
      if (touch.type === "contextmenu") void this.#askAtOnce(event);
      else this.#showSign(event);
    });
    calendar.on("eventdragstart", (event: CalendarEventRecord, bar: DraggedBar) => this.#allowDrag(event, bar));
    calendar.on("eventdragend", (event: CalendarEventRecord, minutes: number, bar: DraggedBar) => {
      void this.#drop(event, minutes, bar);
    });
  }

  /** Whether a tap on an event has hit the sign for rescheduling. */
  static isMeantBy({ target }: Event): boolean {
    return Boolean((target as HTMLElement).closest(SIGN));
  }

  /** For the right mouse button and the menu key: the keyboard can't reach the sign. */
  async #askAtOnce(event: CalendarEventRecord): Promise<void> {
    await this.askForTimes(event);
    this.calendar.view.deselectEventBars();
  }

  #showSign(event: CalendarEventRecord): void {
    this.#hideSigns();
    const bar = this.calendar.view.element.querySelector(`[eventID="${event.internalId}"]`);
    bar?.querySelector(SIGN)?.classList.remove(HIDDEN);
    this.#hiding = setTimeout(() => {
      this.#hideSigns();
      this.calendar.view.deselectEventBars();
    }, SIGN_TIME);
  }

  #hideSigns(): void {
    clearTimeout(this.#hiding);
    for (const sign of this.calendar.element.querySelectorAll(SIGN)) sign.classList.add(HIDDEN);
  }

  #allowDrag(event: CalendarEventRecord, bar: DraggedBar): void {
    const { duration = 0, multiDayEvent } = event.raw as unknown as CalendarEvent;
    clearTimeout(this.#hiding);
    if (duration < DAY && !multiDayEvent) return;
    bar.disable();
    this.#hideSigns();
    this.calendar.view.deselectEventBars();
    const warning = translateWords("Cannot drag multi-day event. Reschedule below.");
    void this.askForTimes(event, undefined, undefined, warning);
  }

  /** While the question is open, the bar stays marked in its new place, above all others. */
  async #drop(event: CalendarEventRecord, minutes: number, bar: DraggedBar): Promise<void> {
    this.#hideSigns();
    if (minutes !== 0) {
      const times = moveOnClock(event.raw as unknown as EventTimes, minutes);
      await bar.stayUntil(this.askForTimes(event, times, bar));
    }
    if (!this.calendar.isDestroyed) this.calendar.view.deselectEventBars();
  }

  destroy(): void {
    clearTimeout(this.#hiding);
  }
}

/**
 * Moves an event by so many minutes on the user's clock, even if that changes to or from summer time in between. The event
 * keeps its length.
 */
export function moveOnClock({ orignalStartDate, orignalEndDate }: EventTimes, minutes: number): EventTimes {
  const move = (time: string, by = minutes) => DatetimeUtil.manipulateDatetime(time, "minutes", by);
  const dropped = move(DatetimeUtil.convertToTimezone(orignalStartDate));
  const isSameClock = DatetimeUtil.convertToTimezone(move(orignalStartDate)) === dropped;
  const start = isSameClock ? move(orignalStartDate) : DatetimeUtil.convertToTimezone(dropped, undefined, true);
  const way = DatetimeUtil.getDurationBetween(orignalStartDate, start).asMinutes();
  return { orignalStartDate: start, orignalEndDate: move(orignalEndDate, way) };
}
