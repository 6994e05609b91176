import { Event } from "#lib/api";
import { translatePage } from "#toolkit/core/texts";
import { KLORMultiPicklistField, KLORPicklistField, type MultiPicklistOptions } from "#toolkit/shared/form";
import { Model, type Validity } from "#toolkit/toolkit";
import { Constants } from "../../constants.ts";
import type { DPXPagePicklistField, DPXPageRecordTypeField, FieldChange, Pair } from "../../engine.ts";
import { followField } from "./follow-field.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.field.picklist": typeof PicklistField;
    "dpx.field.multipicklist": typeof MultiPicklistField;
    "dpx.field.recordtype": typeof RecordTypeField;
  }
}

const { NO_VALUE } = Constants;

/** A picklist with one choice. What it offers may depend on another field, and on the record type. */
export class PicklistField extends KLORPicklistField {
  compositionMetamodel?: DPXPagePicklistField;
  /** The last choice. If a change of another field takes it away, it comes back as soon as it is offered again. */
  #current: unknown;

  override initialize(): void {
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
    this.updateReadOnlyValue(); // only now can the field say that nothing is chosen
  }

  override getValueHandler(): Pair {
    return pairOf(this.getValue());
  }

  override getStored(): unknown {
    return this.getValueHandler().value;
  }

  getCurrentValue(): unknown {
    return this.#current;
  }

  updateCurrentValue(): void {
    this.#current = this.getValue();
  }

  /** Replaces the choices after a change of another field. The current value stays if it is still among them. */
  __offer(choices: Choice[]): void {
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

  protected override updateValue(value: unknown, old: unknown): void {
    super.updateValue(value, old);
    this.triggerValueChangedEvent();
  }

  triggerValueChangedEvent(value: unknown = this.getValue()): void {
    this.compositionMetamodel?.triggerEvent(new Event("CHANGED", this, { value }));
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
    return this.__textOf(this.getValue());
  }

  /** Record types are stored as ids, so this finds the name. */
  protected override __textOf(value: unknown): unknown {
    return this.compositionMetamodel?.getPicklistEntryLabelFor(value) ?? super.__textOf(value);
  }
}

/** Several choices, stored as a text such as "A;C". */
export class MultiPicklistField extends KLORMultiPicklistField {
  compositionMetamodel?: DPXPagePicklistField;
  #current: unknown;

  protected override __prepare(settings: MultiPicklistOptions): MultiPicklistOptions {
    const { placeHolder = translatePage("TAG244", "--None--"), ...others } = super.__prepare(settings);
    return { placeHolder, ...others };
  }

  override initialize(): void {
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
    return pairOf(this.#codes(this.getValue()).join(this.getDelimiter()));
  }

  override getStored(): unknown {
    return this.getValueHandler().value;
  }

  getCurrentValue(): unknown {
    return this.#current;
  }

  updateCurrentValue(): void {
    this.#current = this.getValue();
  }

  __offer(choices: Choice[]): void {
    const offered = choices.filter(({ value }) => value !== NO_VALUE);
    if (!putOnOffer(offered, this) || offered.length === 0) return;
    const current = this.#current;
    this.setValue(this.#codes(current).filter((code) => offered.some(({ value }) => value === code)));
    this.#current = current;
  }

  /** Choices that are no longer offered can still be read. */
  protected override __textOf(value: unknown): string {
    return this.#codes(value)
      .map((code) => this.convertValue([code], this.getValueField()!, this.getDisplayField()!)[0] ?? code)
      .join(this.getDelimiter());
  }

  #codes(value: unknown): unknown[] {
    return ((this.getValueFromRecords(value) as unknown[] | null | undefined) || []).filter((code) => code);
  }

  protected override updateValue(value: unknown, old: unknown): void {
    super.updateValue(value, old);
    this.triggerValueChangedEvent();
  }

  triggerValueChangedEvent(value: unknown = this.getValue()): void {
    this.compositionMetamodel?.triggerEvent(new Event("CHANGED", this, { value }));
  }

  triggerAfterValueChangedEvent(): void {
    this.compositionMetamodel?.triggerEvent(new Event("AFTER_CHANGED", this, {}));
  }
}

type Choice = ReturnType<DPXPagePicklistField["getPicklistValues"]>[number];

/**
 * Returns whether the choices have changed. If not, the editor is left alone: the technician may have ticked something in its
 * open list, or it may hold an old value that is no longer offered.
 */
function putOnOffer(choices: Choice[], editor: PicklistField | MultiPicklistField): boolean {
  const offered = editor.getStore()?.getRange() ?? [];
  const isSame =
    offered.length === choices.length &&
    choices.every(({ label, value }, at) => offered[at]!.get("value") === value && offered[at]!.get("label") === label);
  if (!isSame) editor.getStore()?.setData(choices.map((choice) => ({ ...choice })));
  return !isSame;
}

/** A required picklist without choices may stay empty, as in the org: an open order, say, needs no reason for canceling. */
function offersChoices(editor: PicklistField | MultiPicklistField): boolean {
  return editor.getStore()?.findBy((choice) => choice.get("value") !== NO_VALUE) !== -1;
}

/**
 * Updates the choices when the field that they depend on changes. The picklist is disabled while that field is empty, unless
 * the technician can't fill it.
 */
function followLeader(editor: PicklistField | MultiPicklistField): void {
  const field = editor.compositionMetamodel;
  if (!field) return;
  const waits = field.isDependentPickList || field.waitsForRecordType;
  const offer = ({ data }: Event<FieldChange>) => {
    if (!editor.getReadOnly() && !field.readOnly) editor.setDisabled(waits && data?.value === NO_VALUE);
    editor.__offer(field.getPicklistValues(data));
  };
  followField(editor, field, "PARENT_CHANGED", offer);
  followField(editor, field, "AFTER_CHANGED", () => editor.updateCurrentValue());
}

/** The empty choice is stored as an empty text. */
function pairOf(value: unknown): Pair {
  const stored = value === NO_VALUE ? "" : (value ?? "");
  return { key: stored, value: stored } as Pair;
}
