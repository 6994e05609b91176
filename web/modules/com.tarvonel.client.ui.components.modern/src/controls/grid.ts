import type { TemplateResult } from "lit-html";
import { type Defaults, define, Grid, type GridOptions, type Model, type RecordView } from "#toolkit/toolkit";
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

  readonly #deletion = new DeletionOffer(this as unknown as RecordView, {
    row: "klor-grid-row-swiped",
    button: "klor-grid-swipe-delete-button",
  });

  protected override __drawRow(record: Model): TemplateResult {
    return this.#deletion.drawInto(super.__drawRow(record), record);
  }

  protected override __rowClassesOf(record: Model): string[] {
    return [...super.__rowClassesOf(record), this.#deletion.rowClassOf(record)];
  }

  override refresh(): void {
    this.#deletion.follow();
    super.refresh();
  }

  override destroy(): void {
    this.#deletion.end();
    super.destroy();
  }
}

define("com.tarvonel.client.ui.components.modern.controls.impl.KLORGrid", "klor.grid", KLORGrid);
