/** Which editor a page has for each type of field. */
import { define, offerAsOptions } from "#toolkit/toolkit";
import { CheckboxField } from "./checkbox-editor.ts";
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
} from "./editors.ts";
import type { FieldEditor } from "./field-taps.ts";
import { LookupField } from "./lookup-editor.ts";
import { MultiPicklistField, PicklistField, RecordTypeField } from "./picklist-editors.ts";

/** The method that completes the editor's settings, the editor's type, and the tag of the text for an empty value. */
export type EditorRow = [configure: string | null, type: string, emptyTag: string];

/** By the field's type in the org. Lines edited in a table use `CELL_EDITORS` instead. */
export const EDITORS: Record<string, EditorRow> = {
  double: ["createNumber", "dpx.field.double", "TAGTODO1"],
  reference: ["createLookup", "dpx.field.lookup", "TAGTODO2"],
  id: ["createText", "dpx.field.text", "TAGTODO1"],
  string: ["createText", "dpx.field.text", "TAGTODO1"],
  datetime: [null, "dpx.field.datetime", "TAGTODO1"],
  date: ["__createDate", "dpx.field.date", "TAGTODO1"],
  time: [null, "dpx.field.time", "TAGTODO1"],
  picklist: ["createPicklist", "dpx.field.picklist", "TAGTODO2"],
  recordtype: ["createRecordType", "dpx.field.recordtype", "TAGTODO2"],
  boolean: ["createCheckbox", "dpx.field.checkbox", "TAGTODO1"],
  textarea: ["createTextArea", "dpx.field.textarea", "TAGTODO1"],
  textareaextended: ["createTextAreaExtended", "dpx.field.textareaextended", "TAGTODO1"],
  hidden: [null, "dpx.field.text", "TAGTODO1"],
  currency: ["createNumber", "dpx.field.currency", "TAGTODO1"],
  email: ["createEmail", "dpx.field.email", "TAGTODO1"],
  phone: ["createPhone", "dpx.field.phone", "TAGTODO1"],
  percent: ["createNumber", "dpx.field.percent", "TAGTODO1"],
  url: ["createUrl", "dpx.field.url", "TAGTODO1"],
  multipicklist: ["createMultiPicklist", "dpx.field.multipicklist", "TAGTODO1"],
  int: ["createNumber", "dpx.field.number", "TAGTODO1"],
};

/** By the end of their xtype, "dpx.field.…". Each class is listed with its name, since the build shortens class names. */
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
export function defineEditors(api: string): void {
  for (const [type, named] of Object.entries(editors)) {
    for (const [name, Editor] of Object.entries(named)) {
      define(`${api}.${name}`, `dpx.field.${type}`, Editor);
      offerAsOptions<FieldEditor>(Editor, "compositionMetamodel");
    }
  }
}
