import { isTrue } from "#lib/utils";
import { CheckField, type Defaults, type Field, NumberField, TextField } from "#toolkit/toolkit";
import type { Attribute } from "./stored-attributes.ts";

/** The field for an attribute on the screen. */
export class AttributeField {
  readonly widget?: Field;
  /**
   * The stored value as the widget returns it, since the same value can be written in several ways. Only a different value
   * counts as an edit.
   */
  #known: Attribute["defaultValue"];

  constructor(
    readonly attribute: Attribute,
    isFixed: boolean,
  ) {
    this.widget = createWidget(attribute, isFixed || attribute.readOnly === "YES");
    this.#known = this.#value;
  }

  /** The new value if it has changed since the last call. */
  takeEdit(): Attribute["defaultValue"] | undefined {
    const value = this.#value;
    if (value === this.#known) return undefined;
    this.#known = value;
    return value;
  }

  /** Whether the text can't be stored in an attribute of this kind. */
  get isUnusable(): boolean {
    return this.widget instanceof TextField && this.widget.getIsInvalid();
  }

  get #value(): Attribute["defaultValue"] {
    if (this.isUnusable) return this.#known;
    return (this.widget?.getStored() ?? "") as Attribute["defaultValue"];
  }
}

/** Undefined for kinds of values that have no widget. */
function createWidget({ label, unit, format, defaultValue: value }: Attribute, disabled: boolean): Field | undefined {
  const common = { label: `${label} (${unit ?? ""})`, labelAlign: "top" as const, disabled, clearIcon: false };
  switch (format?.toLowerCase()) {
    case "text":
      return TextField.create({ ...common, value: value ?? "" });
    case "number":
      // some offices write "4,5" or "10 to 12" into number attributes
      if (Number.isNaN(Number(value ?? ""))) return TextField.create({ ...common, value });
      return MeasuredField.create({ ...common, value: value ?? "" });
    case "boolean":
      return CheckField.create({ ...common, label, checked: isTrue(value) });
    default:
      return undefined;
  }
}

/** A number with all its measured decimals. The arrow keys don't change it. */
class MeasuredField extends NumberField {
  static override readonly options: Defaults<MeasuredField> = {
    ...NumberField.options,
    stepValue: "any",
    precision: null,
  };

  override initialize(): void {
    super.initialize();
    const keep = (event: KeyboardEvent) => ["ArrowUp", "ArrowDown"].includes(event.key) && event.preventDefault();
    this.__input.addEventListener("keydown", keep, { signal: this.__lifetime });
  }
}
