import { CheckField, FieldSet, type FieldSetOptions } from "#toolkit/toolkit";

/** A box whose value says whether it is ticked. */
export class Checkbox extends CheckField {
  override getValue(): boolean {
    return this.isChecked();
  }

  override setValue(isChecked: unknown): void {
    this.showStored(isChecked);
  }
}

/** Fields below a common label. */
export class KLORFieldContainer extends FieldSet<FieldSetOptions & { label?: string }> {
  protected override __prepare({ label, ...settings }: FieldSetOptions & { label?: string }): FieldSetOptions {
    return { title: label, ...settings };
  }
}
