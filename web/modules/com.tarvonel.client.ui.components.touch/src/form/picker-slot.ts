import { isWriting, TypeAhead } from "#toolkit/core/type-ahead";
import { addStyles } from "#toolkit/theme/styles";
import { Component, type ComponentOptions } from "#toolkit/toolkit";
import rolling from "./picker-slot.css?inline";

addStyles(rolling);

export interface PickerSlotOptions extends ComponentOptions {
  title: string;
  /** Without it, the title is only for screen readers. */
  hasTitle?: boolean;
  /** The text of a value. */
  textOf: (value: number) => string;
  /** Called on a tap on the title, for slots with too many values to roll through. */
  goFar?: () => void;
}

/** The number of values by which each key rolls the slot. */
const STEPS: Record<string, number> = {
  ArrowUp: -1,
  ArrowDown: 1,
  PageUp: -5,
  PageDown: 5,
  Home: -Infinity,
  End: Infinity,
};

/** Values that roll past a window; the one in its middle is chosen. Fires "slotpick" (slot, value). */
export class PickerSlot extends Component<PickerSlotOptions> {
  readonly #window = Object.assign(document.createElement("div"), { className: "x-picker-values", tabIndex: 0 });
  readonly #typeAhead = new TypeAhead();
  #values: number[] = [];
  #position = -1;

  protected override __construct(): void {
    const { title, hasTitle = true } = this.__settings;
    this.element.classList.add("x-picker-slot");
    if (hasTitle) this.element.append(this.#createTitle());
    this.element.append(this.#window);
    this.#window.role = "listbox";
    this.#window.ariaLabel = title;
    super.__construct();
  }

  #createTitle(): HTMLElement {
    const { title, goFar } = this.__settings;
    const name = { className: "x-picker-title", textContent: title };
    if (!goFar) return Object.assign(document.createElement("div"), name);
    const way = Object.assign(document.createElement("button"), name, { type: "button" });
    way.classList.add("goto-month");
    way.addEventListener("click", goFar, { signal: this.__lifetime });
    this.#window.autofocus = true; // otherwise the title would get the focus first
    return way;
  }

  override initialize(): void {
    super.initialize();
    const { __lifetime: signal } = this;
    this.#window.addEventListener("scroll", () => this.#followScroll(), { signal });
    this.#window.addEventListener("click", (event) => this.#roll(this.#rows.indexOf(event.target as Element)), {
      signal,
    });
    this.#window.addEventListener("keydown", (event) => this.#rollByKey(event), { signal });
  }

  get #rows(): Element[] {
    return [...this.#window.children];
  }

  /** Sets the values and the chosen one, without events. */
  __take(values: number[], chosen: number): void {
    const isSame = values.join() === this.#values.join();
    if (isSame && values[this.#position] === chosen) return; // it may still be rolling
    if (!isSame) this.#window.replaceChildren(...values.map((value) => this.#createRow(value)));
    this.#values = values;
    this.#mark(values.indexOf(chosen));
    this.__center();
  }

  #createRow(value: number): HTMLElement {
    const row = Object.assign(document.createElement("div"), { className: "x-picker-value" });
    row.role = "option";
    row.textContent = this.__settings.textOf(value);
    return row;
  }

  /** Scrolls to the chosen value again: a slot that was off the screen has lost its scroll position. */
  __center(): void {
    this.#window.scrollTop = this.#position * this.#rowHeight;
  }

  get #rowHeight(): number {
    return (this.#window.firstElementChild as HTMLElement).offsetHeight;
  }

  #followScroll(): void {
    if (this.#rowHeight > 0) this.#pick(Math.round(this.#window.scrollTop / this.#rowHeight));
  }

  #rollByKey(event: KeyboardEvent): void {
    const step = STEPS[event.key];
    if (step !== undefined) {
      event.preventDefault();
      this.#roll(Math.min(Math.max(this.#position + step, 0), this.#values.length - 1));
    } else if (isWriting(event)) {
      const texts = this.#values.map(this.__settings.textOf);
      this.#roll(this.#typeAhead.find(event, texts, this.#position) ?? -1);
    }
  }

  /** Rolls to a value without animation: somebody who taps a value and then Done at once must not get a value in between. */
  #roll(position: number): void {
    if (!(position in this.#values)) return;
    this.#pick(position);
    this.__center();
  }

  #pick(position: number): void {
    if (position === this.#position || !(position in this.#values)) return;
    this.#mark(position);
    this.fire("slotpick", this, this.#values[position]);
  }

  #mark(position: number): void {
    const old = this.#window.querySelector("[aria-selected]");
    for (const name of ["aria-selected", "id"]) old?.removeAttribute(name);
    this.#position = position;
    const row = this.#window.children[position]!;
    row.ariaSelected = "true";
    row.id = `${this.getId()}-chosen`;
    this.#window.setAttribute("aria-activedescendant", row.id);
  }
}
