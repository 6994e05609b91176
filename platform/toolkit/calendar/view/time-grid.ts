/*
 * Draws the grid of a day or week from one flat list of cells, ordered by day and then by half
 * hour. The length of the list must be a multiple of 48. Leaving out a day drops its column, but
 * the other cells keep their positions in the full list as their numbers.
 */
import { html, type TemplateResult } from "lit-html";
import { DatetimeUtil } from "#lib/datetimeutils";
import { fill, type Template } from "#toolkit/toolkit";
import type { Cell } from "./cell.ts";
import { SLOTS_PER_DAY } from "./period.ts";

/** Days side by side, in rows of half an hour. */
export function drawTimes(
  cells: Cell[],
  isShown: (date: Date) => boolean,
  label: Template,
  classesOf: (cell: Cell) => string,
): TemplateResult {
  // The position of each day's first cell: 336 cells give 0, 48, 96 and so on up to 288.
  const days = Array.from({ length: cells.length / SLOTS_PER_DAY }, (_, day) => day * SLOTS_PER_DAY);
  const shown = days.filter((first) => isShown(cells[first]!.date));
  const drawSlot = (index: number) => html`<td class=${classesOf(cells[index]!)} data-cell=${index}></td>`;
  const drawRow = (_: unknown, slot: number) =>
    html`<tr><td class="time">${fill(label, { slot })}</td>${shown.map((first) => drawSlot(first + slot))}</tr>`;
  return html`<div class="calendar-times">
    <table class="day time-slot-table" role="presentation"><tbody>${Array.from({ length: SLOTS_PER_DAY }, drawRow)}</tbody></table>
  </div>`;
}

/** The label of a full hour, in the user's time format; half hours have none. */
export function hourLabel({ slot }: { slot?: unknown }): string {
  // Row 18 gives 9; row 19 gives 9.5 and so no label.
  const hour = Number(slot) / 2;
  if (!Number.isInteger(hour)) return "";
  const format = DatetimeUtil.getDefaultTimeFormat();
  if (DatetimeUtil.isFormat24HourTime(format) === 24) return `${String(hour).padStart(2, "0")}:00`;
  // A format such as "h:mm a" loses the minutes with the sign before them and becomes "h a".
  return DatetimeUtil.getFormattedDatetime(new Date(2000, 0, 1, hour), format.replace(/\W?mm/, ""));
}
