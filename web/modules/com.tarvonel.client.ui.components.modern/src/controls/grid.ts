import { html, type TemplateResult } from "lit-html";
import { define, Grid, type GridOptions, type Model, texts } from "#toolkit/toolkit";
import { KLORButton } from "./buttons.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.grid": typeof KLORGrid;
  }
}

const DELETE_BUTTON = "klor-grid-swipe-delete-button";
const SWIPED = "klor-grid-row-swiped";
/** A tap on the button has to land before the same touch takes the button away. */
const STAYS = 250;
const FADE = 150;

/**
 * Records in columns. Where somebody listens to "deleterow" (grid, index, row element, record), a swipe to the left over a
 * row offers to delete it.
 */
export class KLORGrid<Options extends GridOptions = GridOptions> extends Grid<Options> {
  static override readonly options: GridOptions & Record<string, unknown> = { ui: "klor-default" };

  /** The row that was swiped, and the button in it. */
  #swiped?: { record: Model; button: KLORButton };

  protected override initialize(): void {
    super.initialize();
    this.on("itemswipe", this.#offerDeletion, this, { own: true });
  }

  protected override drawRow(record: Model): TemplateResult {
    const row = super.drawRow(record);
    return this.#swiped?.record === record ? html`${row}${this.#swiped.button.element}` : row;
  }

  protected override rowClassesOf(record: Model): string[] {
    return [...super.rowClassesOf(record), this.#swiped?.record === record ? SWIPED : ""];
  }

  override refresh(): void {
    this.#endOffer();
    super.refresh();
  }

  #offerDeletion(_grid: this, _index: number, _row: HTMLElement, record: Model, event: { direction: string }): void {
    if (event.direction !== "left" || !this.hasListener("deleterow") || this.#swiped?.record === record) return;
    this.#endOffer();
    const button = KLORButton.create({
      text: "",
      cls: DELETE_BUTTON,
      iconCls: "icon-trashcan",
      ariaLabel: texts.delete,
    });
    button.on("tap", (_button, tap: Event) => {
      tap.stopPropagation();
      this.fire("deleterow", this, this.getStore()!.indexOf(record), button.element.closest(".x-row"), record);
    });
    button.element.addEventListener("click", (click) => click.stopPropagation());
    this.#swiped = { record, button };
    this.draw();
    const remove = () => setTimeout(() => this.#fadeOut(button), STAYS);
    document.addEventListener("pointerdown", remove, { once: true, capture: true, signal: button.lifetime });
  }

  async #fadeOut(button: KLORButton): Promise<void> {
    await button.element.animate({ opacity: 0 }, FADE).finished.catch(() => undefined);
    if (this.#swiped?.button === button) this.#endOffer();
  }

  #endOffer(): void {
    const button = this.#swiped?.button;
    if (!button) return;
    this.#swiped = undefined;
    button.destroy();
    this.draw();
  }

  override destroy(): void {
    this.#swiped?.button.destroy();
    super.destroy();
  }
}

define("com.tarvonel.client.ui.components.modern.controls.impl.KLORGrid", "klor.grid", KLORGrid);
