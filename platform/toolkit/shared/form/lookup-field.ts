import type { Defaults, TextFieldOptions } from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";
import { KLORTextField, linkTo } from "./text-fields.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.lookup": typeof KLORLookupField;
  }
}

/** A reference to another record: its id and its name. */
export interface Reference {
  key: unknown;
  value: unknown;
}

export interface LookupOptions extends TextFieldOptions {
  fullValue?: Reference;
}

/** Shows the name of another record. A tap fires "ontap" (field, reference); the screen then opens a search, or the record. */
export class KLORLookupField extends KLORTextField<LookupOptions> {
  static override readonly options: Defaults<KLORLookupField> = {
    ...KLORTextField.options,
    enableBarcode: false,
    cls: "klor-lookup klor-lookup-icon",
    fullValue: undefined,
  };

  override __allowHtmlValue = true;
  #savedReference?: Reference;

  override initialize(): void {
    const { __input: input, __lifetime: signal } = this;
    input.readOnly = true;
    super.initialize();
    input.role = "combobox"; // a screen reader would call an input that takes no typing read-only
    input.ariaExpanded = "false";
    input.ariaHasPopup = "dialog";
    this.__bodyElement.addEventListener("click", (event) => this.#tap(event), { signal });
    input.addEventListener("keydown", (event) => ["Enter", " "].includes(event.key) && this.#tap(event), { signal });
  }

  #tap(event: Event): void {
    if (this.getDisabled() || (event.target as HTMLElement).closest(".x-clear-icon")) return;
    event.preventDefault();
    this.fire("ontap", this, this.getValueHandler());
  }

  getValueHandler(): Reference | undefined {
    return this.readOption("fullValue") as Reference | undefined;
  }

  /** Takes a reference, or a text that is both its id and its name. */
  setValueHandler(value: unknown): void {
    this.emptyReadonlyTag = this.__emptyReadonlyTag;
    const isReference = value !== null && typeof value === "object";
    this.writeOption("fullValue", isReference ? value : { key: value, value });
    this.setValue(isReference ? (value as Reference).value : value);
    if (!value) this.updateReadOnlyValue(this, "");
  }

  override saveCurrentValue(): void {
    this.#savedReference = this.getValueHandler();
    super.saveCurrentValue();
  }

  override restoreCurrentValue(): void {
    super.restoreCurrentValue();
    this.setValueHandler(this.#savedReference);
    this.#savedReference = undefined;
  }

  override doClearIconTap(): void {
    this.setValueHandler("");
  }

  override getReadOnlyValue(value: unknown): string {
    return linkTo(value);
  }
}

shareWidget("controls.form.KLORLookupField", "klor.field.lookup", KLORLookupField);
