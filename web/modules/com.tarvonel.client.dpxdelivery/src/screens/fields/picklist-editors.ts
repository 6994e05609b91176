import { Event } from "#lib/api";
import { translatePage } from "#toolkit/core/texts";
import { Model, type Validity } from "#toolkit/toolkit";
import { KLORMultiPicklistField, KLORPicklistField, type MultiPicklistOptions } from "#toolkit/touch/form";
import { Constants } from "../../constants.ts";
import type { DPXPagePicklistField, DPXPageRecordTypeField, FieldChange, Pair } from "../../engine.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.field.picklist": typeof PicklistField;
    "dpx.field.multipicklist": typeof MultiPicklistField;
    "dpx.field.recordtype": typeof RecordTypeField;
  }
}

const { NO_VALUE } = Constants;

/** One choice. Which ones there are may depend on another field, and on the record type. */
export class PicklistField extends KLORPicklistField {
  compositionMetamodel?: DPXPagePicklistField;
  /** What was chosen: when a change of another field takes it away, it comes back as soon as it is on offer again. */
  #current: unknown;

  protected override initialize(): void {
    super.initialize();
    followLeader(this);
  }

  override setValue(given: unknown): void {
    const value = given instanceof Model ? given.get("value") : given;
    super.setValue(value || NO_VALUE);
    this.updateCurrentValue();
  }

  override setValueHandler(value: unknown): void {
    super.setValueHandler(value);
    this.updateReadOnlyValue(); // from now on it says so when nothing is chosen
  }

  override getValueHandler(): Pair {
    return pairOf(this.getValue());
  }

  getCurrentValue(): unknown {
    return this.#current;
  }

  updateCurrentValue(): void {
    this.#current = this.getValue();
  }

  /** Takes the choices that go with a change of another field, and keeps its own if it is among them. */
  offer(choices: Choice[]): void {
    if (putOnOffer(choices, this)) {
      const current = this.#current;
      this.setValue(choices.some(({ value }) => value === current) ? current : NO_VALUE);
      this.#current = current;
    }
    this.triggerValueChangedEvent();
  }

  override isValid(): Validity {
    const verdict = super.isValid();
    const isEmpty = verdict.isRequired || (this.getRequired() === true && this.getValue() === NO_VALUE);
    return { ...verdict, isRequired: isEmpty && offersChoices(this) };
  }

  /** A choice that nobody can make any more still reads as what it was. */
  override getReadOnlyValue(value: unknown = this.getValue()): unknown {
    return this.getRecord() ? super.getReadOnlyValue(value) : this.textOf(value);
  }

  protected override updateValue(value: unknown, old: unknown): void {
    super.updateValue(value, old);
    this.triggerValueChangedEvent();
  }

  triggerValueChangedEvent(): void {
    this.compositionMetamodel?.triggerEvent(new Event("CHANGED", this, { value: this.getValue() }));
  }

  triggerAfterValueChangedEvent(): void {
    this.compositionMetamodel?.triggerEvent(new Event("AFTER_CHANGED", this, {}));
  }
}

/** Decides what the picklists of its record offer. */
export class RecordTypeField extends PicklistField {
  declare compositionMetamodel?: DPXPageRecordTypeField;

  protected override updateValue(value: unknown, old: unknown): void {
    super.updateValue(value, old);
    this.compositionMetamodel?.triggerRecordTypeChanged(new Event("CHANGED", this, { value: this.getValue() }));
    this.triggerAfterValueChangedEvent();
  }

  override getReadOnlyValue(): unknown {
    return this.textOf(this.getValue());
  }

  /** An id says nothing to anybody. */
  protected override textOf(value: unknown): string {
    return this.compositionMetamodel?.getPicklistEntryLabelFor(value) ?? "";
  }
}

/** Several choices, stored as a text such as "A;C". */
export class MultiPicklistField extends KLORMultiPicklistField {
  compositionMetamodel?: DPXPagePicklistField;
  #current: unknown;

  protected override prepare(settings: MultiPicklistOptions): MultiPicklistOptions {
    const { placeHolder = translatePage("TAG244", "--None--"), ...others } = super.prepare(settings);
    return { placeHolder, ...others };
  }

  protected override initialize(): void {
    super.initialize();
    followLeader(this);
  }

  override setValue(value: unknown): void {
    super.setValue(value);
    this.updateCurrentValue();
  }

  override isValid(): Validity {
    const verdict = super.isValid();
    return { ...verdict, isRequired: verdict.isRequired && offersChoices(this) };
  }

  setValueHandler(given: unknown): void {
    const { value } = given && typeof given === "object" && !Array.isArray(given) ? (given as Pair) : { value: given };
    this.setValue(value && value !== NO_VALUE ? value : null);
  }

  getValueHandler(): Pair {
    return pairOf(this.#codes(this.getValue()).join(this.delimiter));
  }

  getCurrentValue(): unknown {
    return this.#current;
  }

  updateCurrentValue(): void {
    this.#current = this.getValue();
  }

  offer(choices: Choice[]): void {
    const offered = choices.filter(({ value }) => value !== NO_VALUE);
    if (!putOnOffer(offered, this) || offered.length === 0) return;
    const current = this.#current;
    this.setValue(this.#codes(current).filter((code) => offered.some(({ value }) => value === code)));
    this.#current = current;
  }

  /** Choices that nobody can make any more still read as what they were. */
  protected override textOf(value: unknown): string {
    return this.#codes(value)
      .map((code) => this.convertValue([code], this.getValueField()!, this.getDisplayField()!)[0] ?? code)
      .join(this.delimiter);
  }

  #codes(value: unknown): unknown[] {
    return ((this.getValueFromRecords(value) as unknown[] | null | undefined) ?? []).filter((code) => code);
  }

  protected override updateValue(value: unknown, old: unknown): void {
    super.updateValue(value, old);
    this.triggerValueChangedEvent();
  }

  triggerValueChangedEvent(): void {
    this.compositionMetamodel?.triggerEvent(new Event("CHANGED", this, { value: this.getValue() }));
  }

  triggerAfterValueChangedEvent(): void {
    this.compositionMetamodel?.triggerEvent(new Event("AFTER_CHANGED", this, {}));
  }
}

type Choice = ReturnType<DPXPagePicklistField["getPicklistValues"]>[number];

/**
 * Answers whether these are other choices than before. The same ones leave everything as it is: what has been ticked in an
 * open list, and a value that was stored long ago and can't be chosen any more.
 */
function putOnOffer(choices: Choice[], editor: PicklistField | MultiPicklistField): boolean {
  const offered = editor.getStore()?.getRange() ?? [];
  const isSame =
    offered.length === choices.length &&
    choices.every(({ label, value }, at) => offered[at]!.get("value") === value && offered[at]!.get("label") === label);
  if (!isSame) editor.getStore()?.setData(choices.map((choice) => ({ ...choice })));
  return !isSame;
}

/** A reason for canceling can't be missing while an order is open: the org, too, wants it only where it offers some. */
function offersChoices(editor: PicklistField | MultiPicklistField): boolean {
  return editor.getStore()?.findBy((choice) => choice.get("value") !== NO_VALUE) !== -1;
}

/** Nothing can be chosen as long as the field is empty that decides what there is, if the technician can fill that. */
function followLeader(editor: PicklistField | MultiPicklistField): void {
  const field = editor.compositionMetamodel;
  if (!field) return;
  const { root, objectName } = field.owner;
  const recordType = field.owner.getFieldInfo(Constants.RECORD_TYPE_ID);
  const mayChooseType = !recordType?.readOnly && root.getRecordTypesFor(objectName).length > 0;
  const waits = field.isDependentPickList || mayChooseType;
  const offer = ({ data }: Event<FieldChange>) => {
    if (!editor.getReadOnly() && !field.readOnly) editor.setDisabled(waits && data?.value === NO_VALUE);
    editor.offer(field.getPicklistValues(data));
  };
  field.bind("PARENT_CHANGED", offer, editor);
  field.bind("AFTER_CHANGED", () => editor.updateCurrentValue(), editor);
  editor.lifetime.addEventListener("abort", () => field.unbindContext(editor));
}

/** The empty choice is nothing to store. */
function pairOf(value: unknown): Pair {
  const stored = value === NO_VALUE ? "" : (value ?? "");
  return { key: stored, value: stored } as Pair;
}
