/*
 * Draws a month as a table of whole weeks, of which only the month's own days can be chosen. The
 * way to another month is refreshDelta, which takes a number of months and is reached by keys, by
 * the two buttons or by the choice of all months. If the settings contain onTableHeaderTap, a
 * carousel does the moving: the buttons then call it, and the keys and the choice are left out.
 */
import { html, type TemplateResult } from "lit-html";
import { DatetimeUtil } from "#lib/datetimeutils";
import { CalendarGridView } from "#toolkit/calendar/view";
import type { Cell } from "#toolkit/calendar/view/cell";
import { MonthChoice, monthsBy } from "#toolkit/shared/form/month-choice";
import { type Defaults, define } from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "klor.monthpicker": typeof MonthPicker;
  }
}

/** A month to choose a day from. Buttons above it lead to the previous and the next month. */
export class MonthPicker extends CalendarGridView {
  static override readonly options: Defaults<MonthPicker> = {
    ...CalendarGridView.options,
    cls: "klor-datepicker-calendar",
    prevPeriodCls: "goto-prevmonth",
    nextPeriodCls: "goto-nextmonth",
  };

  override initialize(): void {
    super.initialize();
    if (this.__settings.onTableHeaderTap) return; // a carousel handles these keys itself
    // For keys that don't turn the month, monthsBy gives nothing or 0, and the month stays.
    const turn = (event: KeyboardEvent) => monthsBy(event) && this.refreshDelta(monthsBy(event));
    // The signal takes the listener away when the widget's lifetime ends.
    this.element.addEventListener("keydown", turn, { signal: this.__lifetime });
  }

  /**
   * The days of the neighbours only fill up the first and last week. The month's number is enough
   * to tell them apart, since the table reaches just a few days beyond the month.
   */
  protected override __isSelectable(date: Date): boolean {
    return date.getMonth() === this.currentDate.getMonth() && super.__isSelectable(date);
  }

  protected override __drawMonth(cells: Cell[], reachable: number, classesOf: (cell: Cell) => string): TemplateResult {
    // Expects at least one full week: 35 cells give 5 rows, the second with cells 7 to 13. Cells
    // beyond the last full week would be dropped.
    const weeks = Array.from({ length: cells.length / 7 }, (_, week) => cells.slice(week * 7, week * 7 + 7));
    // The index counts through all weeks, so day 3 of week 2 is cell 17. Only the reachable cell
    // gets tabindex 0, which makes the whole table a single stop for the Tab key; the others can
    // still be focused by script.
    const drawDay = (cell: Cell, index: number) => html`<td
      class="time-block day ${this.#neighbourCls(cell)} ${classesOf(cell)}"
      datetime=${DatetimeUtil.getFormattedDatetime(cell.date, "DD-MM-YYYY")}
      data-cell=${index}
      tabindex=${index === reachable ? 0 : -1}
      ><span>${cell.date.getDate()}</span></td
    >`;
    return html`<table>
      <thead>
        <tr class="month-header">
          ${this.#drawWay(this.getPrevPeriodCls(), -1)}
          ${this.#drawName()}
          ${this.#drawWay(this.getNextPeriodCls(), 1)}
        </tr>
        <tr class="day-names">
          ${weeks[0]!.map(({ date }) => html`<th>${DatetimeUtil.getFormattedDatetime(date, "ddd")}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${weeks.map((days, week) => html`<tr>${days.map((cell, day) => drawDay(cell, week * 7 + day))}</tr>`)}
      </tbody>
    </table>`;
  }

  #neighbourCls({ date }: Cell): string {
    if (date.getMonth() === this.currentDate.getMonth()) return "";
    // A day of another month lies wholly before or after the shown one, so it doesn't matter which
    // day of the month currentDate is.
    return date < this.currentDate ? this.getPrevMonthCls() : this.getNextMonthCls();
  }

  /** The month's name. It opens the choice of all months, but not in a carousel, which can only go to its neighbours. */
  #drawName(): TemplateResult {
    const name = DatetimeUtil.getFormattedDatetime(this.currentDate, "MMMM YYYY");
    if (this.__settings.onTableHeaderTap) return html`<th colspan="5" aria-live="polite">${name}</th>`;
    const choose = () => MonthChoice.open(this.element, this.currentDate, (month) => this.#goTo(month));
    // A span with the role of a button isn't clicked by the Enter key as a real button is, so the
    // key is handled here.
    const press = (event: KeyboardEvent) => event.key === "Enter" && choose();
    return html`<th colspan="5" aria-live="polite">
      <span class="goto-month" role="button" tabindex="0" aria-haspopup="dialog" @click=${choose} @keydown=${press}>${name}</span>
    </th>`;
  }

  #goTo(month: Date): void {
    const { currentDate } = this;
    const years = month.getFullYear() - currentDate.getFullYear();
    // From January 2027 to June 2009 this is -18 * 12 + 5 - 0 = -211 months.
    this.refreshDelta(years * 12 + month.getMonth() - currentDate.getMonth());
  }

  /** A button that leads to a neighbouring month. In a carousel, that month slides in. */
  #drawWay(name: string, months: number): TemplateResult {
    // If a carousel has set its handler, months serves only for the label, and the handler has to
    // tell the direction from the event or the element.
    const { onTableHeaderTap = () => this.refreshDelta(months) } = this.__settings;
    // The currentTarget is the header cell that has the listener, wherever in it the tap landed.
    const go = (event: Event) => onTableHeaderTap(event, event.currentTarget as HTMLElement);
    const press = (event: KeyboardEvent) => event.key === "Enter" && go(event);
    // The cell has no text, so the name of the month it leads to is its label for screen readers.
    const month = DatetimeUtil.getFormattedDatetime(this.getDeltaDate(this.currentDate, months), "MMMM");
    return html`<th class=${name} role="button" tabindex="0" aria-label=${month} @click=${go} @keydown=${press}></th>`;
  }
}

define("com.tarvonel.client.ui.components.touch.calendar.view.MonthPicker", "klor.monthpicker", MonthPicker);
