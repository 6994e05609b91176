import { Grid, type GridOptions } from "#toolkit/toolkit";

/** Rows with boxes. Only a tap on its box, or a key, ticks a row; `getSelections` answers in the order of ticking. */
export class CheckGrid extends Grid {
  static override readonly options: GridOptions & Record<string, unknown> = { mode: "SIMPLE", checkColumn: true };

  /** The keyboard presses the row itself. */
  protected override isForRow(touched: HTMLElement): boolean {
    return touched.matches(".x-row") || touched.closest(".x-cell-check") !== null;
  }
}
