/*
 * Gives `Picker` and `MessageBox` their common base: a panel whose defaults make it centered and
 * modal, marked with a class for styling.
 */
import { Panel, type PanelOptions } from "../controls/panel.ts";
import type { Defaults } from "../core/configurable.ts";

/** A modal panel above the screen. */
export class Sheet<Options extends PanelOptions = PanelOptions> extends Panel<Options> {
  static override readonly options: Defaults<Sheet> = { ...Panel.options, centered: true, modal: true };

  protected override __construct(): void {
    this.element.classList.add("x-sheet");
    super.__construct();
  }
}
