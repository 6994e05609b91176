import { CheckField } from "./check-field.ts";

/** A switch. Its value says whether it is on. */
export class ToggleField extends CheckField {
  override initialize(): void {
    super.initialize();
    this.__box.role = "switch";
    this.__box.classList.add("x-switch");
  }

  override getValue(): boolean {
    return this.isChecked();
  }

  /** A tap changes only whether the switch is on, so the value may seem to be the same. */
  override setValue(value: unknown): void {
    super.setValue(value);
    this.updateValue(value);
  }

  protected override updateValue(value: unknown): void {
    this.setChecked([true, "true", 1].includes(value as boolean));
  }
}
