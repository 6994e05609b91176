import { html, type TemplateResult } from "lit-html";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { Cell } from "./cell.ts";

/** The days of a month, with a row for each week. The Tab key reaches one day, the arrow keys lead to the others. */
export function drawMonth(cells: Cell[], reachable: number, classesOf: (cell: Cell) => string): TemplateResult {
  const weeks = Array.from({ length: cells.length / 7 }, (_, week) => week * 7);
  const drawDay = (cell: Cell, index: number) => html`<td
    class=${classesOf(cell)}
    data-cell=${index}
    tabindex=${index === reachable ? 0 : -1}
    ?data-other-month=${cell.prevMonth || cell.nextMonth}
    ><span class="dpxevent-month-date">${cell.date.getDate()}</span></td
  >`;
  return html`<table class="dpxevent-month-table">
    <thead>
      <tr>${cells.slice(0, 7).map(({ date }) => html`<th>${DatetimeUtil.getFormattedDatetime(date, "ddd")}</th>`)}</tr>
    </thead>
    <tbody>
      ${weeks.map((first) => html`<tr>${cells.slice(first, first + 7).map((cell, day) => drawDay(cell, first + day))}</tr>`)}
    </tbody>
  </table>`;
}

const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 };

/** Moves the focus to another day. Returns false at the end of the month, where the key leads to another month. */
export function moveToDay(day: HTMLElement, key: string): boolean {
  const table = day.closest("table")!;
  const next = table.querySelector<HTMLElement>(`[data-cell="${Number(day.dataset["cell"]) + (STEPS[key] ?? NaN)}"]`);
  if (!next) return false;
  day.tabIndex = -1;
  next.tabIndex = 0;
  next.focus();
  return true;
}
