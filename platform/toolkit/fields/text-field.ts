import { Event as ApplicationEvent } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Accessors, Defaults } from "../core/configurable.ts";
import { texts } from "../own-texts.ts";
import { Field, type FieldOptions, type Validity } from "./field.ts";

export interface TextFieldOptions extends FieldOptions {
  placeHolder?: string;
  /** null for no limit. */
  maxLength?: number | null;
  clearIcon?: boolean;
  inputType?: string;
  autoCapitalize?: boolean;
  /** Reports a change after every key, not only when the field is left. */
  changeOnKey?: boolean;
  /** Corrects every value. */
  reformat?: (value: unknown) => unknown;
  enableBarcode?: boolean;
  /** Shows the scan button even while the field isn't in use. */
  alwaysShowBarcode?: boolean;
  barcodeHandler?: (field: TextField, value: string) => void;
  /** Adds a scanned code on a new line after the old text. */
  isBarCodeAppendEnabled?: boolean;
}

/** A text of up to this many letters fits into every field. */
const SHORT = 15;

type Icon = "x-clear-icon" | "klor-barcode-icon";

/** A text that can be typed, scanned, cleared and brought back. */
export interface TextField<Options extends TextFieldOptions = TextFieldOptions>
  extends Accessors<Omit<TextFieldOptions, keyof FieldOptions | "maxLength" | "isBarCodeAppendEnabled">> {
  readonly __settings: Options;
}
export class TextField<Options extends TextFieldOptions = TextFieldOptions> extends Field<Options> {
  static override readonly options: Defaults<TextField> = {
    ...Field.options,
    inputType: "text",
    placeHolder: undefined,
    maxLength: undefined,
    clearIcon: true,
    autoCapitalize: true,
    changeOnKey: false,
    reformat: undefined,
    enableBarcode: false,
    alwaysShowBarcode: true,
    barcodeHandler: undefined,
  };

  /** Whether a field with an error also gets the focus when it is brought into view. Fields that would open a picker don't. */
  scrollableIntoViewByFocus = true;
  isBarCodeAppendEnabled = false;
  #saved: { value: unknown } | undefined;
  #startValue: unknown;
  /** The value that was reported last. */
  #told: unknown;
  #whole?: HTMLTextAreaElement;

  protected __createInput(): HTMLElement {
    const row = document.createElement("div");
    row.className = "x-input";
    const input = this.__createInputElement();
    // "off" wouldn't keep browsers from offering the technician's own address for the customer's
    input.setAttribute("autocomplete", "none");
    row.append(input, Object.assign(document.createElement("div"), { className: "x-input-mask", hidden: true }));
    row.append(iconButton("x-clear-icon", texts.clear), iconButton("klor-barcode-icon", texts.scan));
    return row;
  }

  protected __createInputElement(): HTMLInputElement | HTMLTextAreaElement {
    return document.createElement("input");
  }

  get __input(): HTMLInputElement {
    return this.inputElement.firstElementChild as HTMLInputElement;
  }

  override get focusElement(): HTMLElement {
    return this.__input;
  }

  protected __icon(name: Icon): HTMLButtonElement {
    return this.inputElement.querySelector(`:scope > .${name}`)!;
  }

  override initialize(): void {
    const { __input: input, __lifetime: signal } = this;
    input.addEventListener("focus", () => this.handleFocus(), { signal });
    input.addEventListener("blur", (event) => this.#handleBlur(event), { signal });
    input.addEventListener("input", () => this.#handleInput(), { signal });
    input.addEventListener("change", () => this.__reportTyped(), { signal });
    input.addEventListener("keyup", (event) => this.#handleKey(event), { signal });
    this.__icon("x-clear-icon").addEventListener("click", (event) => this.onClearIconTap(event), { signal });
    // the tab key passes the buttons: somebody who types, presses Tab and types on must not clear the text
    for (const button of this.inputElement.querySelectorAll("button")) button.tabIndex = -1;
    if (input.readOnly) input.addEventListener("keydown", (event) => this.#clearByKey(event), { signal });
    super.initialize();
    this.initBarcode();
    this.showClearIcon();
  }

  handleFocus(): void {
    this.#startValue = this.getValue();
    this.#told = this.#startValue;
    this.showBarcode?.();
    this.fire("focus", this);
  }

  /**
   * Reports a change that the browser misses: it fires no "change" if the typed text is the one from before the page changed
   * it.
   */
  #handleBlur(event: FocusEvent): void {
    if (this.getValue() !== this.#told) this.__reportTyped();
    this.fire("blur", this, event);
    this.fire("inputblur", this);
  }

  /** Takes the text on "input", and not on keys, since text is also pasted, dictated or completed. */
  #handleInput(): void {
    this.__takeTyped();
    if (this.getChangeOnKey()) this.onChange(this as unknown as Field, this.getValue());
  }

  #handleKey(event: KeyboardEvent): void {
    this.fire("keyup", this, event);
    if (event.key === "Enter") this.fire("action", this, event);
  }

  /** Takes what is typed as the value at once, so that nothing is lost if the field is never left. */
  protected __takeTyped(): void {
    this.__keepOption("value", this.__input.value);
    this.showClearIcon();
  }

  protected __reportTyped(): void {
    this.onChange(this as unknown as Field, this.getValue(), this.#startValue);
  }

  protected __showValue(value: unknown): void {
    this.__input.value = String(value ?? "");
    this.showClearIcon();
    this.#showWhole();
  }

  /** Shows a long text on several lines while the field is disabled: nobody can scroll along a disabled input. */
  #showWhole(): void {
    const { __input: input } = this;
    const isCut = this.getDisabled() && input.value.length > SHORT && input.type === "text";
    if (!isCut) {
      this.#whole?.remove();
      return;
    }
    this.#whole ??= Object.assign(document.createElement("textarea"), { className: "x-whole", rows: 1 });
    this.#whole.value = input.value;
    input.after(this.#whole);
  }

  override onChange(field: Field, value: unknown, start?: unknown): void {
    const fixed = this.__fixValue(value);
    if (fixed !== value) {
      this.__keepOption("value", fixed);
      this.__showValue(this.getValue());
    }
    this.#told = this.getValue();
    super.onChange(field, fixed, start);
  }

  /** Corrects every value in the fields of a derived class. */
  reformat?(value: unknown): unknown;

  __fixValue(value: unknown): unknown {
    return this.reformat?.(value) ?? this.getReformat()?.(value) ?? value;
  }

  protected updatePlaceHolder(text: string): void {
    this.__input.placeholder = text ?? "";
  }

  protected updateInputType(type: string): void {
    this.__input.type = type;
  }

  protected updateAutoCapitalize(isOn: boolean): void {
    this.__input.autocapitalize = isOn ? "sentences" : "none";
  }

  getMaxLength(): number | null | undefined {
    return this.readOption("maxLength") as number | null | undefined;
  }

  /** `undefined` keeps the limit; null and 0 remove it. */
  setMaxLength(maxLength?: number | null): void {
    if (maxLength !== undefined) this.writeOption("maxLength", maxLength);
  }

  protected applyMaxLength(maxLength: unknown): number | null {
    if (maxLength !== null && typeof maxLength !== "number") {
      throw new TypeError(`setMaxLength of a text field takes a number, and "${maxLength}" is not a number`);
    }
    return maxLength;
  }

  protected updateMaxLength(maxLength: number | null): void {
    if (maxLength) this.__input.maxLength = maxLength;
    else this.__input.removeAttribute("maxlength");
  }

  /** Nobody can type more than a record takes, but a code that was scanned may be longer. */
  override getIsInvalid(): boolean {
    const maxLength = this.getMaxLength();
    return Boolean(maxLength) && String(this.getStored() ?? "").length > maxLength!;
  }

  /** How a valid value is written, for fields that take only one kind of text. */
  protected get __example(): string {
    return "";
  }

  override isValid(): Validity {
    const verdict = super.isValid();
    const { __example: example } = this;
    if (!verdict.isInvalid || !example) return verdict;
    return { ...verdict, demand: KLOR.string.substitute(texts.writeLike, { example }) };
  }

  override scrollIntoView(): void {
    super.scrollIntoView();
    if (this.scrollableIntoViewByFocus) this.focus();
  }

  /** The first tap clears, a second one brings back what was there. A listener before "clearicontap" can refuse. */
  onClearIconTap(event: Event): void {
    this.fireAction("clearicontap", [this, this.__input, event], () => this.doClearIconTapWrap());
    this.element.dispatchEvent(new Event("change", { bubbles: true })); // as after typing, so that pages notice it
  }

  /** Makes Delete, Backspace and Ctrl+Z work as in a text, for fields whose value is only chosen. */
  #clearByKey(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey } = event;
    const isClearing = (key === "Delete" || key === "Backspace") && this.__input.value !== "";
    const isUndoing = key === "z" && (ctrlKey || metaKey) && this.#saved !== undefined;
    const icon = this.__icon("x-clear-icon");
    if (!(isClearing || isUndoing) || icon.hidden) return;
    event.preventDefault(); // otherwise the browser would undo the typing in another field
    icon.click();
  }

  doClearIconTapWrap(): false | undefined {
    if (this.#saved) {
      this.restoreCurrentValue();
      this.hideUndoIcon();
      this.showClearIcon();
      return false;
    }
    this.saveCurrentValue();
    this.doClearIconTap();
    this.showUndoIcon();
    return undefined;
  }

  saveCurrentValue(): void {
    this.#saved = { value: this.getValue() };
  }

  restoreCurrentValue(): void {
    const saved = this.#saved;
    this.#saved = undefined;
    if (saved) this.setValue(saved.value);
  }

  doClearIconTap(): void {
    this.setValue("");
  }

  showUndoIcon(): void {
    this.addCls("klor-field-show-undo");
    this.__icon("x-clear-icon").hidden = false;
    this.__icon("x-clear-icon").ariaLabel = texts.undo;
  }

  /** Ends the offer to undo. */
  hideUndoIcon(): void {
    this.#saved = undefined;
    this.removeCls("klor-field-show-undo");
    this.__icon("x-clear-icon").ariaLabel = texts.clear;
  }

  /** Shows the button to clear the field if there is something to clear or to bring back. */
  showClearIcon(): void {
    const hasText = this.__input.value !== "";
    if (hasText && this.#saved) this.hideUndoIcon();
    const isOffered = this.getClearIcon() && !this.getDisabled() && (hasText || this.#saved !== undefined);
    this.__icon("x-clear-icon").hidden = !isOffered;
  }

  protected override updateDisabled(disabled: boolean): void {
    super.updateDisabled(disabled);
    this.showClearIcon();
    this.#showWhole();
  }

  showBarcode?(): void;
  hideBarcode?(): void;
  scanBarcode?(): void;

  /** Gives fields that accept scans a scan button and the three methods above. */
  initBarcode(): void {
    const icon = this.__icon("klor-barcode-icon");
    icon.hidden = true;
    if (!this.getEnableBarcode()) return;
    this.showBarcode = () => {
      if (this.getReadOnly() || this.getDisabled()) return;
      this.addCls("klor-field-scannable-active");
      icon.hidden = false;
    };
    this.hideBarcode = () => {
      if (this.getAlwaysShowBarcode()) return;
      icon.hidden = true;
      this.removeCls("klor-field-scannable-active");
    };
    this.scanBarcode = () => {
      const request = { context: this, onSuccess: this.#takeScanned };
      KLOR.getCurrentApplication()?.triggerEvent(new ApplicationEvent("DPXDELIVERY.SCAN_BARCODE", this, { request }));
    };
    this.addCls("klor-field-scannable");
    icon.addEventListener("click", () => this.scanBarcode?.(), { signal: this.__lifetime });
    // the button stays when the focus moves from the text to it
    const leave = ({ relatedTarget }: FocusEvent) => {
      if (!this.element.contains(relatedTarget as Node | null)) this.hideBarcode?.();
    };
    this.element.addEventListener("focusout", leave, { signal: this.__lifetime });
    if (this.getAlwaysShowBarcode()) this.showBarcode();
  }

  /** Keeps the value if nothing was read. */
  #takeScanned(scanned: string): void {
    const current = this.getValue() as string;
    const appends = this.isBarCodeAppendEnabled && typeof current === "string" && current !== "";
    const value = appends && scanned ? `${current}\n${scanned}` : scanned || current;
    if (scanned) {
      this.setValue(value);
      this.element.dispatchEvent(new Event("input", { bubbles: true })); // as after typing, so that pages store it
    }
    this.getBarcodeHandler()?.(this, value);
  }
}

function iconButton(name: Icon, label: string): HTMLButtonElement {
  const button = Object.assign(document.createElement("button"), { type: "button", className: name });
  button.ariaLabel = label;
  return button;
}
