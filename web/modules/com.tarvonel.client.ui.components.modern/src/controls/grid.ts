import { type Defaults, define, Grid, type GridOptions, type RecordView } from "#toolkit/toolkit";
import { DeletionOffer } from "./deletion-offer.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.grid": typeof KLORGrid;
  }
}

/**
 * Records in columns. If there is a listener for "deleterow" (grid, index, row element, record), a swipe to the left over a row
 * offers to delete it.
 */
export class KLORGrid<Options extends GridOptions = GridOptions> extends Grid<Options> {
  static override readonly options: Defaults<KLORGrid> = { ...Grid.options, ui: "klor-default" };

  protected override readonly __addition = new DeletionOffer(this as unknown as RecordView, {
    row: "klor-grid-row-swiped",
    button: "klor-grid-swipe-delete-button",
  });
}

define("com.tarvonel.client.ui.components.modern.controls.impl.KLORGrid", "klor.grid", KLORGrid);
