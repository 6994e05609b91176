/*
 * Declares number fields as thin subclasses of the toolkit's fields and registers each under a
 * full class name and a short type name. Behaviour comes from the toolkit classes; what is set
 * here are static defaults, which subclasses without their own `options` find through the class
 * chain.
 */
import { define, NumberField, type NumberFieldOptions, SpinnerField } from "#toolkit/toolkit";

/**
 * Types only, with no effect at run time. Each key has to match the type name passed to `define`
 * below.
 */
declare module "#lib/utils" {
  interface Classes {
    "klor.field.number": typeof KLORNumberField;
    "klor.field.double": typeof KLORDoubleField;
    "klor.field.currency": typeof KLORCurrencyField;
    "klor.field.percent": typeof KLORPercentField;
    "klor.field.numberspinner": typeof KLORNumberSpinnerField;
  }
}

export class KLORNumberField<Options extends NumberFieldOptions = NumberFieldOptions> extends NumberField<Options> {
  static override readonly options: NumberFieldOptions & Record<string, unknown> = { enableBarcode: true };
}

/**
 * Has no `options` of its own, so `KLORDoubleField.options` is the very object of
 * `KLORNumberField`, with `enableBarcode: true`.
 */
export class KLORDoubleField extends KLORNumberField {}

export class KLORCurrencyField extends KLORDoubleField {
  static override readonly options: NumberFieldOptions & Record<string, unknown> = { precision: 2 };
}

export class KLORPercentField extends KLORDoubleField {}

/**
 * Not a `KLORNumberField`: an `instanceof` check for that class fails here, and its defaults don't
 * reach this one.
 */
export class KLORNumberSpinnerField extends SpinnerField {}

const form = "com.tarvonel.client.ui.components.modern.controls.form";
define(`${form}.KLORNumberField`, "klor.field.number", KLORNumberField);
define(`${form}.KLORDoubleField`, "klor.field.double", KLORDoubleField);
define(`${form}.KLORCurrencyField`, "klor.field.currency", KLORCurrencyField);
define(`${form}.KLORPercentField`, "klor.field.percent", KLORPercentField);
define(`${form}.KLORNumberSpinnerField`, "klor.field.numberspinner", KLORNumberSpinnerField);
