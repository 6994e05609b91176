import { html, type TemplateResult } from "lit-html";
import { type Model, type RecordView, texts } from "#toolkit/toolkit";
import { KLORButton } from "#toolkit/touch/controls/buttons";

/** A tap on the button has to land before the same touch takes the button away. */
const STAYS = 250;
const FADE = 150;

/**
 * A swipe to the left over a row puts a button into it, which fires "deleterow" (view, index, row element, record) and goes
 * with the next touch. Nothing happens where nobody listens to that.
 */
export class DeletionOffer {
  /** The row that was swiped, and the button in it. */
  #swiped?: { record: Model; button: KLORButton };

  /** `classes` are those of a swiped row and of the button in it. */
  constructor(
    private readonly view: RecordView,
    private readonly classes: { row: string; button: string },
  ) {
    view.on("itemswipe", this.#offer, this, { own: true });
  }

  /** The row with the button, if it is the one. */
  drawInto(row: TemplateResult, record: Model): TemplateResult {
    return this.#swiped?.record === record ? html`${row}${this.#swiped.button.element}` : row;
  }

  rowClassOf(record: Model): string {
    return this.#swiped?.record === record ? this.classes.row : "";
  }

  #offer(_view: unknown, _index: number, _row: HTMLElement, record: Model, event: { direction: string }): void {
    const { view } = this;
    if (event.direction !== "left" || !view.hasListener("deleterow") || this.#swiped?.record === record) return;
    this.end();
    const button = KLORButton.create({
      text: "",
      cls: this.classes.button,
      iconCls: "icon-trashcan",
      ariaLabel: texts.delete,
    });
    const swiped = { record, button };
    button.on("tap", (_button, tap: Event) => {
      tap.stopPropagation();
      const place = view.getStore()!.indexOf(swiped.record);
      view.fire("deleterow", view, place, button.element.closest(".x-row"), swiped.record);
    });
    button.element.addEventListener("click", (click) => click.stopPropagation());
    this.#swiped = swiped;
    view.draw();
    const remove = () => setTimeout(() => this.#fadeOut(button), STAYS);
    document.addEventListener("pointerdown", remove, { once: true, capture: true, signal: button.lifetime });
  }

  async #fadeOut(button: KLORButton): Promise<void> {
    await button.element.animate({ opacity: 0 }, FADE).finished.catch(() => undefined);
    if (this.#swiped?.button === button) this.end();
  }

  /** The rows have been read anew, by a sync that has ended before the tap on the button. */
  follow(): void {
    const [store, id] = [this.view.getStore(), this.#swiped?.record.identity];
    const record = id === undefined ? undefined : store?.getRange().find(({ identity }) => identity === id);
    if (this.#swiped && record) this.#swiped.record = record;
    else this.end();
  }

  end(): void {
    const button = this.#swiped?.button;
    if (!button) return;
    this.#swiped = undefined;
    button.destroy();
    this.view.draw();
  }
}
