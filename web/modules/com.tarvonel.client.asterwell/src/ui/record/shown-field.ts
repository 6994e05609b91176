import { KLOR } from "#lib/utils";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type { TransactionField } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/transaction-describe";
import { TextField } from "#toolkit/toolkit";
import { choicesFor } from "./dependent-picklists.ts";
import { ChoiceField, createWidget, type PageContext, SeveralChoicesField } from "./field-widgets.ts";
import type { PageField } from "./page-fields.ts";
import type { RecordField } from "./record-field.ts";

/** A field on its page. It knows what it was given, so that nothing is saved that nobody has changed. */
export class ShownField {
  readonly widget: RecordField;
  /** What the widget made of the record's value. The office may allow less by now than the record has. */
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

  /** A locked record takes no changes. */
  lock(isLocked: boolean): void {
    this.widget.setDisabled(isLocked || this.readOnly);
  }

  show(record: Values): void {
    if (this.widget instanceof TextField) this.#forgetEarlier(this.widget);
    this.widget.showStored(record[this.name] ?? "", record["Id"]);
    this.#know();
  }

  /** It may have been another record's, and so may be what no record can take. */
  #forgetEarlier(widget: TextField): void {
    if (widget.getIsInvalid()) widget.input.value = "";
    widget.hideUndoIcon();
    widget.showClearIcon();
  }

  /** Offers the choices that go with the rest of the record. */
  offerChoices(record: Values): void {
    const { describe } = this.info;
    if (!describe.dependentPicklist) return;
    const choices = choicesFor(describe, record, this.context.described);
    if (this.widget instanceof ChoiceField || this.widget instanceof SeveralChoicesField) this.widget.offer(choices);
  }

  #know(): void {
    this.#given = { value: this.#value, isInvalid: this.widget.getIsInvalid() };
    this.mark();
  }

  /** Shows whether the record lacks something here, or can't take it. */
  mark(): void {
    this.widget.toggleCls("x-invalid", this.isMissing || this.content === "unusable");
  }

  /** What the technician has made of what the field was given; "unusable" is what no record can take. */
  get content(): "as given" | "edited" | "unusable" {
    const isSame = this.#value === this.#given.value;
    if (this.widget.getIsInvalid() && !(isSame && this.#given.isInvalid)) return "unusable";
    return isSame || this.widget.getDisabled() ? "as given" : "edited";
  }

  /** Whether the record needs a value here and has none. */
  get isMissing(): boolean {
    return this.required && !this.widget.getDisabled() && this.#value === "";
  }

  /** What the technician has made of the record here. */
  takeEdit(): Values {
    this.#know();
    return { ...this.widget.getCompanions?.(), ...this.typed };
  }

  /** What stands here so far. */
  get typed(): Values {
    return { [this.name]: this.#value };
  }

  get #value(): string | number {
    const value = this.widget.getStored() ?? "";
    if (Array.isArray(value)) return value.join(";");
    if (typeof value === "number") return value;
    return String(value).trim() && String(value); // blanks alone are no value, least of all where one is required
  }
}

KLOR.Package("com.tarvonel.client.asterwell.record").Class("PageField", ShownField);
