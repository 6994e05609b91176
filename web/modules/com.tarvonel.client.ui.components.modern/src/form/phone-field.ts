import { define, type TextFieldOptions } from "#toolkit/toolkit";
import { translate } from "../translate.ts";
import { KLORLinkField, linkTo } from "./text-fields.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.phone": typeof KLORPhoneField;
  }
}

/** How many digits the pattern shows. */
const DIGITS = 10;

/**
 * A telephone number in the country's notation. The pattern has room for ten digits; a longer number keeps all of them in
 * `getValueHandler`, which is what a screen saves and dials.
 */
export class KLORPhoneField extends KLORLinkField {
  static override readonly options: TextFieldOptions & Record<string, unknown> = { inputType: "tel", ui: "number" };

  #given = { text: "", shown: "" };

  protected applyValue(value: unknown): unknown {
    return value ? this.__fixValue(value) : value;
  }

  override __fixValue(value: unknown): unknown {
    const text = String(value ?? "");
    if (text === "" || /[+#]/.test(text) || text === this.#given.shown) return value;
    const digits = text.replace(/\D/g, "");
    const pattern = translate("IPAD006_TAG229", "({0}{1}{2}) {3}{4}{5}-{6}{7}{8}{9}");
    const shown = pattern.replace(/{(\d+)}/g, (_, place: string) => digits[Number(place)] ?? "");
    this.#given = { text, shown };
    return shown;
  }

  /** The number as it was entered or loaded, as long as the field holds what it made of it. */
  getValueHandler(): unknown {
    const value = this.getValue();
    return value === this.#given.shown && value !== "" ? this.#given.text : value;
  }

  override getReadOnlyValue(value: unknown): string {
    const { text, shown } = this.#given;
    const isCut = value === shown && text.replace(/\D/g, "").length > DIGITS;
    return linkTo(isCut ? text : value);
  }
}

define("com.tarvonel.client.ui.components.modern.controls.form.KLORPhoneField", "klor.field.phone", KLORPhoneField);
