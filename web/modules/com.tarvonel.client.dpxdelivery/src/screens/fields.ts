/** The fields of pages and lines: their editors, and how these come together in sections. */
import { define, offerAsOptions } from "#toolkit/toolkit";
import { CheckboxField } from "./fields/checkbox-editor.ts";
import {
  CurrencyField,
  DateField,
  DateTimeField,
  DoubleField,
  EmailField,
  NumberField,
  PercentField,
  PhoneField,
  TextAreaField,
  TextAreaFieldExtended,
  TextField,
  TimeOfDayField,
  UrlField,
} from "./fields/editors.ts";
import type { FieldEditor } from "./fields/field-taps.ts";
import { LookupField } from "./fields/lookup-editor.ts";
import { MultiPicklistField, PicklistField, RecordTypeField } from "./fields/picklist-editors.ts";

export * from "./fields/checkbox-editor.ts";
export * from "./fields/editors.ts";
export * from "./fields/field-taps.ts";
export * from "./fields/lookup-editor.ts";
export * from "./fields/picklist-editors.ts";
export * from "./fields/section-builder.ts";
export * from "./fields/section-details.ts";
export * from "./fields/tap-guards.ts";

/** By the end of their xtype. Each class stands here with its name, since the build shortens the names of classes. */
const editors = {
  checkbox: { CheckboxField },
  currency: { CurrencyField },
  date: { DateField },
  datetime: { DateTimeField },
  double: { DoubleField },
  email: { EmailField },
  lookup: { LookupField },
  multipicklist: { MultiPicklistField },
  number: { NumberField },
  percent: { PercentField },
  phone: { PhoneField },
  picklist: { PicklistField },
  recordtype: { RecordTypeField },
  text: { TextField },
  textarea: { TextAreaField },
  textareaextended: { TextAreaFieldExtended },
  time: { TimeOfDayField },
  url: { UrlField },
};

/** Registers the editors under the package of the screens that a page loads. */
export function nameEditors(api: string): void {
  for (const [type, named] of Object.entries(editors)) {
    for (const [name, Editor] of Object.entries(named)) {
      define(`${api}.${name}`, `dpx.field.${type}`, Editor);
      offerAsOptions<FieldEditor>(Editor, "compositionMetamodel");
    }
  }
}
