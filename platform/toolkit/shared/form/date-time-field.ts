import { DatetimeUtil } from "#lib/datetimeutils";
import { withPlainYear } from "#lib/datetimeutils/displayed-time";
import { KLOR } from "#lib/utils";
import { inLatinDigits } from "#toolkit/fields/number-format";
import type { Accessors, Component, Defaults, Field, TextFieldOptions } from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";
import { type MomentPicker, type MomentPickerOptions, PICKER_SETTINGS } from "./moment-picker.ts";
import { KLORPickerField } from "./small-fields.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.datetime": typeof KLORDateTimeField;
    "klor.field.date": typeof KLORDateField;
  }
}

type PickerSettings = Pick<MomentPickerOptions, (typeof PICKER_SETTINGS)[number]>;

export interface DateTimeFieldOptions extends TextFieldOptions, PickerSettings {
  /** What `getValue` returns: "string" for the text that is stored, "date" for a date. */
  returnType?: string;
  dateOnly?: boolean;
  /** The format in which the value is shown and typed. */
  format?: string;
}

const MINUTE = 60_000;

/**
 * A date and time, shown on the user's clock and stored in UTC. With `dateOnly` it is a day, which is the same everywhere. It
 * can also be typed, after a mouse click into the text. A finger, or a click on the icon beside it, opens the picker.
 */
export interface KLORDateTimeField extends Accessors<Pick<DateTimeFieldOptions, "returnType" | "dateOnly">> {}
export class KLORDateTimeField extends KLORPickerField<DateTimeFieldOptions> {
  static override readonly options: Defaults<KLORDateTimeField> = {
    ...KLORPickerField.options,
    clearIcon: true,
    cls: "klor-datetime-down-arrow",
    format: undefined,
    returnType: "string",
    dateOnly: false,
  };

  /** The value before somebody began to type. It is kept until the field is left with a date in it. */
  #typedOver?: { date?: Date };
  /**
   * A day in the format in which it is stored. As a `Date`, it could become the day before when the device changes its time
   * zone.
   */
  #day?: string;
  #picker?: MomentPicker;

  protected get __defaultFormat(): string {
    return DatetimeUtil.getDefaultDatetimeFormat();
  }

  getFormat(): string {
    return (this.readOption("format") as string | undefined) ?? this.__defaultFormat;
  }

  setFormat(format: string): void {
    this.writeOption("format", format);
  }

  protected updateFormat(): void {
    this.#picker?.destroy();
    this.#picker = undefined;
    this.__showValue();
    this.updateReadOnlyValue();
  }

  override initialize(): void {
    Object.assign(this.__input, { readOnly: false, inputMode: "none" }); // a finger opens the picker, and no on-screen keyboard
    super.initialize();
    this.__input.addEventListener("blur", () => this.#tidy(), { signal: this.__lifetime });
  }

  /** While somebody is typing, blank and Enter don't open the picker. */
  protected override __isOpening(key: string): boolean {
    return key === "ArrowDown" || (!this.#typedOver && super.__isOpening(key));
  }

  override onFocus(event: Event): void {
    if ((event as PointerEvent).pointerType !== "mouse") super.onFocus(event);
  }

  /** Also true while somebody is typing, so that nothing replaces the text. */
  override get isChoosing(): boolean {
    return super.isChoosing || this.#typedOver !== undefined;
  }

  /** The field has no value while the text isn't a date. */
  protected override __takeTyped(): void {
    this.#typedOver ??= { date: this.#date };
    const typed = DatetimeUtil.readTyped(inLatinDigits(this.__input.value), this.getFormat(), this.#typedOver.date);
    const moment = typed && !this.getDateOnly() ? DatetimeUtil.momentOf(typed, this.#typedOver.date) : typed;
    this.__keepOption("value", this.applyValue(moment));
    this.showClearIcon();
  }

  protected override __reportTyped(): void {
    if (!this.#typedOver) return;
    this.#tidy();
    this.onChange(this as unknown as Field, this.getValue());
  }

  #tidy(): void {
    if (this.#typedOver && !this.getIsInvalid()) this.__showValue();
  }

  /** On a day that can't be mistaken for a month. */
  protected override get __example(): string {
    return DatetimeUtil.getFormattedDatetime(`${new Date().getFullYear()}-12-31 14:30:00`, this.getFormat());
  }

  override getIsInvalid(): boolean {
    return this.#typedOver !== undefined && this.#date === undefined && this.__input.value.trim() !== "";
  }

  /** Also clears a text that isn't a date, even if the value stays the same. */
  override setValue(value: unknown): void {
    super.setValue(value);
    if (this.#typedOver) this.__showValue();
  }

  /** What a page stores of unsaved input: the date, or the typed text if it isn't a date yet. */
  getValueHandler(): unknown {
    return this.getIsInvalid() ? this.__input.value : this.getValue();
  }

  setValueHandler(value: unknown): void {
    const isTyping = typeof value === "string" && value && !DatetimeUtil.isValidDate(DatetimeUtil.parseGMTDate(value));
    this.setValue(isTyping ? "" : value);
    if (!isTyping) return;
    this.__input.value = value;
    this.__takeTyped();
  }

  /** Takes a stored text, a date or milliseconds. Drops the seconds, which nobody plans by. */
  protected applyValue(value: unknown): unknown {
    const date = this.__readDate(value);
    const isDay = this.getDateOnly() && DatetimeUtil.isValidDate(date);
    this.#day = isDay ? DatetimeUtil.getFormattedDatetime(date, DatetimeUtil.getSaveFormat("date")) : undefined;
    return date;
  }

  protected __readDate(value: unknown): Date | undefined {
    if (!value) return undefined;
    // not cut to minutes: 1900 often stands for an unknown date, and time zones then differed by odd seconds, so midnight was
    // no full minute
    if (this.getDateOnly() && typeof value === "string") return DatetimeUtil.parseDateOnly(value);
    const time = DatetimeUtil.parseGMTDate(value as string).getTime();
    return new Date(this.getDateOnly() ? time : Math.floor(time / MINUTE) * MINUTE);
  }

  get #date(): Date | undefined {
    return this.#day ? DatetimeUtil.parseDateOnly(this.#day) : (this.readOption("value") as Date | undefined);
  }

  /** A `Date` is a copy, since whoever asks may count on with it. */
  override getValue(): unknown {
    const date = this.#date;
    if (this.getReturnType() !== "string" || !DatetimeUtil.isValidDate(date)) return date && new Date(date);
    return this.#day ?? DatetimeUtil.getFormattedUTCDatetime(date, DatetimeUtil.getSaveFormat("datetime"));
  }

  override isDirty(): boolean {
    return String(this.getStored()) !== String(this.__originalValue);
  }

  /** The value as text for people. */
  getFormattedValue(): string {
    return this.#write(this.#date);
  }

  override getReadOnlyValue(value: unknown): string {
    return this.#write(this.__readDate(value));
  }

  #write(date?: Date): string {
    if (!date) return "";
    const format = withPlainYear(this.getFormat(), date.getFullYear());
    if (this.getDateOnly()) return DatetimeUtil.getFormattedDatetime(date, format);
    const saved = DatetimeUtil.getFormattedUTCDatetime(date, DatetimeUtil.getSaveFormat("datetime"));
    return DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(saved), format);
  }

  protected override __showValue(): void {
    this.#typedOver = undefined;
    super.__showValue(this.getFormattedValue());
  }

  override showPicker(): void {
    const picker = this.getPicker();
    picker.setValue(this.#date); // the picker may still show what somebody has chosen and then cancelled
    picker.__floating.owner = this.element;
    picker.show();
  }

  override getPicker(): MomentPicker {
    this.#picker ??= this.#createPicker();
    return this.#picker;
  }

  #createPicker(): MomentPicker {
    const picker = KLOR.create<MomentPicker>("klor.datetimepicker", {
      ...Object.fromEntries(PICKER_SETTINGS.map((name) => [name, this.__settings[name]])),
      value: this.#date,
      dateOnly: this.getDateOnly(),
      format: this.getFormat(),
    });
    picker.__floating.teller = this as unknown as Component;
    picker.on("show", () => this.onPickerOpen());
    picker.on("hide", () => this.onPickerClose());
    picker.on("change", (_picker: MomentPicker, date: Date) => this.handlePickerResponse(picker, date));
    return picker;
  }

  onPickerOpen(): void {
    this.__showAsOpen(true);
  }

  onPickerClose(): void {
    this.__showAsOpen(false);
  }

  /** Closes the picker without a change. */
  closePicker(): void {
    if (this.#picker && !this.#picker.isHidden()) this.#picker.cancel();
  }

  handlePickerResponse(_picker: MomentPicker, date: Date): void {
    this.setValue(date);
  }

  override destroy(): void {
    this.#picker?.destroy();
    super.destroy();
  }
}

export class KLORDateField extends KLORDateTimeField {
  static override readonly options: Defaults<KLORDateField> = { ...KLORDateTimeField.options, dateOnly: true };

  protected override get __defaultFormat(): string {
    return DatetimeUtil.getDefaultDateFormat();
  }
}

shareWidget("controls.form.KLORDateTimeField", "klor.field.datetime", KLORDateTimeField);
shareWidget("controls.form.KLORDateField", "klor.field.date", KLORDateField);
