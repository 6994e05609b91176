/*
 * Defines the form's text inputs as subclasses of one base field that differ mainly in their
 * options. Each options object spreads its parent's first and then overrides single entries, so
 * the spread has to stay in front. Behaviour changes in three places: the time field rewrites what
 * was typed, the link field renders its read-only value as an anchor, which the email and URL
 * fields inherit, and the password field renders dots. The closing calls pass five of the classes
 * to shareWidget under the keys declared in Classes.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { isTimeOfDay } from "#lib/datetimeutils/time-of-day";
import { escapeMarkup } from "#lib/utils";
import { type Defaults, TextField, type TextFieldOptions } from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.text": typeof KLORTextField;
    "klor.field.email": typeof KLOREmailField;
    "klor.field.url": typeof KLORUrlField;
    "klor.field.password": typeof KLORPasswordField;
    "klor.field.search": typeof KLORSearchField;
  }
}

export class KLORTextField<Options extends TextFieldOptions = TextFieldOptions> extends TextField<Options> {
  static override readonly options: Defaults<KLORTextField> = { ...TextField.options, enableBarcode: true };
}

/** A time of any day, such as when a shop opens. */
export class KLORTimeOfDayField extends KLORTextField {
  static override readonly options: Defaults<KLORTimeOfDayField> = { ...KLORTextField.options, enableBarcode: false };

  protected override get __example(): string {
    return "14:30";
  }

  /**
   * Null, empty and blank values pass here, so a time is only checked once there is something
   * other than spaces in the field.
   */
  override getIsInvalid(): boolean {
    const text = String(this.getValue() ?? "");
    return text.trim() !== "" && !isTimeOfDay(text);
  }

  /** Takes "8:30 PM" as "20:30", which is how records hold it. */
  protected override __takeTyped(): void {
    const text = this.__input.value;
    // Text that already is a time of day is kept unchanged. Otherwise the parsed reading is kept,
    // and if parsing gives nothing, the raw text, so that getIsInvalid can flag it instead of the
    // input being lost.
    this.__keepOption("value", isTimeOfDay(text) ? text : DatetimeUtil.readTimeOfDay(text) || text);
    this.showClearIcon();
  }

  protected override __reportTyped(): void {
    // Runs before the inherited report, so that the input already shows "20:30" in place of the
    // typed "8:30 PM".
    this.__showValue(this.getValue());
    super.__reportTyped();
  }
}

/** Shows its value as a link. The link itself leads nowhere: a screen listens to "onreadonlytap" and opens the right thing. */
export class KLORLinkField<Options extends TextFieldOptions = TextFieldOptions> extends KLORTextField<Options> {
  static override readonly options: Defaults<KLORLinkField> = { ...KLORTextField.options, autoCapitalize: false };

  /**
   * The read-only value is markup, which is why linkTo has to escape what it inserts.
   */
  override __allowHtmlValue = true;

  override getReadOnlyValue(value: unknown): string {
    return linkTo(value);
  }

  override onreadonlytap(): void {
    this.fire("onreadonlytap", this);
  }
}

/** Nothing for an empty value. */
export function linkTo(value: unknown, target = "#"): string {
  // The test is for truthiness: the number 0 gives an empty string, while the text "0" gives a
  // link.
  return value ? `<a href="${escapeMarkup(target)}">${escapeMarkup(String(value))}</a>` : "";
}

export class KLOREmailField extends KLORLinkField {
  static override readonly options: Defaults<KLOREmailField> = { ...KLORLinkField.options, inputType: "email" };
}

export class KLORUrlField extends KLORLinkField {
  static override readonly options: Defaults<KLORUrlField> = { ...KLORLinkField.options, inputType: "url" };
}

export class KLORPasswordField extends KLORTextField {
  static override readonly options: Defaults<KLORPasswordField> = {
    ...KLORTextField.options,
    inputType: "password",
    autoCapitalize: false,
  };

  /** Shows the same number of dots for every password. */
  override getReadOnlyValue(value: unknown): string {
    return value ? "••••••••" : "";
  }
}

export class KLORSearchField extends KLORTextField {
  static override readonly options: Defaults<KLORSearchField> = {
    ...KLORTextField.options,
    inputType: "search",
    ui: "search",
  };
}

shareWidget("controls.form.KLORTextField", "klor.field.text", KLORTextField);
shareWidget("controls.form.KLOREmailField", "klor.field.email", KLOREmailField);
shareWidget("controls.form.KLORUrlField", "klor.field.url", KLORUrlField);
shareWidget("controls.form.KLORPasswordField", "klor.field.password", KLORPasswordField);
shareWidget("controls.form.KLORSearchField", "klor.field.search", KLORSearchField);
