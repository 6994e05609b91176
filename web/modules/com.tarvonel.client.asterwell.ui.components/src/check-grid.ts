import { type Defaults, Grid } from "#toolkit/toolkit";

/**
 * Rows with checkboxes. Only a tap on its box, or a key, ticks a row. `getSelections` returns the rows in the order in which
 * they were ticked.
 */
export class CheckGrid extends Grid {
  static override readonly options: Defaults<CheckGrid> = { ...Grid.options, mode: "SIMPLE", checkColumn: true };

  /** A key press clicks the row itself, and so does a tap beside a text. Only a tap has a click count. */
  protected override __isForRow(touched: HTMLElement, { detail: taps }: MouseEvent): boolean {
    return taps === 0 || touched.closest(".x-cell-check") !== null;
  }
}
