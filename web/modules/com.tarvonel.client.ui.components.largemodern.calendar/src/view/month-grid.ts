/*
 * Draws a month as a table from a flat list of cells, seven to a row, with the weekday names taken
 * from the first seven.
 */
import { html, type TemplateResult } from "lit-html";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { Cell } from "./cell.ts";

/** The days of a month, a row for each week. */
export function drawMonth(cells: Cell[], classesOf: (cell: Cell) => string): TemplateResult {
  // The index of each week's first cell: 35 cells give 0, 7, 14, 21 and 28.
  const weeks = Array.from({ length: cells.length / 7 }, (_, week) => week * 7);
  // `index` counts through the whole month: the fourth day of the third row is 14 + 3 = 17.
  const drawDay = (cell: Cell, index: number) => html`<td
    class=${classesOf(cell)}
    data-cell=${index}
    ?data-other-month=${cell.prevMonth || cell.nextMonth}
    ><span class="dpxevent-month-date">${cell.date.getDate()}</span></td
  >`;
  return html`<table class="dpxevent-month-table" style="--weeks: ${weeks.length}">
    <thead>
      <tr>${cells.slice(0, 7).map(({ date }) => html`<th>${DatetimeUtil.getFormattedDatetime(date, "ddd")}</th>`)}</tr>
    </thead>
    <tbody>
      ${weeks.map((first) => html`<tr>${cells.slice(first, first + 7).map((cell, day) => drawDay(cell, first + day))}</tr>`)}
    </tbody>
  </table>`;
}
