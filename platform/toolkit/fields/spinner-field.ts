import type { Defaults } from "../core/configurable.ts";
import { texts } from "../own-texts.ts";
import { NumberField } from "./number-field.ts";

/** A number with a button to lower it and one to raise it. Fires "spin" (field, value, "up" or "down"). */
export class SpinnerField extends NumberField {
  static override readonly options: Defaults<SpinnerField> = { ...NumberField.options, stepValue: 1, clearIcon: false };

  override initialize(): void {
    super.initialize();
    this.__input.after(this.#button("−", texts.less, "down"), this.#button("+", texts.more, "up"));
  }

  #button(sign: string, label: string, direction: "up" | "down"): HTMLButtonElement {
    const button = Object.assign(document.createElement("button"), { type: "button", textContent: sign });
    button.className = "x-spin";
    button.ariaLabel = label;
    button.addEventListener("click", () => this.#spin(direction), { signal: this.__lifetime });
    return button;
  }

  #spin(direction: "up" | "down"): void {
    this.count(direction === "up" ? 1 : -1);
    this.fire("spin", this, this.getValue(), direction);
  }
}
