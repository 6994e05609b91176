import { texts } from "../texts.ts";
import { NumberField, type NumberFieldOptions } from "./number-field.ts";

/** A number with a button to lower it and one to raise it. Fires "spin" (field, value, "up" or "down"). */
export class SpinnerField extends NumberField {
  static override readonly options: NumberFieldOptions & Record<string, unknown> = { stepValue: 1, clearIcon: false };

  protected override initialize(): void {
    super.initialize();
    this.input.after(this.#button("−", texts.less, "down"), this.#button("+", texts.more, "up"));
  }

  #button(sign: string, label: string, direction: "up" | "down"): HTMLButtonElement {
    const button = Object.assign(document.createElement("button"), { type: "button", textContent: sign });
    button.className = "x-spin";
    button.ariaLabel = label;
    button.addEventListener("click", () => this.#spin(direction), { signal: this.lifetime });
    return button;
  }

  #spin(direction: "up" | "down"): void {
    const step = Number(this.getStepValue()) || 1;
    const value = Number(this.getValue() ?? 0) + (direction === "up" ? step : -step);
    this.setValue(Math.min(Math.max(value, this.getMinValue() ?? -Infinity), this.getMaxValue() ?? Infinity));
    this.fire("spin", this, this.getValue(), direction);
  }
}
