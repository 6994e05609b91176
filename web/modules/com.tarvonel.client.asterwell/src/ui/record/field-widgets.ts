/** Chooses the toolkit's widget for each kind of field. */
import { NUMBER_TYPES } from "#lib/utils";
import type { RecordTypeMapping } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { hasScanner } from "#modules/com.tarvonel.client.asterwell.ui.components/src/device";
import type {
  Choice,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/transaction-describe";
import {
  KLORDateField,
  KLORDateTimeField,
  KLORMultiPicklistField,
  KLORNumberField,
  KLORPicklistField,
  KLORTextAreaField,
  KLORTextField,
  KLORTimeOfDayField,
  type MultiPicklistOptions,
  type PicklistOptions,
} from "#toolkit/shared/form";
import { CheckField, type Defaults, define, type FieldOptions } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import { ReferenceField } from "../lookup/reference-field.ts";
import type { PageField } from "./page-fields.ts";
import type { RecordField, RecordFieldOptions } from "./record-field.ts";

/** Information that the fields of a page need about the object and the office's settings. */
export interface PageContext {
  meta: Metamodel;
  recordTypes: readonly RecordTypeMapping[];
  /** The ids of record types that the technician may not choose. */
  closedRecordTypes: readonly string[];
  /** All fields of the object. */
  described: readonly TransactionField[];
}

export function createWidget({ describe, readOnly, required }: PageField, context: PageContext): RecordField {
  const { name, label, type, picklistValues } = describe;
  const common: FieldOptions = { label: label ?? name, labelAlign: "top", required, disabled: readOnly };
  const reference: RecordFieldOptions = { ...common, describe, meta: context.meta };
  if (name === "RecordTypeId") return createRecordTypeField(common, context);
  if (NUMBER_TYPES.includes(type ?? "")) return KLORNumberField.create({ ...common, ...numberLimits(describe) });
  switch (type) {
    case "reference":
      return ReferenceField.create(reference);
    case "boolean":
      return CheckField.create(common);
    case "picklist":
      return ChoiceField.create({ ...common, choices: picklistValues });
    case "multipicklist":
      return SeveralChoicesField.create({ ...common, choices: picklistValues });
    case "date":
      return KLORDateField.create(common);
    case "datetime":
      return KLORDateTimeField.create(common);
    case "time":
      return KLORTimeOfDayField.create(common);
    case "textarea":
      return KLORTextAreaField.create({ ...common, ...textLimits(describe), clearIcon: false });
    default:
      return KLORTextField.create({ ...common, ...textLimits(describe) });
  }
}

/** The record's type is shown even if the technician can't choose it. */
function createRecordTypeField(options: FieldOptions, { recordTypes, closedRecordTypes }: PageContext): ChoiceField {
  const choices = recordTypes.map(({ name, recordTypeId }) => ({ label: name, value: recordTypeId }) as Choice);
  const field = ChoiceField.create({ ...options, choices });
  field.offer(choices.filter(({ value }) => !closedRecordTypes.includes(value)));
  return field;
}

function numberLimits({ precision = 0, scale = 0 }: TransactionField): object {
  return { enableBarcode: false, precision: scale, len: precision - scale, stepValue: scale > 0 ? "any" : undefined };
}

/** The scan button only shows while the field has the focus. */
function textLimits({ length }: TransactionField): object {
  return { maxLength: length || undefined, enableBarcode: hasScanner(), alwaysShowBarcode: false };
}

interface ChoiceOptions extends PicklistOptions {
  choices: readonly Choice[];
}

/** Offers one of several values, or none. A value that is no longer offered is still shown with its label. */
export class ChoiceField extends KLORPicklistField<ChoiceOptions> {
  static override readonly options: Defaults<ChoiceField> = {
    ...KLORPicklistField.options,
    autoSelect: false,
    clearIcon: true,
  };

  readonly choices: readonly Choice[] = [];

  protected override initialize(): void {
    this.offer(this.choices);
    super.initialize();
  }

  offer(choices: readonly Choice[]): void {
    this.setOptions(optionsOf(choices));
  }

  protected override textOf(value: unknown): unknown {
    return labelOf(value, this.choices);
  }
}

interface SeveralChoicesOptions extends MultiPicklistOptions {
  choices: readonly Choice[];
}

/** Like `ChoiceField`, but for several values at once. */
export class SeveralChoicesField extends KLORMultiPicklistField<SeveralChoicesOptions> {
  readonly choices: readonly Choice[] = [];

  protected override initialize(): void {
    this.offer(this.choices);
    super.initialize();
  }

  offer(choices: readonly Choice[]): void {
    this.setOptions(optionsOf(choices));
  }

  protected override textOf(value: unknown): string {
    const chosen = Array.isArray(value) ? value : String(value ?? "").split(this.getDelimiter());
    return chosen.map((each) => labelOf(each, this.choices)).join(this.getDelimiter());
  }
}

function labelOf(value: unknown, choices: readonly Choice[]): unknown {
  return choices.find((choice) => choice.value === value)?.label ?? value;
}

function optionsOf(choices: readonly Choice[]): Pick<Choice, "label" | "value">[] {
  return choices.map(({ label, value }) => ({ label, value }));
}

/** Other modules create the widgets under these names. */
const NAMES: [name: string, typeName: string, widget: object][] = [
  ["StringField", "stringfield", KLORTextField],
  ["StringFieldBarIcon", "stringfieldBarIcon", KLORTextField],
  ["BooleanField", "booleanfield", CheckField],
  ["RecordTypeField", "recordtypefield", ChoiceField],
  ["PicklistField", "picklistfield", ChoiceField],
  ["DateField", "datefield", KLORDateField],
  ["DatetimeField", "datetimefield", KLORDateTimeField],
];
for (const [name, typeName, widget] of NAMES) {
  define(`com.tarvonel.client.asterwell.ui.comps.${name}`, `asterwell.${typeName}`, widget);
}
