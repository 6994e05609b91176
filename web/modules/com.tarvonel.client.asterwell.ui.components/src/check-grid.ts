import { Grid, type GridOptions } from "#toolkit/toolkit";

/** Rows with boxes. Only a tap on its box, or a key, ticks a row; `getSelections` answers in the order of ticking. */
export class CheckGrid extends Grid {
  static override readonly options: GridOptions & Record<string, unknown> = { mode: "SIMPLE", checkColumn: true };

  /** A key presses the row itself, and so does a finger beside a text. */
  protected override isForRow(touched: HTMLElement, { detail: taps }: MouseEvent): boolean {
    return taps === 0 || touched.closest(".x-cell-check") !== null;
  }
}
