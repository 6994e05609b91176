import { KLOR } from "#lib/utils";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type { TransactionField } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/transaction-describe";
import { TextField } from "#toolkit/toolkit";
import { choicesFor } from "./dependent-picklists.ts";
import { ChoiceField, createWidget, type PageContext, SeveralChoicesField } from "./field-widgets.ts";
import type { PageField } from "./page-fields.ts";
import type { RecordField } from "./record-field.ts";

/** A field on the page. It remembers the value that it was given, so that only real changes are saved. */
export class ShownField {
  readonly widget: RecordField;
  /** The given value as the widget returns it. It may already be invalid, if the office has since restricted the field. */
  #given: { value?: string | number; isInvalid: boolean } = { isInvalid: false };

  constructor(
    private readonly info: PageField,
    private readonly context: PageContext,
  ) {
    this.widget = Object.assign(createWidget(info, context), { fld: this });
  }

  get name(): string {
    return this.info.describe.name;
  }

  get label(): string {
    return this.info.describe.label ?? this.name;
  }

  get type(): TransactionField["type"] {
    return this.info.describe.type;
  }

  get readOnly(): boolean {
    return this.info.readOnly;
  }

  get required(): boolean {
    return this.info.required;
  }

  /** Fields of a locked record can't be edited. */
  lock(isLocked: boolean): void {
    this.widget.setDisabled(isLocked || this.readOnly);
  }

  show(record: Values): void {
    if (this.widget instanceof TextField) this.#forgetEarlier(this.widget);
    this.widget.showStored(record[this.name] ?? "", record["Id"]);
    this.#know();
  }

  /** Removes invalid text and the undo button, which may belong to another record. */
  #forgetEarlier(widget: TextField): void {
    if (this.#isInvalid) {
      widget.__input.value = "";
      widget.setValue(""); // otherwise it wouldn't show the same value again
    }
    widget.hideUndoIcon();
    widget.showClearIcon();
  }

  /** Offers the choices that match the record's other values. */
  offerChoices(record: Values): void {
    const { describe } = this.info;
    if (!describe.dependentPicklist) return;
    const choices = choicesFor(describe, record, this.context.described);
    if (this.widget instanceof ChoiceField || this.widget instanceof SeveralChoicesField) this.widget.__offer(choices);
  }

  #know(): void {
    this.#given = { value: this.#value, isInvalid: this.#isInvalid };
    this.mark();
  }

  /** Shows whether a required value is missing, or the text can't be stored. */
  mark(): void {
    this.widget.toggleCls("x-invalid", this.isMissing || this.content === "unusable");
  }

  /** Whether the technician has changed the given value; "unusable" if it can't be stored. */
  get content(): "as given" | "edited" | "unusable" {
    const isSame = this.#value === this.#given.value;
    if (this.#isInvalid && !(isSame && this.#given.isInvalid)) return "unusable";
    return isSame || this.widget.getDisabled() ? "as given" : "edited";
  }

  /** Whether a required value is missing. */
  get isMissing(): boolean {
    return this.required && !this.widget.getDisabled() && this.#value === "";
  }

  /** Returns the technician's edit, with the values that depend on it. From then on, the field counts as unedited. */
  takeEdit(): Values {
    this.#know();
    return { ...this.widget.getCompanions?.(), ...this.typed };
  }

  /** The field's current value. */
  get typed(): Values {
    return { [this.name]: this.#value };
  }

  get #isInvalid(): boolean {
    return this.widget.isValid().isInvalid;
  }

  get #value(): string | number {
    const value = this.widget.getStored() ?? "";
    if (Array.isArray(value)) return value.join(";");
    if (typeof value === "number") return value;
    return String(value).trim() && String(value); // blanks alone don't count as a value, least of all in a required field
  }
}

KLOR.Package("com.tarvonel.client.asterwell.record").Class("PageField", ShownField);
