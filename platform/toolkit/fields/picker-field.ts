import type { Component } from "../core/component.ts";
import type { Defaults } from "../core/configurable.ts";
import { TextField, type TextFieldOptions } from "./text-field.ts";

/** The keys that open a picker. */
const OPENING = ["Enter", " ", "ArrowDown"];

/** A field whose value is chosen, not typed. A tap opens a picker, and no on-screen keyboard. */
export class PickerField<Options extends TextFieldOptions = TextFieldOptions> extends TextField<Options> {
  static override readonly options: Defaults<PickerField> = { ...TextField.options, clearIcon: false };

  override scrollableIntoViewByFocus = false;

  protected override __createInputElement(): HTMLInputElement | HTMLTextAreaElement {
    return Object.assign(super.__createInputElement(), { readOnly: true });
  }

  override initialize(): void {
    const { __input: input, __lifetime: signal } = this;
    input.role = "combobox";
    input.ariaExpanded = "false";
    input.ariaHasPopup = "dialog";
    input.addEventListener("click", (event) => this.onFocus(event), { signal });
    this.inputElement.addEventListener(
      "click",
      ({ target }) => {
        if (target !== this.inputElement) return; // a tap on the arrow beside the input
        input.focus();
        input.click();
      },
      { signal },
    );
    input.addEventListener(
      "keydown",
      (event) => {
        if (!this.__isOpening(event.key)) return;
        event.preventDefault();
        this.onFocus(event);
      },
      { signal },
    );
    super.initialize();
  }

  protected __isOpening(key: string): boolean {
    return OPENING.includes(key);
  }

  /** Called on a tap, and on a key that opens the picker. */
  onFocus(event: Event): void {
    this.fire("focus", this, event);
    if (!this.getReadOnly() && !this.getDisabled()) this.showPicker();
  }

  /** What a tap opens, in classes that don't open it themselves. */
  getPicker?(): Component | undefined;

  showPicker(): void {
    this.getPicker?.()?.show();
  }

  /** Whether the picker is open. */
  get isChoosing(): boolean {
    return this.__input.ariaExpanded === "true";
  }

  protected __showAsOpen(isOpen: boolean): void {
    this.__input.ariaExpanded = String(isOpen);
  }

  protected override __takeTyped(): void {}

  protected override __reportTyped(): void {}
}
