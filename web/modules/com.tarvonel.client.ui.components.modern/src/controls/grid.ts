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

  protected override initialize(): void {
    super.initialize();
    this.on("itemswipe", this.#offerDeletion, this, { own: true });
  }

  #offerDeletion(_grid: this, index: number, row: HTMLElement, record: Model, event: { direction: string }): void {
    if (event.direction !== "left" || !this.hasListener("deleterow") || row.classList.contains(SWIPED)) return;
    const button = KLORButton.create({
      text: "",
      cls: DELETE_BUTTON,
      iconCls: "icon-trashcan",
      ariaLabel: texts.delete,
    });
    button.on("tap", (_button, tap: Event) => {
      tap.stopPropagation();
      this.fire("deleterow", this, index, row, record);
    });
    button.element.addEventListener("click", (click) => click.stopPropagation());
    row.append(button.element);
    row.classList.add(SWIPED);

    const remove = async () => {
      await button.element.animate({ opacity: 0 }, FADE).finished.catch(() => undefined);
      button.destroy();
      row.classList.remove(SWIPED);
    };
    const { lifetime: signal } = this;
    document.addEventListener("pointerdown", () => setTimeout(remove, STAYS), { once: true, capture: true, signal });
    signal.addEventListener("abort", () => button.destroy(), { once: true });
  }
}

define("com.tarvonel.client.ui.components.modern.controls.impl.KLORGrid", "klor.grid", KLORGrid);
