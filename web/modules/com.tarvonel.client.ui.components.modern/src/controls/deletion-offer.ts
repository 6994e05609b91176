import { KLORButton } from "#toolkit/shared/controls/buttons";
import { type Model, type RecordView, type RowAddition, texts } from "#toolkit/toolkit";

/** Milliseconds. The touch that taps the button also removes it, but only after the tap. */
const STAYS = 250;
const FADE = 150;

/**
 * Shows a button in a row that is swiped to the left. The button fires "deleterow" (view, index, row element, record), and
 * disappears with the next touch. Without a listener for "deleterow", a swipe does nothing.
 */
export class DeletionOffer implements RowAddition {
  /** The row that was swiped, and the button in it. */
  #swiped?: { record: Model; button: KLORButton };

  /** `classes` are those of a swiped row and of the button in it. */
  constructor(
    private readonly view: RecordView,
    private readonly classes: { row: string; button: string },
  ) {
    view.on("itemswipe", this.#offer, this, { own: true });
    view.__lifetime.addEventListener("abort", () => this.#end());
  }

  elementFor(record: Model): HTMLElement | undefined {
    return this.#swiped?.record === record ? this.#swiped.button.element : undefined;
  }

  rowClassOf(record: Model): string {
    return this.#swiped?.record === record ? this.classes.row : "";
  }

  #offer(_view: unknown, _index: number, _row: HTMLElement, record: Model, event: { direction: string }): void {
    const { view } = this;
    if (event.direction !== "left" || !view.hasListener("deleterow") || this.#swiped?.record === record) return;
    this.#end();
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
    view.__draw();
    const remove = () => setTimeout(() => this.#fadeOut(button), STAYS);
    document.addEventListener("pointerdown", remove, { once: true, capture: true, signal: button.__lifetime });
  }

  async #fadeOut(button: KLORButton): Promise<void> {
    await button.element.animate({ opacity: 0 }, FADE).finished.catch(() => undefined);
    if (this.#swiped?.button === button) this.#end();
  }

  /** Keeps the button with its record when a sync replaces the records before the button is tapped. */
  follow(): void {
    const [store, id] = [this.view.getStore(), this.#swiped?.record.__identity];
    const record = id === undefined ? undefined : store?.getRange().find(({ __identity: identity }) => identity === id);
    if (this.#swiped && record) this.#swiped.record = record;
    else this.#end();
  }

  #end(): void {
    const button = this.#swiped?.button;
    if (!button) return;
    this.#swiped = undefined;
    button.destroy();
    this.view.__draw();
  }
}
