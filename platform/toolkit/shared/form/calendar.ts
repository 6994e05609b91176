import { DatetimeUtil } from "#lib/datetimeutils";
import { escapeMarkup } from "#lib/utils";
import { addDays, addMonths, userNow } from "#toolkit/calendar/days";
import { type Accessors, Component, type ComponentOptions, type Defaults, texts } from "#toolkit/toolkit";
import { MonthChoice, monthsBy } from "./month-choice.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.calendar": typeof KLORCalendarPanel;
  }
}

export interface CalendarOptions extends ComponentOptions {
  value?: Date | string | number;
  /** Weekday names from Sunday on. */
  days?: string[];
  /** Month names from January on. */
  months?: string[];
  /** The weekday of the first column: 0 or 7 for Sunday. */
  weekstart?: number | string;
  minDate?: Date;
  maxDate?: Date;
}

const PREVIOUS = 0;
const NEXT = 9;
const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 };

/**
 * The days of a month to choose from. The month's name leads to all other months. A tap on a day fires "change" (calendar,
 * previous date, new date).
 */
export interface KLORCalendarPanel extends Accessors<Pick<CalendarOptions, "weekstart" | "minDate" | "maxDate">> {}
export class KLORCalendarPanel extends Component<CalendarOptions> {
  static override readonly options: Defaults<KLORCalendarPanel> = {
    ...Component.options,
    cls: "klor-datepicker-calendar",
    weekstart: 0,
    days: undefined,
    months: undefined,
    minDate: undefined,
    maxDate: undefined,
    value: undefined,
  };

  #value = userNow();
  #displayMonth = this.#value;

  protected applyMinDate(date?: Date): Date | undefined {
    return date && startOf(date);
  }

  protected applyMaxDate(date?: Date): Date | undefined {
    return date && startOf(date);
  }

  protected updateValue(value: unknown): void {
    this.#value = this.#read(value);
  }

  getDays(): string[] {
    const nameOf = (day: number) => DatetimeUtil.getFormattedDatetime(new Date(2023, 0, 1 + day), "dd");
    return (this.readOption("days") as string[] | undefined) ?? namesOf(7, nameOf);
  }

  getMonths(): string[] {
    const nameOf = (month: number) => DatetimeUtil.getFormattedDatetime(new Date(2023, month), "MMMM");
    return (this.readOption("months") as string[] | undefined) ?? namesOf(12, nameOf);
  }

  override initialize(): void {
    super.initialize();
    const { element, __lifetime: signal } = this;
    element.addEventListener("click", (event) => this.#tap(event.target as HTMLElement), { signal });
    element.addEventListener("keydown", (event) => this.#press(event), { signal });
    this.loadMonth(this.#value);
  }

  #read(value: unknown): Date {
    if (value instanceof Date) return new Date(value);
    if (!value) return userNow();
    console.warn("KLORCalendar was passed a string or number, unexpected date may be displayed.");
    return DatetimeUtil.parseDateOnly(value as string);
  }

  getValue(): Date {
    return new Date(this.#value);
  }

  /** Selects a date and shows its month. */
  setValue(value: Date | string | number): void {
    this.#value = this.#read(value);
    this.loadMonth(this.#value);
  }

  loadMonthDelta(delta: number): void {
    this.loadMonth(new Date(this.#displayMonth.getFullYear(), this.#displayMonth.getMonth() + delta, 1));
  }

  loadMonth(date: Date): void {
    this.#displayMonth = date;
    this.element.innerHTML = this.createCalendarHtml(date.getMonth(), date.getFullYear());
    this.setSelected(this.#value, true);
  }

  #tap(target: HTMLElement): void {
    const cell = target.closest("td, [role=button]");
    if (cell?.classList.contains("goto-prevmonth")) this.loadMonthDelta(-1);
    if (cell?.classList.contains("goto-nextmonth")) this.loadMonthDelta(1);
    if (cell?.classList.contains("goto-month")) this.#chooseMonth();
    if (!cell?.matches("td.day:not(.unselectable)")) return;
    const previous = this.#value;
    this.setValue(this.getCellDate(cell));
    this.fire("change", this, previous, this.getValue());
  }

  #chooseMonth(): void {
    const follow = (month: Date) => this.loadMonth(month);
    const leave = () => this.element.querySelector<HTMLElement>("td[tabindex='0']")?.focus();
    MonthChoice.open(this.element, this.#displayMonth, follow, leave);
  }

  #press(event: KeyboardEvent): void {
    const cell = (event.target as HTMLElement).closest<HTMLElement>("td, [role=button]")!;
    const day = cell.matches("td.day") ? this.getCellDate(cell) : undefined;
    const months = monthsBy(event);
    const days = STEPS[event.key] ?? 0;
    if (event.key === "Enter" || event.key === " ") this.#tap(cell);
    else if (months && !day) this.loadMonthDelta(months);
    else if (months && day) this.#focusDay(addMonths(day, months));
    else if (days && day) this.#focusDay(addDays(day, days));
    else return;
    event.preventDefault();
    if (cell.isConnected || this.element.contains(document.activeElement)) return;
    if (day) this.#focusDay(this.#value);
    else this.element.querySelector<HTMLElement>(`.${cell.className}`)!.focus();
  }

  #focusDay(date: Date): void {
    if (!isSameMonth(date, this.#displayMonth)) this.loadMonth(date);
    this.element.querySelector<HTMLElement>(`td[datetime="${textOf(date)}"]`)?.focus();
  }

  getCellDate(cell: Element): Date {
    const [year, month, day] = cell.getAttribute("datetime")!.split("-").map(Number);
    return new Date(year!, month! - 1, day);
  }

  sameDay(first: unknown, second: unknown): boolean {
    return first instanceof Date && second instanceof Date && textOf(first) === textOf(second);
  }

  /** Marks a day. If it belongs to a neighbouring month, that month is shown, unless the month has just been changed. */
  setSelected(date: Date, isMonthChange = false): void {
    this.removeSelectedCell();
    const cell = this.element.querySelector(`td[datetime="${textOf(date)}"]`);
    const isNeighbour = cell?.matches(".prevmonth, .nextmonth");
    if (cell && isNeighbour && !isMonthChange) {
      this.loadMonth(date);
      return;
    }
    if (cell && !isNeighbour) {
      cell.classList.add("selected");
      cell.ariaSelected = "true";
    }
    const first = this.element.querySelector("td.selected") ?? this.element.querySelector("td.day:not(.prevmonth)");
    first?.setAttribute("tabindex", "0");
    first?.setAttribute("autofocus", ""); // gets the focus when a picker opens
    this.setToday();
  }

  removeSelectedCell(): void {
    for (const cell of this.element.querySelectorAll(".selected")) {
      cell.classList.remove("selected");
      cell.ariaSelected = "false";
    }
  }

  setToday(): void {
    const cell = this.element.querySelector(`td[datetime="${textOf(userNow())}"]`);
    cell?.classList.add("today");
    cell?.setAttribute("aria-current", "date");
  }

  createCalendarHtml(month: number, year: number): string {
    const start = Number(this.getWeekstart()) % 7;
    const leading = (new Date(year, month, 1).getDay() - start + 7) % 7;
    const length = this.monthLength(month + 1, year);
    const weeks = Math.ceil((leading + length) / 7);
    const rows = Array.from({ length: weeks }, (_, week) => {
      const cells = Array.from({ length: 7 }, (_, column) => {
        const date = new Date(year, month, 1 - leading + week * 7 + column);
        const kind = date.getMonth() === month ? 1 : week === 0 ? PREVIOUS : NEXT;
        return this.dayMarkup(kind, date.getDate(), date.getMonth(), date.getFullYear(), date.getDay());
      });
      return `<tr>${cells.join("")}</tr>`;
    });
    const days = this.getDays();
    const names = Array.from({ length: 7 }, (_, column) => `<th>${escapeMarkup(days[(start + column) % 7]!)}</th>`);
    const title = `${escapeMarkup(this.getMonths()[month]!)} ${year}`;
    return `<table class="month-header" cellspacing="0" role="presentation"><thead class="header"><tr>
<th class="goto-prevmonth" role="button" tabindex="0" aria-label="${escapeMarkup(texts.previousMonth)}"></th>
<th aria-live="polite"><span class="goto-month" role="button" tabindex="0" aria-haspopup="dialog">${title}</span></th>
<th class="goto-nextmonth" role="button" tabindex="0" aria-label="${escapeMarkup(texts.nextMonth)}"></th></tr></thead></table>
<table class="month-body" cellspacing="0" role="grid" aria-label="${title}"><thead class="day-names"><tr>${names.join("")}</tr></thead>
<tbody>${rows.join("")}</tbody></table>`;
  }

  dayMarkup(kind: number, day: number, month: number, year: number, weekday: number): string {
    const date = new Date(year, month, day);
    const [minDate, maxDate] = [this.getMinDate(), this.getMaxDate()];
    const isOutside = (minDate && date < minDate) || (maxDate && date > maxDate);
    const classes = [
      "day",
      kind === PREVIOUS ? "prevmonth" : kind === NEXT ? "nextmonth" : "",
      weekday % 6 === 0 ? "weekend" : "",
      isOutside ? "unselectable" : "",
    ];
    const name = classes.filter(Boolean).join(" ");
    const disabled = isOutside ? ' aria-disabled="true"' : "";
    return `<td class="${name}" datetime="${textOf(date)}" tabindex="-1"${disabled}><span>${day}</span></td>`;
  }

  /** January is 1. */
  monthLength(month: number, year: number): number {
    return new Date(year, month, 0).getDate();
  }
}

function namesOf(count: number, nameOf: (index: number) => string): string[] {
  return Array.from({ length: count }, (_, index) => nameOf(index));
}

function startOf(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate());
}

function isSameMonth(date: Date, other: Date): boolean {
  return date.getMonth() === other.getMonth() && date.getFullYear() === other.getFullYear();
}

/** "2016-3-5". */
function textOf(date: Date): string {
  return `${date.getFullYear()}-${date.getMonth() + 1}-${date.getDate()}`;
}
