/** Chooses the toolkit's widget for each kind of field. */
import { KLOR, NUMBER_TYPES } from "#lib/utils";
import type { RecordTypeMapping } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { Checkbox, hasScanner } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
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
import { type Defaults, define, type Field, type FieldOptions } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import { ReferenceField } from "../lookup/reference-field.ts";
import type { PageField } from "./page-fields.ts";
import type { RecordField } from "./record-field.ts";

/** Information that the fields of a page need about the object and the office's settings. */
export interface PageContext {
  meta: Metamodel;
  recordTypes: readonly RecordTypeMapping[];
  /** The ids of record types that the technician may not choose. */
  closedRecordTypes: readonly string[];
  /** All fields of the object. */
  described: readonly TransactionField[];
}

const COMPS = "com.tarvonel.client.asterwell.ui.comps";

/** Creates the field by the name of its class, which an office may have replaced. */
export function createWidget({ describe, readOnly, required }: PageField, context: PageContext): RecordField {
  // The kinds made with `create` are looked up by name, so a replaced class takes effect there.
  // The number, multiple choice, time and text area fields are created from their classes
  // directly.
  const { name, label, type, picklistValues } = describe;
  const { meta, recordTypes, closedRecordTypes } = context;
  const common: FieldOptions = { label: label ?? name, labelAlign: "top", required, disabled: readOnly };
  const create = (kind: string, settings?: object) => {
    return KLOR.create<RecordField>(`${COMPS}.${kind}`, { ...common, ...settings });
  };
  if (name === "RecordTypeId") {
    // A replaced class may not extend `ChoiceField`; such a field stays as it was created, with no
    // record types filtered out.
    const field = create("RecordTypeField", { recordTypeMappings: recordTypes });
    // the record's type is shown even if the technician can't choose it
    if (field instanceof ChoiceField) {
      // Only the options shrink. `choices` keeps the closed types, and `__textOf` finds their
      // labels there.
      field.__offer(field.choices.filter(({ value }) => !closedRecordTypes.includes(value)));
    }
    return field;
  }
  // Comes before the switch because several types share the number field.
  if (NUMBER_TYPES.includes(type ?? "")) return KLORNumberField.create({ ...common, ...numberLimits(describe) });
  switch (type) {
    case "reference":
      return create("ReferenceField", { describe, meta });
    case "boolean":
      return create("BooleanField");
    case "picklist":
      return create("PicklistField", { choices: picklistValues });
    case "multipicklist":
      return SeveralChoicesField.create({ ...common, choices: picklistValues });
    case "date":
      return create("DateField");
    case "datetime":
      return create("DatetimeField");
    case "time":
      return KLORTimeOfDayField.create(common);
    case "textarea":
      return KLORTextAreaField.create({ ...common, ...textLimits(describe), clearIcon: false });
    default:
      return create(hasScanner() ? "StringFieldBarIcon" : "StringField", textLimits(describe));
  }
}

/**
 * The describe's precision counts all digits, whereas the widget gets the decimals as `precision`
 * and the digits before the point as `len`. A precision of 18 with a scale of 2 gives `precision`
 * 2, `len` 16 and a step of "any"; with a scale of 0, no step is set.
 */
function numberLimits({ precision = 0, scale = 0 }: TransactionField): object {
  return { enableBarcode: false, precision: scale, len: precision - scale, stepValue: scale > 0 ? "any" : undefined };
}

/** The scan button only shows while the field has the focus. */
function textLimits({ length }: TransactionField): object {
  // A length of 0 means that no limit is known, so it is passed on as undefined instead of as a
  // maximum of 0.
  return { maxLength: length || undefined, enableBarcode: hasScanner(), alwaysShowBarcode: false };
}

interface ChoiceOptions extends PicklistOptions {
  /** By default, the record types or else the values that the field itself knows. */
  choices?: readonly ChoiceOption[];
  recordTypeMappings?: readonly RecordTypeMapping[] | null;
  /**
   * A field object from another module, asked for its values only if there are no record types.
   */
  fld?: { getListOfValues?(): readonly ChoiceOption[] | null | undefined } | null;
}

type ChoiceOption = Pick<Choice, "label" | "value">;

/** Offers one of several values, or none. A value that is no longer offered is still shown with its label. */
export class ChoiceField extends KLORPicklistField<ChoiceOptions> {
  static override readonly options: Defaults<ChoiceField> = {
    ...KLORPicklistField.options,
    autoSelect: false,
    clearIcon: true,
  };

  readonly choices: readonly ChoiceOption[] = [];

  /**
   * Finds the choices before the toolkit takes the settings. Record types come first, then the
   * values of `fld`, then an empty list; `choices` in the settings override all of these, since
   * they are spread last.
   */
  protected override __prepare(settings: ChoiceOptions): ChoiceOptions {
    const { recordTypeMappings: types, fld } = settings;
    const known = types?.map(({ name: label, recordTypeId: value }) => ({ label, value })) ?? fld?.getListOfValues?.();
    return super.__prepare({ choices: known ?? [], ...settings });
  }

  /**
   * The options are set before the toolkit's own `initialize` runs, so that it already finds them.
   */
  override initialize(): void {
    this.__offer(this.choices);
    super.initialize();
  }

  /**
   * Replaces what can be chosen, but not `choices`, so values that are no longer offered keep
   * their labels.
   */
  __offer(choices: readonly ChoiceOption[]): void {
    this.setOptions(optionsOf(choices));
  }

  protected override __textOf(value: unknown): unknown {
    return labelOf(value, this.choices);
  }
}

interface SeveralChoicesOptions extends MultiPicklistOptions {
  choices: readonly Choice[];
}

/** Like `ChoiceField`, but for several values at once. */
export class SeveralChoicesField extends KLORMultiPicklistField<SeveralChoicesOptions> {
  readonly choices: readonly Choice[] = [];

  override initialize(): void {
    this.__offer(this.choices);
    super.initialize();
  }

  __offer(choices: readonly Choice[]): void {
    this.setOptions(optionsOf(choices));
  }

  /**
   * Takes an array or a delimited string and joins the labels with the same delimiter. If that is
   * ";", "a;b" with the labels Alpha and Beta becomes "Alpha;Beta". Null is treated as an empty
   * string.
   */
  protected override __textOf(value: unknown): string {
    const chosen = Array.isArray(value) ? value : String(value ?? "").split(this.getDelimiter());
    return chosen.map((each) => labelOf(each, this.choices)).join(this.getDelimiter());
  }
}

/**
 * A value without a matching choice is returned unchanged, so it is shown itself rather than as
 * nothing.
 */
function labelOf(value: unknown, choices: readonly ChoiceOption[]): unknown {
  return choices.find((choice) => choice.value === value)?.label ?? value;
}

/**
 * Passes new objects with just these two properties, so the toolkit doesn't get the describe's own
 * choices.
 */
function optionsOf(choices: readonly ChoiceOption[]): ChoiceOption[] {
  return choices.map(({ label, value }) => ({ label, value }));
}

/** What other modules' pages know of a field. The field says there how its value is shown and read. */
interface ForeignField {
  getBinding?(): {
    setter?(value: unknown): void;
    getter?(): unknown;
    updateStore?(choices: { display: string; value: string }[]): void;
  };
  register?(control: Field): void;
}

/**
 * The classes that `createWidget` and other modules can create by name. An undefined type name
 * registers the class without a short type. Both string fields use the same widget; whether it can
 * scan depends on the settings from `textLimits`.
 */
const WIDGETS: [name: string, typeName: string | undefined, widget: object][] = [
  ["StringField", "stringfield", KLORTextField],
  ["StringFieldBarIcon", "stringfieldBarIcon", KLORTextField],
  ["BooleanField", "booleanfield", Checkbox],
  ["ReferenceField", undefined, ReferenceField],
  ["RecordTypeField", "recordtypefield", ChoiceField],
  ["PicklistField", "picklistfield", ChoiceField],
  ["DateField", "datefield", KLORDateField],
  ["DatetimeField", "datetimefield", KLORDateTimeField],
];
for (const [name, typeName, widget] of WIDGETS) {
  // Each name gets a subclass of its own, which still passes `instanceof` checks for its widget.
  // The cast only serves the compiler: the real base class is the one from the table.
  class PageWidget extends (widget as typeof KLORTextField) {
    override initialize(): void {
      super.initialize();
      const { fld } = this.__settings as { fld?: ForeignField | null };
      const binding = fld?.getBinding?.();
      // Without a binding from another module, as on this module's own pages, the widget needs
      // nothing more.
      if (!binding) return;
      binding.setter = (value) => this.showStored(value);
      binding.getter = () => {
        const stored = this.getStored() ?? "";
        // Dates with times are handed over with a "T" and a UTC offset: "2024-05-01 10:30:00"
        // becomes "2024-05-01T10:30:00.000+0000". An empty value has no space to match and stays
        // empty.
        return this instanceof KLORDateTimeField ? String(stored).replace(/(.) (.+)/, "$1T$2.000+0000") : stored;
      };
      if (this instanceof ChoiceField) {
        // Other modules call the label `display`, so it is renamed here.
        binding.updateStore = (choices) => this.__offer(choices.map(({ display: label, value }) => ({ label, value })));
      }
      // Comes last, so that the binding is complete when the other module receives the widget.
      fld!.register?.(this);
    }
  }
  define(`${COMPS}.${name}`, typeName && `asterwell.${typeName}`, PageWidget);
}
