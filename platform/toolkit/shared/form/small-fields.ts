import { inLatinDigits } from "#toolkit/fields/number-format";
import {
  type Defaults,
  FileField,
  HiddenField,
  Picker,
  PickerField,
  type PickerOptions,
  SliderField,
  TextField,
  type TextFieldOptions,
  ToggleField,
  type Validity,
} from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.picker": typeof KLORPicker;
    "klor.field.toggle": typeof KLORToggleField;
    "klor.field.slider": typeof KLORSliderField;
    "klor.field.paddednumber": typeof KLORPaddedNumberField;
    "klor.field.hidden": typeof KLORHiddenField;
    "klor.fileupload": typeof KLORFileUpload;
  }
}

export class KLORPicker<Options extends PickerOptions = PickerOptions> extends Picker<Options> {}

export class KLORPickerField<Options extends TextFieldOptions = TextFieldOptions> extends PickerField<Options> {}

export class KLORToggleField extends ToggleField {}

export class KLORSliderField extends SliderField {}

export class KLORHiddenField extends HiddenField {}

export class KLORFileUpload extends FileField {}

export interface PaddedNumberOptions extends TextFieldOptions {
  minValue?: number;
  maxValue?: number;
  /** Pads the number with zeros to this many digits. */
  zeroPadding?: number;
}

/** A small whole number, such as the minutes of a time. It refuses numbers outside its range. */
export class KLORPaddedNumberField extends TextField<PaddedNumberOptions> {
  static override readonly options: Defaults<KLORPaddedNumberField> = {
    ...TextField.options,
    inputType: "number",
    clearIcon: false,
    minValue: undefined,
    maxValue: undefined,
    zeroPadding: 2,
  };

  override initialize(): void {
    super.initialize();
    this.__input.addEventListener("focus", () => this.__input.select(), { signal: this.__lifetime });
    this.__input.addEventListener("beforeinput", (event) => this.#takeDigits(event), { signal: this.__lifetime });
  }

  /** Converts the digits of Arabic and Persian keyboards, which browsers in other languages silently drop. */
  #takeDigits(event: InputEvent): void {
    const written = event.data ?? "";
    const digits = inLatinDigits(written);
    if (digits === written || !event.cancelable) return; // some keyboards then send a second event that can be cancelled
    event.preventDefault();
    document.execCommand("insertText", false, digits);
  }

  protected applyValue(value: unknown, old: unknown): unknown {
    const text = String(value ?? "");
    if (text === "") return "";
    const number = Math.trunc(Number(text));
    const [min, max] = [this.__settings.minValue ?? -Infinity, this.__settings.maxValue ?? Infinity];
    if (!(number >= min && number <= max)) return old ?? "";
    return String(number).padStart(this.readOption("zeroPadding") as number, "0");
  }

  override getValue(): unknown {
    const text = this.readOption("value");
    return text === "" || text === undefined ? undefined : Number(text);
  }

  /** Keeps the old value until the field is left, since the number may be half typed. */
  protected override __takeTyped(): void {
    if (this.__input.value === "") this.__keepOption("value", "");
  }

  protected override __reportTyped(): void {
    this.setValue(this.__input.value);
    this.__showValue(this.readOption("value"));
  }

  /** Returns only true or false, unlike other fields. */
  override isValid(): Validity {
    return !this.getIsInvalid() as unknown as Validity;
  }

  /** An empty field is invalid, since a time needs all its parts. */
  override getIsInvalid(): boolean {
    return this.getValue() === undefined;
  }
}

shareWidget("controls.form.KLORPicker", "klor.picker", KLORPicker);
shareWidget("controls.form.KLORPickerField", "klor.field.picker", KLORPickerField);
shareWidget("controls.form.KLORToggleField", "klor.field.toggle", KLORToggleField);
shareWidget("controls.form.KLORSliderField", "klor.field.slider", KLORSliderField);
shareWidget("controls.form.KLORHiddenField", "klor.field.hidden", KLORHiddenField);
shareWidget("controls.form.KLORFileUpload", "klor.fileupload", KLORFileUpload);
shareWidget("controls.form.KLORPaddedNumberField", "klor.field.paddednumber", KLORPaddedNumberField);
