/*
 * Gives forms check boxes and radio buttons, and containers that hold fields together. A field set
 * hands its label alignment and read-only state to a field while adding it. The groups build on
 * that: they give their boxes one shared name, work out their value from what is checked, and turn
 * a given value back into checks. Check events of the boxes lead to the group's own change event,
 * which depends on an original value that reset also returns to.
 */
import {
  type Accessors,
  CheckField,
  type CheckFieldOptions,
  type Component,
  type Defaults,
  Field,
  FieldSet,
  type FieldSetOptions,
  type Item,
  type ItemSettings,
  RadioField,
  type Validity,
} from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.checkbox": typeof KLORCheckboxField;
    "klor.field.radio": typeof KLORRadioField;
    "klor.fieldset": typeof KLORFieldSet;
    "klor.field.checkboxgroup": typeof KLORCheckboxGroup;
    "klor.field.radiogroup": typeof KLORRadioGroup;
  }
}

type LabelAlign = CheckFieldOptions["labelAlign"];

/** The label is beside the box, even if other fields have theirs above. */
export class KLORCheckboxField<Options extends CheckFieldOptions = CheckFieldOptions> extends CheckField<Options> {
  protected applyLabelAlign(align: LabelAlign): LabelAlign {
    return align === "top" || align === "bottom" ? "left" : align;
  }

  /** Takes a value from a screen; `getValueHandler` returns it. */
  setValueHandler(value: unknown): void {
    this.emptyReadonlyTag = this.__emptyReadonlyTag;
    this.showStored(value);
  }

  /**
   * The state, and not `getValue`, which in a group is the value that the box stands for.
   */
  getValueHandler(): boolean {
    return this.isChecked();
  }
}

/**
 * Extends RadioField and not KLORCheckboxField, so the label rule and the value handlers of that
 * class don't reach it.
 */
export class KLORRadioField<Options extends CheckFieldOptions = CheckFieldOptions> extends RadioField<Options> {}

export interface KLORFieldSetOptions extends FieldSetOptions {
  labelAlign?: LabelAlign;
  /**
   * True or false is passed on to the fields, while null leaves each with its own setting.
   */
  readOnly?: boolean | null;
  /** Also applies to fields that have a label alignment of their own. */
  overrideFieldLabelAlign?: boolean;
}

/**
 * Merged with the class below, so that it can call `getLabelAlign` and the other accessors without
 * declaring them.
 */
export interface KLORFieldSet<Options extends KLORFieldSetOptions = KLORFieldSetOptions>
  extends Accessors<Pick<KLORFieldSetOptions, "labelAlign" | "readOnly" | "overrideFieldLabelAlign">> {
  readonly __settings: Options;
}

/** Sets the label alignment of all its fields, and whether they can be edited. */
export class KLORFieldSet<Options extends KLORFieldSetOptions = KLORFieldSetOptions> extends FieldSet<Options> {
  static override readonly options: Defaults<KLORFieldSet> = {
    ...FieldSet.options,
    width: "100%",
    labelAlign: "left",
    readOnly: null,
    overrideFieldLabelAlign: true,
  };

  override doAdd(item: Component, index: number): void {
    if (item instanceof Field) {
      const [labelAlign, readOnly] = [this.getLabelAlign(), this.getReadOnly()];
      const hasOwn = item.__settings.labelAlign !== undefined;
      // With "left" here and "top" on the item, the item ends up with "left" if overriding is on,
      // and keeps "top" if it is off. An item without an alignment gets "left" either way.
      if (labelAlign && (this.getOverrideFieldLabelAlign() || !hasOwn)) item.setLabelAlign(labelAlign);
      // Tests the type and not the truth, because false is an order too: it makes a read-only
      // field editable again.
      if (typeof readOnly === "boolean") item.setReadOnly(readOnly);
    }
    super.doAdd(item, index);
  }

  getIsInvalid(): boolean {
    return false;
  }

  isValid(): Validity {
    return { isInvalid: this.getIsInvalid(), isRequired: false };
  }
}

export interface ChoiceGroupOptions extends KLORFieldSetOptions {
  /** The name that all boxes share. A group without one gets a name of its own. */
  name?: string;
  value?: unknown;
  /** Separates the values in a text. */
  delimiter?: string;
  required?: boolean;
}

/**
 * The types that take the group's name. Undefined is among them because an item without an xtype
 * becomes the group's `defaultType`.
 */
const MEMBERS = [undefined, "klor.field.radio", "klor.field.checkbox"];
/**
 * Shared by all groups, so that two unnamed ones get different names, such as defaultGroup0 and
 * defaultGroup1. Browsers treat radio buttons of one name in a form as a single choice.
 */
let unnamedGroups = 0;

export interface KLORCheckboxGroup
  extends Accessors<Pick<ChoiceGroupOptions, "required">>,
    Accessors<Required<Pick<ChoiceGroupOptions, "name" | "delimiter">>> {}

/** A group of check boxes. Its value is the list of the checked boxes' values. */
export class KLORCheckboxGroup extends KLORFieldSet<ChoiceGroupOptions> {
  static override readonly options: Defaults<KLORCheckboxGroup> = {
    ...KLORFieldSet.options,
    cls: "klor-checkbox-group",
    defaultType: "klor.field.checkbox",
    required: false,
    name: "",
    delimiter: ";",
    value: undefined,
  };

  /**
   * A list for check boxes, a single value for radio buttons.
   */
  protected __originalValue: unknown;

  protected override __prepare(settings: ChoiceGroupOptions): ChoiceGroupOptions {
    const name = settings.name ?? `defaultGroup${unnamedGroups++}`;
    // Copies the item, so the caller's settings stay as they were. The group's name comes last and
    // replaces one that the item has. Other items, such as a text between the boxes, pass
    // unchanged.
    const named = (item: Item): Item => (MEMBERS.includes((item as ItemSettings).xtype) ? { ...item, name } : item);
    // `items` may be one item or a list. The name and the items follow the spread, since they must
    // win over what the base class returns.
    return { ...super.__prepare(settings), name, items: ([settings.items ?? []].flat() as Item[]).map(named) };
  }

  override initialize(): void {
    super.initialize();
    // Read after the base class has initialized and before the listeners are attached, so it is
    // the state that the group starts with.
    this.__originalValue = this.getValue();
    for (const event of this.__changeEvents) {
      for (const item of this.getInnerItems()) item.on(event, () => this.onChange(), undefined, { own: true });
    }
  }

  protected get __changeEvents(): string[] {
    return ["check", "uncheck"];
  }

  /** Makes all boxes read-only, or none. */
  protected updateReadOnly(isReadOnly: boolean | null): void {
    // Null changes nothing, as in `doAdd`, which does the same for fields that are added.
    if (typeof isReadOnly === "boolean") for (const member of this.__members) member.setReadOnly(isReadOnly);
  }

  /** The element that represents the field for screen readers. */
  get focusElement(): HTMLElement {
    return this.element;
  }

  protected get __members(): CheckField[] {
    return this.getInnerItems().filter((item) => item instanceof CheckField);
  }

  protected get __checkedValues(): unknown[] {
    return this.__members.filter((member) => member.isChecked()).map((member) => member.getValue());
  }

  getValue(): unknown {
    return this.__checkedValues;
  }

  /** Takes a list of values, or a text with delimiters between them. */
  setValue(value: unknown): void {
    // With ";" as delimiter, "a;;c" becomes "a" and "c", so of the boxes a, b and c the second is
    // unchecked. Null or an empty text gives an empty list, which unchecks every box. The
    // comparison is strict: parts of a text are strings and don't match a box whose value is a
    // number.
    const values = (Array.isArray(value) ? value : String(value || "").split(this.getDelimiter())).filter(
      (each) => each !== "",
    );
    for (const member of this.__members) {
      const isWanted = values.includes(member.getValue());
      if (member.isChecked() !== isWanted) member.setChecked(isWanted);
    }
  }

  /**
   * The checks hold the value: `getValue` reads the boxes and not this option, so a new option
   * value has to be carried over to them.
   */
  protected updateValue(value: unknown): void {
    this.setValue(value);
  }

  onChange(): void {
    const value = this.getValue();
    if (value !== this.__originalValue) this.fire("change", this, value);
  }

  reset(): void {
    this.setValue(this.__originalValue);
  }

  resetOriginalValue(): void {
    this.__originalValue = this.getValue();
  }

  override isValid(): Validity {
    const value = this.getValue();
    // An empty text is a radio group without a choice, an empty list a check box group without
    // one.
    const isEmpty = value === "" || (Array.isArray(value) && value.length === 0);
    const isOpen = isEmpty && this.__members.length > 0; // without boxes, nobody could fill in a required group
    return { isInvalid: this.getIsInvalid(), isRequired: this.getRequired() === true && isOpen };
  }
}

/** A group of radio buttons. Its value is that of the checked one. */
export class KLORRadioGroup extends KLORCheckboxGroup {
  static override readonly options: Defaults<KLORRadioGroup> = {
    ...KLORCheckboxGroup.options,
    defaultType: "klor.field.radio",
  };

  /**
   * Choosing another radio button checks one and unchecks another. Listening to both could report
   * one choice twice.
   */
  protected override get __changeEvents(): string[] {
    return ["check"];
  }

  protected override get __members(): CheckField[] {
    return super.__members.filter((member) => member instanceof RadioField);
  }

  override getValue(): unknown {
    // The empty text stands for no choice, and `isValid` relies on it.
    return this.__checkedValues[0] ?? "";
  }

  /**
   * Takes one value and doesn't split it, so "a;b" can only match a button with exactly that
   * value. A value that no button has leaves the group without a choice.
   */
  override setValue(value: unknown): void {
    for (const member of this.__members) {
      const isWanted = member.getValue() === value;
      if (member.isChecked() !== isWanted) member.setChecked(isWanted);
    }
  }
}

shareWidget("controls.form.KLORCheckboxField", "klor.field.checkbox", KLORCheckboxField);
shareWidget("controls.form.KLORRadioField", "klor.field.radio", KLORRadioField);
shareWidget("controls.form.KLORFieldSet", "klor.fieldset", KLORFieldSet);
shareWidget("controls.form.KLORCheckboxGroup", "klor.field.checkboxgroup", KLORCheckboxGroup);
shareWidget("controls.form.KLORRadioGroup", "klor.field.radiogroup", KLORRadioGroup);
