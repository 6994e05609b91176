/*
 * Defines the number fields, which differ only in their options, and registers each under its
 * names. Options are handed down by spreading those of the parent class, so a change to one class
 * reaches its descendants.
 */
import { type Defaults, NumberField, type NumberFieldOptions, SpinnerField } from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

/**
 * Gives each short name its class type. The names are the same as in the calls at the end, so a
 * new field needs an entry in both places.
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
  static override readonly options: Defaults<KLORNumberField> = { ...NumberField.options, enableBarcode: true };
}

/** Keeps all decimals unless `precision` is set. */
export class KLORDoubleField extends KLORNumberField {
  static override readonly options: Defaults<KLORDoubleField> = { ...KLORNumberField.options, precision: null };
}

export class KLORCurrencyField extends KLORDoubleField {
  /**
   * Has to follow the spread, whose `precision` of null would otherwise win.
   */
  static override readonly options: Defaults<KLORCurrencyField> = { ...KLORDoubleField.options, precision: 2 };
}

/**
 * Inherits the static options unchanged, so percentages keep all decimals too.
 */
export class KLORPercentField extends KLORDoubleField {}

export class KLORNumberSpinnerField extends SpinnerField {}

shareWidget("controls.form.KLORNumberField", "klor.field.number", KLORNumberField);
shareWidget("controls.form.KLORDoubleField", "klor.field.double", KLORDoubleField);
shareWidget("controls.form.KLORCurrencyField", "klor.field.currency", KLORCurrencyField);
shareWidget("controls.form.KLORPercentField", "klor.field.percent", KLORPercentField);
shareWidget("controls.form.KLORNumberSpinnerField", "klor.field.numberspinner", KLORNumberSpinnerField);
