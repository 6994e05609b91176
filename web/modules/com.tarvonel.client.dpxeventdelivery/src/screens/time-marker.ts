import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { CalendarCarousel } from "#toolkit/calendar/carousel";
import { userNow } from "#toolkit/calendar/days";

/** Milliseconds between two moves, unless the deployment sets another delay. */
const DELAY = 450;
/** Browsers don't wait at all if the delay is longer. */
const LONGEST_DELAY = 2 ** 31 - 1;

/** The line at the present time in days and weeks. It moves with the time. */
export class TimeMarker {
  readonly #line = document.createElement("div");
  readonly #time = document.createElement("span");
  #next?: ReturnType<typeof setTimeout>;
  /** The hidden label of the hour that the marker's time would cover. */
  #covered?: HTMLElement;

  /** `hoursAbove`: how many past hours stay in view above the line. */
  constructor(
    private readonly calendar: CalendarCarousel,
    private readonly hoursAbove: number,
  ) {
    this.#line.className = "dpxevent-today-time";
    this.#time.className = "dpxevent-today-time-disp";
    this.#line.append(this.#time);
  }

  /** Moves the line to the present time if today is shown, and scrolls to it if wanted. */
  show(isWanted = false): void {
    this.stop();
    if (this.calendar.isDestroyed) return;
    const { view } = this.calendar;
    if (!view.rendered) {
      const missing = "Calendar tried to update scroller but we are missing either the view and/or timer.";
      KLOR.getLoggingService().getLogger("dpxevent-ui").info(missing);
      view.on("painted", () => this.show(isWanted), undefined, { single: true });
      return;
    }
    const now = userNow();
    const hours = view.element.querySelector<HTMLElement>(".calendar-times");
    if (!hours || !view.isDateInView(now)) {
      this.#line.remove();
      return;
    }
    const hour = now.getHours() + now.getMinutes() / 60;
    this.#line.style.top = `${(hour / 24) * 100}%`;
    this.#time.textContent = DatetimeUtil.getFormattedDatetime(now, DatetimeUtil.getDefaultTimeFormat());
    if (this.#line.parentElement !== hours) hours.prepend(this.#line);
    this.#coverHour(hours, hour);
    if (isWanted)
      view.getScrollable()?.scrollTo(null, Math.max(0, ((hour - this.hoursAbove) / 24) * hours.offsetHeight));
    const seconds = Number(KLOR.getClient().getApplicationParameter("klor-dpxevent-marker-timeout"));
    this.#next = setTimeout(() => this.show(), seconds > 0 ? Math.min(seconds * 1000, LONGEST_DELAY) : DELAY);
  }

  #coverHour(hours: HTMLElement, hour: number): void {
    this.#covered?.classList.remove("dpxevent-covered-hour");
    const written = hour - 0.1; // hours are written slightly below their lines
    const nearest = Math.round(written);
    if (Math.abs(written - nearest) > 0.25) return;
    this.#covered = hours.querySelectorAll<HTMLElement>(".time")[nearest * 2];
    this.#covered?.classList.add("dpxevent-covered-hour");
  }

  stop(): void {
    clearTimeout(this.#next);
  }
}
