import { withoutRoundingErrors } from "#lib/utils";
import type { Accessors } from "../core/configurable.ts";
import type { Field } from "./field.ts";
import { formatNumber, inLatinDigits, numberFormat, readNumber } from "./number-format.ts";
import { TextField, type TextFieldOptions } from "./text-field.ts";

export interface NumberFieldOptions extends TextFieldOptions {
  minValue?: number;
  maxValue?: number;
  /** "any" also takes decimals. */
  stepValue?: number | "any";
  /** What an emptied field holds. */
  emptyValue?: unknown;
  /** The greatest number of digits before the point; 0 for no limit. */
  len?: number;
  /** How many decimals are kept; null keeps all. */
  precision?: number | null;
}

export interface NumberField<Options extends NumberFieldOptions = NumberFieldOptions>
  extends Accessors<Omit<NumberFieldOptions, keyof TextFieldOptions>> {
  readonly settings: Options;
}

/** A number, kept as the text that was corrected and read as a number. */
export class NumberField<Options extends NumberFieldOptions = NumberFieldOptions> extends TextField<Options> {
  static override readonly options: NumberFieldOptions & Record<string, unknown> = {
    inputType: "number",
    minValue: undefined,
    maxValue: undefined,
    stepValue: undefined,
    emptyValue: "",
    len: 0,
    precision: 0,
  };

  #isInvalid = false;
  /** The 0 that a tap into the field has put aside. */
  #hasHiddenZero = false;
  /** As what the point in the input was typed: a comma, for instance, which may group thousands. */
  #sign = ".";
  /** Else the point belongs to the number that stood there before: it begins the decimals, whatever is typed behind them. */
  #isPointTyped = false;
  /** What has grouped the thousands that were typed. The input shows none of it. */
  #group = "";
  /** The last digits that the field had no room for. */
  #refused = "";
  /** What the input showed before the latest key. */
  #before = "";
  /** Since the field was entered, nothing has been typed. */
  #isUntouched = false;

  protected updateMinValue(min: number): void {
    this.input.min = String(min);
  }

  protected updateMaxValue(max: number): void {
    this.input.max = String(max);
  }

  protected updateStepValue(step: number | "any"): void {
    this.input.step = String(step);
  }

  protected updatePrecision(precision: number | null): void {
    if (precision !== 0 && this.getStepValue() === undefined) this.input.step = "any";
  }

  protected override initialize(): void {
    super.initialize();
    const show = () => !this.#isInvalid && this.showValue(this.getRawValue());
    this.input.addEventListener("blur", show, { signal: this.lifetime });
    // a browser counts the number up and down when somebody only wants to scroll the page
    this.input.addEventListener("wheel", () => this.input.blur(), { passive: true, signal: this.lifetime });
    this.input.addEventListener("beforeinput", (event) => this.#keepDecimals(event), { signal: this.lifetime });
    const paste = (event: ClipboardEvent) => this.#takeWhole(event, event.clipboardData?.getData("text") ?? "");
    this.input.addEventListener("paste", paste, { signal: this.lifetime });
    this.input.addEventListener("compositionend", (event) => this.#takeSpoken(event), { signal: this.lifetime });
  }

  /** A browser in another language than its user drops the comma without a word, and 12,5 becomes 125. */
  #keepDecimals(event: InputEvent): void {
    this.#before = this.input.value;
    const written = event.data ?? "";
    // a phone's keyboard brings what was dictated or copied in one piece
    if (written.length > 1 && event.cancelable && readNumber(written, this.getPrecision()) !== written) {
      this.#takeWhole(event, written);
      return;
    }
    const sign = inLatinDigits(written);
    const isPoint = sign === "." || sign === ",";
    // some browsers take a letter, and then the whole input for no number
    if (/^[^\d.,+\-e]$/i.test(sign) || (isPoint && this.#joinThousands(sign))) {
      event.preventDefault();
      return;
    }
    if (isPoint && !this.input.value.includes(".")) {
      this.#sign = sign;
      this.#isPointTyped = true;
    }
    if (sign !== written && event.cancelable) {
      event.preventDefault();
      document.execCommand("insertText", false, isPoint ? "." : sign);
      return;
    }
    if (sign !== ",") return;
    const taken = new AbortController();
    const { signal } = taken;
    const insert = () => {
      if (signal.aborted) return;
      taken.abort();
      if (document.activeElement === this.input) document.execCommand("insertText", false, ".");
    };
    const look = (event: Event) => {
      if (!(event as InputEvent).data) return; // so far only the number has gone that was selected
      taken.abort();
      if (!this.input.validity.badInput) return;
      // other browsers keep a comma that they don't understand
      event.stopImmediatePropagation();
      document.execCommand("delete");
      document.execCommand("insertText", false, ".");
    };
    this.input.addEventListener("input", look, { signal, capture: true });
    // on a busy device the next digit comes before any timer
    this.input.addEventListener("keydown", insert, { signal });
    setTimeout(insert);
  }

  /** The browser would drop the comma here too. */
  #takeWhole(event: Event, written: string, isAll = false): void {
    const text = inLatinDigits(written);
    if (text === written && !/[.,]/.test(text)) return;
    event.preventDefault();
    this.#forgetSigns();
    if (isAll) this.input.select();
    document.execCommand("insertText", false, readNumber(text, this.getPrecision()));
  }

  /** What is spoken grows in the field, which drops the comma or cuts the number before it is whole. */
  #takeSpoken(event: CompositionEvent): void {
    const isAll = digitsOf(inLatinDigits(event.data)).startsWith(digitsOf(this.input.value));
    if (isAll) this.#takeWhole(event, event.data, true);
  }

  /** Shows all decimals, unless somebody is typing. What can't be changed reads like any other number on the screen. */
  protected override showValue(value: unknown): void {
    const isFixed = this.getDisabled() === true;
    this.input.type = isFixed ? "text" : this.getInputType()!;
    const number = this.getValue();
    const isTyped = document.activeElement === this.input;
    if (isFixed) super.showValue(this.getReadOnlyValue(number));
    else super.showValue(isTyped || typeof number !== "number" ? value : number.toFixed(this.#decimalsOf(value)));
  }

  protected override updateDisabled(disabled: boolean): void {
    super.updateDisabled(disabled);
    this.showValue(this.getRawValue());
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

  /** Nothing changes while the input holds something that is no number. */
  override setValue(value: unknown): void {
    this.#isInvalid = !this.input.validity.valid;
    if (this.#isInvalid || textOf(this.getRawValue()) === textOf(value) || this.#isBeingTyped(value)) return;
    super.setValue(value);
  }

  /** A page that writes its values back must not make 0 of the 0.0 that somebody types on. */
  #isBeingTyped(value: unknown): boolean {
    const isNumber = value !== "" && value !== null && value !== undefined;
    return isNumber && document.activeElement === this.input && Number(value) === this.getValue();
  }

  /** A text that was scanned by mistake changes nothing; a formula without a result leaves nothing. */
  protected applyValue(value: unknown, old: unknown): unknown {
    if (Number.isNaN(value)) return this.getEmptyValue();
    if (!value) return value;
    return Number.isNaN(Number(value)) ? old : this.__fixValue(value);
  }

  override __fixValue(value: unknown): unknown {
    if (this.#isInvalid) return value;
    if (value === "" || value === null || value === undefined) return this.getEmptyValue();
    if (this.getReadOnly() || this.getDisabled()) return value; // nobody types it: it is rounded where it is shown
    const [whole = "", decimals] = plainNotation(value).split(".");
    const [, sign = "", digits = ""] = /^([-+]?)(.*)$/.exec(whole)!;
    const length = this.getLen() ?? 0;
    const kept = `${sign}${(length > 0 ? digits.slice(0, length) : digits) || "0"}`;
    const precision = this.getPrecision() ?? decimals?.length;
    if (decimals === undefined || precision === 0) return kept;
    return `${kept}.${decimals.slice(0, precision)}`;
  }

  #decimalsOf(value: unknown): number {
    return this.getPrecision() ?? plainNotation(value).split(".")[1]?.length ?? 0;
  }

  override onChange(field: Field, _value: unknown, start?: unknown): void {
    super.onChange(field, this.getRawValue(), start);
  }

  protected override takeTyped(): void {
    this.#joinThousands();
    this.#isInvalid = !this.input.validity.valid;
    this.#hasHiddenZero = false;
    this.#refuseDigits();
    super.takeTyped();
  }

  /**
   * Often only the next sign tells whether the one before it has grouped thousands: 1.234,56 must not become 1.23. Answers
   * whether the next sign groups too.
   */
  #joinThousands(next = ""): boolean {
    const [whole = "", decimals] = this.input.value.split(".");
    if (/^\D?\d?$/.test(whole)) this.#group = ""; // another number begins
    if (decimals === undefined ? !(next && this.#group) : !this.#isPointTyped) return false;
    const start = this.#group ? whole.replace(/\B(?=(\d{3})+$)/g, this.#group) : whole;
    const end = decimals === undefined ? "" : this.#sign + decimals;
    const read = readNumber(start + end + (next && this.#refused + next), this.getPrecision());
    const isGrouped = /^[^.]*\.?$/.test(read);
    if (isGrouped && decimals !== undefined) {
      this.input.value = read.replace(".", "");
      this.#group = this.#sign;
    }
    return isGrouped && !read.endsWith(".");
  }

  #forgetSigns(): void {
    this.#sign = inLatinDigits(numberFormat.decimal);
    this.#isPointTyped = false;
    this.#group = "";
    this.#refused = "";
  }

  /** What the field has no room for can't be typed, as in other fields. Cut when it is left, it would be another number unseen. */
  #refuseDigits(): void {
    const typed = this.input.value;
    const fixed = textOf(this.__fixValue(typed));
    // zeros change nothing, and those of 1.000 may be the rest of a thousand
    const isTooLong = Number(fixed) !== Number(typed);
    // typed in the middle, it must not drive out the last digit either
    const isInside = typed.length === this.#before.length + 1 && !typed.startsWith(this.#before);
    // who clicks behind 1.00 and types a 4 wants 4 pieces
    const isNew = isTooLong && this.#isUntouched && this.#before !== "" && typed.startsWith(this.#before);
    this.#isUntouched = false;
    const kept = isInside ? this.#before : typed.startsWith(fixed) ? fixed : typed.replace(/e.*/i, "");
    if (isTooLong) this.input.value = isNew ? typed.slice(this.#before.length) : kept;
    this.#refused = isTooLong && !isInside && !isNew ? this.#refused + typed.slice(kept.length) : "";
  }

  /** Typing begins with an empty field, not behind a 0; who types nothing finds it again. */
  protected override handleFocus(): void {
    super.handleFocus();
    this.#forgetSigns();
    this.#isUntouched = true;
    this.#before = "";
    if (this.getValue() !== 0 || this.getReadOnly()) return;
    this.#hasHiddenZero = true;
    this.input.value = "";
    this.input.addEventListener("blur", () => this.#hasHiddenZero && this.showValue(this.getRawValue()), {
      once: true,
    });
  }

  /** Also what is no number goes. */
  protected override doClearIconTap(): void {
    this.input.value = "";
    super.doClearIconTap();
  }

  override getIsInvalid(): boolean {
    return this.#isInvalid;
  }

  override getReadOnlyValue(value: unknown): unknown {
    return formatNumber(value, this.#decimalsOf(value));
  }
}

function digitsOf(text: string): string {
  return text.replace(/\D/g, "");
}

function textOf(value: unknown): string {
  return String(value ?? "");
}

/** Without an exponent or noise: 5.5e-17 is next to nothing and must not read as 5.5, nor 28.999999999999996 as 28.99. */
function plainNotation(value: unknown): string {
  const text = String(typeof value === "number" ? withoutRoundingErrors(value) : value);
  if (!/e/i.test(text)) return text;
  return Number(text)
    .toFixed(20)
    .replace(/\.?0+$/, "");
}
