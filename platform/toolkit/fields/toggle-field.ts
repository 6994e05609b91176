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

  protected override updateValue(value: unknown): void {
    this.setChecked([true, "true", 1].includes(value as boolean));
  }
}
