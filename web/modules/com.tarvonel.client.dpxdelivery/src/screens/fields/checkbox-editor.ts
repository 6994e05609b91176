import { Event } from "#lib/api";
import { translatePageWords } from "#toolkit/core/texts";
import { KLORCheckboxField } from "#toolkit/shared/form";
import type { CheckFieldOptions, Defaults } from "#toolkit/toolkit";
import type { DPXPageField } from "../../engine.ts";
import { followField } from "./follow-field.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.field.checkbox": typeof CheckboxField;
  }
}

/** A check box, or "Yes" or "No" if it is read-only. Fires "ticked" (editor) only when the technician has changed it. */
export class CheckboxField extends KLORCheckboxField {
  static override readonly options: Defaults<CheckboxField> = { ...KLORCheckboxField.options, useReadOnlyLabel: true };

  compositionMetamodel?: DPXPageField;

  override initialize(): void {
    super.initialize();
    this.__box.addEventListener("change", () => this.fire("ticked", this), { signal: this.__lifetime });
    const field = this.compositionMetamodel;
    if (!field) return;
    const tell = () => {
      this.triggerValueChangedEvent();
      this.triggerAfterValueChangedEvent();
    };
    this.on("change", tell, undefined, { own: true });
    // with a new record type, picklists that depend on this field offer other choices
    followField(this, field, "PARENT_CHANGED", () => this.triggerValueChangedEvent());
  }

  /** If it is read-only, its label is placed like those of other fields. */
  protected override applyLabelAlign(align: CheckFieldOptions["labelAlign"]): CheckFieldOptions["labelAlign"] {
    return align;
  }

  override getValue(): boolean {
    return this.isChecked();
  }

  override setValue(value: unknown): void {
    this.setValueHandler(value);
  }

  override setValueHandler(value: unknown): void {
    const wasChecked = this.isChecked();
    super.setValueHandler(value);
    // an unticked box is a value too, and picklists may be waiting for it
    if (this.isChecked() === wasChecked) this.triggerValueChangedEvent();
  }

  override getReadOnlyValue(value: unknown): string {
    return value ? translatePageWords("YES") : translatePageWords("NO");
  }

  triggerValueChangedEvent(): void {
    this.compositionMetamodel?.triggerEvent(new Event("CHANGED", this, { value: String(this.isChecked()) }));
  }

  triggerAfterValueChangedEvent(): void {
    this.compositionMetamodel?.triggerEvent(new Event("AFTER_CHANGED", this, {}));
  }
}
