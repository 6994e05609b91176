import { html, type TemplateResult } from "lit-html";
import { DatetimeUtil } from "#lib/datetimeutils";
import { CalendarGridView, type GridViewOptions } from "#toolkit/calendar/view";
import type { Cell } from "#toolkit/calendar/view/cell";
import { define } from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "klor.monthpicker": typeof MonthPicker;
  }
}

/** A month to choose one of its days from, with the ways to its neighbours above it. */
export class MonthPicker extends CalendarGridView {
  static override readonly options: GridViewOptions & Record<string, unknown> = { cls: "klor-datepicker-calendar" };

  protected override isSelectable(date: Date): boolean {
    return date.getMonth() === this.currentDate.getMonth() && super.isSelectable(date);
  }

  protected override drawMonth(cells: Cell[], reachable: number, classesOf: (cell: Cell) => string): TemplateResult {
    const weeks = Array.from({ length: cells.length / 7 }, (_, week) => cells.slice(week * 7, week * 7 + 7));
    const drawDay = (cell: Cell, index: number) => html`<td
      class="time-block day ${classesOf(cell)}"
      datetime=${DatetimeUtil.getFormattedDatetime(cell.date, "DD-MM-YYYY")}
      data-cell=${index}
      tabindex=${index === reachable ? 0 : -1}
      ><span>${cell.date.getDate()}</span></td
    >`;
    return html`<table>
      <thead>
        <tr class="month-header">
          ${this.#drawWay("goto-prevmonth", -1)}
          <th colspan="5" aria-live="polite">${DatetimeUtil.getFormattedDatetime(this.currentDate, "MMMM YYYY")}</th>
          ${this.#drawWay("goto-nextmonth", 1)}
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

  #drawWay(name: string, months: number): TemplateResult {
    const go = () => this.refreshDelta(months);
    const press = ({ key }: KeyboardEvent) => key === "Enter" && go();
    const month = DatetimeUtil.getFormattedDatetime(this.getDeltaDate(this.currentDate, months), "MMMM");
    return html`<th class=${name} role="button" tabindex="0" aria-label=${month} @click=${go} @keydown=${press}></th>`;
  }
}

define("com.tarvonel.client.ui.components.touch.calendar.view.MonthPicker", "klor.monthpicker", MonthPicker);
