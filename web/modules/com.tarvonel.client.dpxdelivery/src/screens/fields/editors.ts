/** The editors of pages: widgets of the toolkit that know which field they show. */

import { KLOR } from "#lib/utils";
import { translatePage } from "#toolkit/core/texts";
import {
  KLORCurrencyField,
  KLORDateField,
  KLORDateTimeField,
  KLORDoubleField,
  KLOREmailField,
  KLORNumberField,
  KLORPercentField,
  KLORPhoneField,
  KLORTextAreaField,
  KLORTextAreaFieldExtended,
  KLORTextField,
  KLORTimeOfDayField,
  KLORUrlField,
} from "#toolkit/shared/form";
import type { Validity } from "#toolkit/toolkit";
import type { DPXPageField } from "../../engine.ts";

declare module "#lib/utils" {
  // Each key must equal the xtype under which defineEditors registers the class. These entries
  // only inform the type checker and register nothing themselves.
  interface Classes {
    "dpx.field.text": typeof TextField;
    "dpx.field.textarea": typeof TextAreaField;
    "dpx.field.textareaextended": typeof TextAreaFieldExtended;
    "dpx.field.number": typeof NumberField;
    "dpx.field.double": typeof DoubleField;
    "dpx.field.currency": typeof CurrencyField;
    "dpx.field.percent": typeof PercentField;
    "dpx.field.datetime": typeof DateTimeField;
    "dpx.field.date": typeof DateField;
    "dpx.field.time": typeof TimeOfDayField;
    "dpx.field.phone": typeof PhoneField;
    "dpx.field.url": typeof UrlField;
    "dpx.field.email": typeof EmailField;
  }
}

/**
 * Besides strings, EDITORS uses this editor for ids and hidden fields.
 */
export class TextField extends KLORTextField {
  compositionMetamodel?: DPXPageField;
}

export class TextAreaField extends KLORTextAreaField {
  compositionMetamodel?: DPXPageField;

  override initialize(): void {
    super.initialize();
    // Listens before the input takes effect, while a line break can still be cancelled. The signal
    // removes the listener when the editor's lifetime ends.
    this.__input.addEventListener("beforeinput", (event) => this.#keepInLine(event as InputEvent), {
      signal: this.__lifetime,
    });
  }

  /** The org stores such texts as a single line, even if they wrap on screen. */
  #keepInLine(event: InputEvent): void {
    // Enter in a textarea arrives as "insertLineBreak". It is cancelled only for the datatype
    // "string", so a field of another datatype keeps its breaks, and so does an editor without a
    // field.
    if (event.inputType === "insertLineBreak" && this.compositionMetamodel?.datatype === "string")
      event.preventDefault();
  }
}

export class TextAreaFieldExtended extends KLORTextAreaFieldExtended {
  compositionMetamodel?: DPXPageField;
}

export class NumberField extends KLORNumberField {
  compositionMetamodel?: DPXPageField;
}

export class DoubleField extends KLORDoubleField {
  compositionMetamodel?: DPXPageField;
}

export class CurrencyField extends KLORCurrencyField {
  compositionMetamodel?: DPXPageField;
}

export class PercentField extends KLORPercentField {
  compositionMetamodel?: DPXPageField;
}

export class DateTimeField extends KLORDateTimeField {
  compositionMetamodel?: DPXPageField;
}

export class DateField extends KLORDateField {
  compositionMetamodel?: DPXPageField;
}

export class TimeOfDayField extends KLORTimeOfDayField {
  compositionMetamodel?: DPXPageField;
}

export class PhoneField extends KLORPhoneField {
  compositionMetamodel?: DPXPageField;
}

export class UrlField extends KLORUrlField {
  compositionMetamodel?: DPXPageField;
}

export class EmailField extends KLOREmailField {
  compositionMetamodel?: DPXPageField;

  /**
   * The toolkit's verdict comes first and stands if it is already negative. It also stands for an
   * empty value, so whether the field may be empty is left to the toolkit's check.
   */
  override isValid(): Validity & { isValid?: boolean; message?: string } {
    const verdict = super.isValid();
    const address = this.getValue();
    if (verdict.isInvalid || !address || isEmailAddress(String(address))) return verdict;
    const message = `${translatePage("TAG0051", "Invalid value in field: ")}${this.getLabel() ?? ""}`;
    // Both flags change together, so a caller that reads either one sees the rejection. Anything
    // else in the toolkit's verdict is kept.
    return { ...verdict, isValid: false, isInvalid: true, message };
  }
}

function isEmailAddress(text: string): boolean {
  const platform = KLOR.getClient().getServiceInstance("com.tarvonel.client.platformspecifics");
  // The platform's service decides what counts as an address. Only null or undefined falls back to
  // true: without the service an address passes, while a false from it stands and makes the field
  // invalid.
  return platform?.validateEmail(text) ?? true;
}
