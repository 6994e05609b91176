import { translate } from "#toolkit/core/texts";
import { inLatinDigits } from "#toolkit/fields/number-format";
import type { Defaults } from "../../core/configurable.ts";
import { shareWidget } from "../vocabulary.ts";
import { KLORLinkField } from "./text-fields.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.phone": typeof KLORPhoneField;
  }
}

/** The pattern, unless the office has configured another one. */
const AMERICAN = "({0}{1}{2}) {3}{4}{5}-{6}{7}{8}{9}";

/**
 * Shows a telephone number in the notation of the country, if it fits that notation. While it is edited, it is shown as it was
 * entered. `getValueHandler` returns it in that form, too, which is saved and dialled.
 */
export class KLORPhoneField extends KLORLinkField {
  static override readonly options: Defaults<KLORPhoneField> = {
    ...KLORLinkField.options,
    inputType: "tel",
    ui: "number",
  };

  #given = { text: "", shown: "" };

  override initialize(): void {
    super.initialize();
    this.__input.addEventListener("blur", () => this.#showPattern(), { signal: this.__lifetime });
  }

  protected applyValue(value: unknown): unknown {
    return value ? this.__fixValue(value) : value;
  }

  override __fixValue(value: unknown): unknown {
    const text = String(value ?? "");
    const pattern = translate("IPAD006_TAG229", AMERICAN);
    const digits = inLatinDigits(text).replace(/\D/g, "");
    const isElsewhere = pattern === AMERICAN && digits.startsWith("0"); // such as the French "04 50 12 34 56"
    const isFitting = !isElsewhere && digits.length <= (pattern.match(/{\d+}/g)?.length ?? 0);
    if (text === "" || /[+#\p{L}]/u.test(text) || text === this.#given.shown || !isFitting) return value;
    const shown = pattern.replace(/{(\d+)}/g, (_, place: string) => digits[Number(place)] ?? "");
    this.#given = { text, shown };
    return shown;
  }

  /** Returns the number as it was entered or loaded, not as the field shows it. */
  getValueHandler(): unknown {
    const value = this.getValue();
    return value === this.#given.shown && value !== "" ? this.#given.text : value;
  }

  override getStored(): unknown {
    return this.getValueHandler();
  }

  override handleFocus(): void {
    super.handleFocus();
    const { selectionStart, selectionEnd, value } = this.__input;
    this.__showValue(this.getValue());
    if (selectionStart === 0 && selectionEnd === value.length) this.__input.select(); // after Tab, typing replaces it
  }

  protected override __showValue(value: unknown): void {
    const isEdited = document.activeElement === this.__input;
    super.__showValue(isEdited ? this.getValueHandler() : value);
  }

  #showPattern(): void {
    this.__keepOption("value", this.applyValue(this.getValue()));
    this.__showValue(this.getValue());
  }
}

shareWidget("controls.form.KLORPhoneField", "klor.field.phone", KLORPhoneField);
