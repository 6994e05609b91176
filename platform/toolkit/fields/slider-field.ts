import type { Accessors, Defaults } from "../core/configurable.ts";
import { Field, type FieldOptions } from "./field.ts";

export interface SliderFieldOptions extends FieldOptions {
  minValue?: number;
  maxValue?: number;
  increment?: number;
}

/** A number chosen by sliding. Fires "drag" (field, value) on the way and "change" at the end. */
export interface SliderField extends Accessors<Omit<SliderFieldOptions, keyof FieldOptions>> {
  readonly __settings: SliderFieldOptions;
}
export class SliderField extends Field<SliderFieldOptions> {
  static override readonly options: Defaults<SliderField> = {
    ...Field.options,
    minValue: 0,
    maxValue: 100,
    increment: 1,
    value: 0,
  };

  protected __createInput(): HTMLElement {
    return Object.assign(document.createElement("input"), { type: "range", className: "x-slider" });
  }

  get #slider(): HTMLInputElement {
    return this.inputElement as HTMLInputElement;
  }

  override initialize(): void {
    super.initialize();
    const { __lifetime: signal } = this;
    const slider = this.#slider;
    this.__showValue(this.getValue());
    slider.addEventListener("input", () => this.fire("drag", this, slider.valueAsNumber), { signal });
    slider.addEventListener("change", () => this.setValue(slider.valueAsNumber), { signal });
  }

  protected updateMinValue(value: number): void {
    this.#slider.min = String(value);
  }

  protected updateMaxValue(value: number): void {
    this.#slider.max = String(value);
  }

  protected updateIncrement(value: number): void {
    this.#slider.step = String(value);
  }

  protected __showValue(value: unknown): void {
    this.#slider.value = String(value ?? 0);
  }
}
