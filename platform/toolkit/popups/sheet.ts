import { Panel, type PanelOptions } from "../controls/panel.ts";

/** A modal panel above the screen. */
export class Sheet<Options extends PanelOptions = PanelOptions> extends Panel<Options> {
  static override readonly options: PanelOptions & Record<string, unknown> = { centered: true, modal: true };

  protected override construct(): void {
    this.element.classList.add("x-sheet");
    super.construct();
    if (this.getTitle()) this.element.ariaLabel = this.getHeader().element.textContent;
  }
}
