import { isTrue } from "#lib/utils";
import { CheckField, type Field, NumberField, type NumberFieldOptions, TextField } from "#toolkit/toolkit";
import type { Attribute } from "./stored-attributes.ts";

/** An attribute on the screen. */
export class AttributeField {
  readonly widget?: Field;
  /** What the widget made of the stored value, which may be written in several ways. Only what differs from it was typed. */
  #known: Attribute["defaultValue"];

  constructor(
    readonly attribute: Attribute,
    isFixed: boolean,
  ) {
    this.widget = createWidget(attribute, isFixed || attribute.readOnly === "YES");
    this.#known = this.#value;
  }

  /** What has been typed since the last call, if anything. */
  takeEdit(): Attribute["defaultValue"] | undefined {
    const value = this.#value;
    if (value === this.#known) return undefined;
    this.#known = value;
    return value;
  }

  /** Whether no attribute of this kind can hold what was typed. */
  get isUnusable(): boolean {
    return this.widget instanceof TextField && this.widget.getIsInvalid();
  }

  get #value(): Attribute["defaultValue"] {
    if (this.isUnusable) return this.#known;
    return (this.widget?.getStored() ?? "") as Attribute["defaultValue"];
  }
}

/** Nothing for kinds of values that have no field. */
function createWidget({ label, unit, format, defaultValue: value }: Attribute, disabled: boolean): Field | undefined {
  const common = { label: `${label} (${unit ?? ""})`, labelAlign: "top" as const, disabled, clearIcon: false };
  switch (format?.toLowerCase()) {
    case "text":
      return TextField.create({ ...common, value: value ?? "" });
    case "number":
      // offices also write "4,5" or "10 to 12"
      if (Number.isNaN(Number(value ?? ""))) return TextField.create({ ...common, value });
      return MeasuredField.create({ ...common, value: value ?? "" });
    case "boolean":
      return CheckField.create({ ...common, label, checked: isTrue(value) });
    default:
      return undefined;
  }
}

/** A number with all the decimals that were measured. Nobody counts it up or down. */
class MeasuredField extends NumberField {
  static override readonly options: NumberFieldOptions & Record<string, unknown> = {
    stepValue: "any",
    precision: null,
  };

  protected override initialize(): void {
    super.initialize();
    const keep = (event: KeyboardEvent) => ["ArrowUp", "ArrowDown"].includes(event.key) && event.preventDefault();
    this.input.addEventListener("keydown", keep, { signal: this.lifetime });
  }
}
