import { KLOR, withoutRoundingErrors } from "#lib/utils";
import type { Accessors, Defaults } from "../core/configurable.ts";
import { texts } from "../own-texts.ts";
import type { Field, Validity } from "./field.ts";
import { formatNumber, hasTooManyDigits, inLatinDigits, inOwnSigns, isNumeric, readNumber } from "./number-format.ts";
import { TextField, type TextFieldOptions } from "./text-field.ts";

export interface NumberFieldOptions extends TextFieldOptions {
  minValue?: number;
  maxValue?: number;
  /** "any" also takes decimals. */
  stepValue?: number | "any";
  /** The value of an emptied field. */
  emptyValue?: unknown;
  /** The greatest number of digits before the point; 0 for no limit. A longer number is invalid, but stays what it is. */
  len?: number;
  /** How many decimals are kept; null keeps all. */
  precision?: number | null;
}

export interface NumberField<Options extends NumberFieldOptions = NumberFieldOptions>
  extends Accessors<Omit<NumberFieldOptions, keyof TextFieldOptions>> {
  readonly __settings: Options;
}

/**
 * A number, typed in any notation that `readNumber` understands. The field keeps it as text, so that a page can tell 1.50 from
 * 1.5.
 */
export class NumberField<Options extends NumberFieldOptions = NumberFieldOptions> extends TextField<Options> {
  static override readonly options: Defaults<NumberField> = {
    ...TextField.options,
    minValue: undefined,
    maxValue: undefined,
    stepValue: undefined,
    emptyValue: "",
    len: 0,
    precision: 0,
  };

  /** Whether something has been typed since the field was entered. */
  #isTyped = false;
  /**
   * The latest digits that were refused as too many decimals. The next character may show that they belong to a thousand, as in
   * 1.234,56.
   */
  #refused = "";

  protected override __createInputElement(): HTMLInputElement | HTMLTextAreaElement {
    return Object.assign(super.__createInputElement(), { inputMode: "decimal" });
  }

  override initialize(): void {
    super.initialize();
    const { __input: input, __lifetime: signal } = this;
    input.addEventListener("beforeinput", (event) => this.#limit(event), { signal });
    input.addEventListener("compositionend", () => this.#limitSpoken(), { signal });
    input.addEventListener("blur", () => this.getIsInvalid() || this.__showValue(this.getRawValue()), { signal });
    this.element.addEventListener("keydown", (event) => this.#countByKey(event), { signal });
  }

  /** Empties a field that shows 0, so that nobody types behind the 0. It comes back if nothing is typed. */
  override handleFocus(): void {
    super.handleFocus();
    this.#isTyped = false;
    this.#refused = "";
    if (this.getValue() === 0 && !this.getReadOnly()) this.__input.value = "";
  }

  /**
   * Refuses characters that belong to no number, and more decimals than the field keeps. If they were cut off only when the
   * field is left, nobody would notice.
   */
  #limit(event: InputEvent): void {
    const { value, selectionStart: start, selectionEnd: end } = this.__input;
    const isAtEnd = start === value.length;
    const [isFirst, refused] = [!this.#isTyped, isAtEnd ? this.#refused : ""];
    this.#isTyped = true;
    this.#refused = "";
    if (!event.data || !event.cancelable) return; // something is deleted, or still being spoken

    const [left, right] = [value.slice(0, start!), value.slice(end!)];
    if (right && this.#garbles(left, event.data, right)) {
      event.preventDefault();
      return;
    }
    const written = this.#fitting(event.data);
    const fits = (piece: string) => this.#hasRoom(this.#read(left + piece + right));
    const isAnother = isFirst && isAtEnd && !fits(written); // a 4 typed behind 1.00 means 4 pieces
    const taken = isAnother ? written : ([refused + written, written].find(fits) ?? "");
    if (taken === event.data && !isAnother) return;
    event.preventDefault();
    if (isAnother) this.__input.select();
    if (taken) document.execCommand("insertText", false, taken);
    else if (isAtEnd) this.#refused = refused + written;
  }

  /**
   * Whether something typed in the middle of a number would leave no number, or move its decimal point: with a second point,
   * 1234.56 would become 123456. At the end, a second point is fine, since the first one may group thousands.
   */
  #garbles(left: string, typed: string, right: string): boolean {
    const [before, after] = [left + right, left + typed + right].map((text) => this.#read(text)) as [string, string];
    if (Number.isNaN(Number(before))) return false; // it is being corrected
    const hasSecondPoint = before.includes(".") && /[.,]/.test(inLatinDigits(typed));
    return Number.isNaN(Number(after)) || (hasSecondPoint && Number(after) !== Number(before));
  }

  /** Dictated text appears bit by bit, and can be limited only once it is complete. */
  #limitSpoken(): void {
    const { value } = this.__input;
    const taken = this.#fitting(value);
    if (taken === value) return;
    this.__input.select();
    document.execCommand("insertText", false, taken);
  }

  /** The part of a text that is a number, with as many decimals as the field keeps. */
  #fitting(text: string): string {
    const number = this.#read(text);
    if (!this.#hasRoom(number)) return inOwnSigns(this.#cut(number));
    return isNumeric(text) ? text : inOwnSigns(number);
  }

  #read(text: string): string {
    return readNumber(text, this.getPrecision());
  }

  /**
   * Whether the number fits without being cut. One that is out of range fits, too: it is invalid for now, but more digits may
   * make it valid.
   */
  #hasRoom(number: string): boolean {
    return !this.#isAllowed(number) || Number(this.#cut(number)) === Number(number);
  }

  #isAllowed(number: string): boolean {
    const [min, max] = [this.getMinValue(), this.getMaxValue()];
    const step = this.getStepValue() ?? (this.getPrecision() === 0 ? 1 : "any");
    const value = number === "" ? Number.NaN : Number(number);
    const isOnStep = step === "any" || Number.isInteger(withoutRoundingErrors((value - (min ?? 0)) / step));
    return isOnStep && value >= (min ?? -Infinity) && value <= (max ?? Infinity);
  }

  protected override __takeTyped(): void {
    const number = this.#read(this.__input.value).replace(/\.$/, "");
    this.__keepOption("value", Number.isNaN(Number(number)) ? "" : number);
    this.showClearIcon();
  }

  /** Whether the input holds no number, or one out of range, so that the field has no value yet. */
  override getIsInvalid(): boolean {
    const { value } = this.__input;
    return value !== "" && !this.getDisabled() && !this.#isAllowed(this.#read(value));
  }

  /** A number that is too long is a value, but not a valid one. */
  override isValid(): Validity {
    const verdict = super.isValid();
    const count = this.getLen();
    if (verdict.isInvalid || this.getDisabled() || !hasTooManyDigits(this.getValue(), count)) return verdict;
    const text = count === 1 ? texts.atMostOneDigit : texts.atMostDigits;
    return { ...verdict, isInvalid: true, demand: KLOR.string.substitute(text, { count }) };
  }

  #countByKey(event: KeyboardEvent): void {
    const direction = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (!direction || event.defaultPrevented || this.getReadOnly()) return;
    event.preventDefault();
    this.count(direction);
    this.__input.dispatchEvent(new Event("input", { bubbles: true })); // as after typing, so that pages store it
  }

  /** Adds a number of steps, within the limits. Also brings back a typed number that is out of range. */
  count(steps: number): void {
    const sum = Number(this.getValue() ?? 0) + steps * (Number(this.getStepValue()) || 1);
    if (this.getIsInvalid()) this.__input.value = ""; // nobody is correcting it any more
    this.setValue(Math.min(Math.max(sum, this.getMinValue() ?? -Infinity), this.getMaxValue() ?? Infinity));
  }

  /** Shows all decimals, unless somebody is typing. A disabled field shows its number like a read-only one. */
  protected override __showValue(value: unknown): void {
    const number = this.getValue();
    const isEdited = document.activeElement === this.__input;
    if (this.getDisabled()) super.__showValue(this.getReadOnlyValue(number));
    else if (isEdited || typeof number !== "number") super.__showValue(inOwnSigns(textOf(value)));
    else super.__showValue(inOwnSigns(number.toFixed(this.#decimalsOf(value))));
  }

  protected override updateDisabled(disabled: boolean): void {
    super.updateDisabled(disabled);
    this.__showValue(this.getRawValue());
  }

  getRawValue(): unknown {
    return this.readOption("value");
  }

  override getValue(): unknown {
    const raw = this.getRawValue();
    if (raw === "" || raw === null || raw === undefined) return undefined;
    const number = Number(raw);
    return Number.isNaN(number) ? undefined : number;
  }

  /** Does nothing while the input holds an invalid number, which the technician may still be correcting. */
  override setValue(value: unknown): void {
    if (this.getIsInvalid() || textOf(this.getRawValue()) === textOf(value) || this.#isBeingTyped(value)) return;
    super.setValue(value);
  }

  /** Whether somebody is typing this very number: a page that writes its values back must not turn a half-typed 0.0 into 0. */
  #isBeingTyped(value: unknown): boolean {
    const isNumber = value !== "" && value !== null && value !== undefined;
    return isNumber && document.activeElement === this.__input && Number(value) === this.getValue();
  }

  /**
   * A text that isn't a number, perhaps scanned by mistake, changes nothing. NaN, as from a formula without a result, empties
   * the field.
   */
  protected applyValue(value: unknown, old: unknown): unknown {
    if (Number.isNaN(value)) return this.getEmptyValue();
    if (!value) return value;
    return Number.isNaN(Number(value)) ? old : this.__fixValue(value);
  }

  override __fixValue(value: unknown): unknown {
    if (this.getIsInvalid()) return value;
    if (value === "" || value === null || value === undefined) return this.getEmptyValue();
    if (this.getReadOnly() || this.getDisabled()) return value; // nobody is typing, and the number is rounded when it is shown
    return this.#cut(value);
  }

  /** Cuts off the decimals that the field doesn't keep. */
  #cut(value: unknown): string {
    const [before = "", decimals] = plainNotation(value).split(".");
    const whole = before.replace(/^[-+]?$/, "$&0");
    const precision = this.getPrecision() ?? decimals?.length;
    if (decimals === undefined || precision === 0) return whole;
    return `${whole}.${decimals.slice(0, precision)}`;
  }

  #decimalsOf(value: unknown): number {
    return this.getPrecision() ?? plainNotation(value).split(".")[1]?.length ?? 0;
  }

  override onChange(field: Field, _value: unknown, start?: unknown): void {
    super.onChange(field, this.getRawValue(), start);
  }

  /** Also clears a text that isn't a number. */
  override doClearIconTap(): void {
    this.__input.value = "";
    super.doClearIconTap();
  }

  override getReadOnlyValue(value: unknown): unknown {
    return formatNumber(value, this.#decimalsOf(value));
  }
}

function textOf(value: unknown): string {
  return String(value ?? "");
}

/**
 * Writes a number without an exponent or rounding errors: cutting digits must not turn 5.5e-17 into 5.5, or 28.999999999999996
 * into 28.99.
 */
function plainNotation(value: unknown): string {
  const text = String(typeof value === "number" ? withoutRoundingErrors(value) : value);
  if (!/e/i.test(text)) return text;
  return Number(text).toLocaleString("en", { useGrouping: false, maximumFractionDigits: 20 });
}
