import type { Accessors, Defaults } from "../core/configurable.ts";
import { Field, type FieldOptions } from "./field.ts";

export interface CheckFieldOptions extends FieldOptions {
  checked?: boolean;
  /** Shows a read-only box as text, like any other field. */
  useReadOnlyLabel?: boolean;
}

/** A check box with its label. `value` is what the box stands for in a group; `checked` tells whether it is ticked. */
export interface CheckField<Options extends CheckFieldOptions = CheckFieldOptions>
  extends Accessors<Pick<CheckFieldOptions, "checked" | "useReadOnlyLabel">> {
  readonly __settings: Options;
}
export class CheckField<Options extends CheckFieldOptions = CheckFieldOptions> extends Field<Options> {
  static override readonly options: Defaults<CheckField> = {
    ...Field.options,
    useReadOnlyLabel: false,
    checked: false,
  };

  protected __createInput(): HTMLElement {
    return Object.assign(document.createElement("input"), { type: this.__inputType, className: "x-check" });
  }

  protected get __inputType(): "checkbox" | "radio" {
    return "checkbox";
  }

  protected get __box(): HTMLInputElement {
    return this.inputElement as HTMLInputElement;
  }

  override initialize(): void {
    super.initialize();
    const { __lifetime: signal } = this;
    // a read-only box can be reached and read, but not changed
    this.__box.addEventListener("click", (event) => this.getReadOnly() && event.preventDefault(), { signal });
    this.__box.addEventListener("change", () => this.setChecked(this.__box.checked), { signal });
    this.__box.addEventListener("focus", (event) => this.fire("focus", this, event), { signal });
    this.__box.addEventListener("blur", (event) => this.fire("blur", this, event), { signal });
  }

  protected updateName(name: string): void {
    this.__box.name = name;
  }

  protected __showValue(value: unknown): void {
    this.__box.value = String(value ?? "");
  }

  override showStored(value: unknown): void {
    this.setChecked(value === true || value === "true");
  }

  override getStored(): unknown {
    return this.isChecked();
  }

  isChecked(): boolean {
    return this.getChecked() === true;
  }

  check(): void {
    this.setChecked(true);
  }

  uncheck(): void {
    this.setChecked(false);
  }

  protected updateChecked(isChecked: boolean, old?: boolean): void {
    this.__box.checked = isChecked;
    if (old === undefined) return;
    this.fire(isChecked ? "check" : "uncheck", this);
    this.fire("change", this, isChecked, old);
  }

  protected override __hidesInput(): boolean {
    return this.getUseReadOnlyLabel() === true;
  }
}

/** A radio button. Only one of those with the same name is checked. */
export class RadioField<Options extends CheckFieldOptions = CheckFieldOptions> extends CheckField<Options> {
  protected override get __inputType(): "checkbox" | "radio" {
    return "radio";
  }

  override initialize(): void {
    super.initialize();
    this.on("added", () => this.updateName(this.getName()!), undefined, { own: true });
  }

  /**
   * Adds the parent's id to the name. For the browser, all radio buttons of a name in the page are one group, but two screens
   * may each have one.
   */
  protected override updateName(name: string): void {
    this.__box.name = `${this.parent?.getId() ?? ""} ${name}`;
  }

  /** The value of the group's checked button. */
  getGroupValue(): unknown {
    const checked = [this as RadioField, ...this.#others()].find((each) => each.isChecked());
    return checked ? checked.getValue() : null;
  }

  setGroupValue(value: unknown): void {
    for (const each of [this as RadioField, ...this.#others()]) each.setChecked(each.getValue() === value);
  }

  /** Does nothing, since the whole group tells screen readers of these states. */
  protected override __tell(): void {}

  protected override updateChecked(isChecked: boolean, old?: boolean): void {
    if (isChecked) for (const other of this.#others()) other.setChecked(false);
    super.updateChecked(isChecked, old);
  }

  #others(): RadioField[] {
    const isOther = (item: unknown): item is RadioField =>
      item instanceof RadioField && item !== (this as unknown) && item.getName() === this.getName();
    return (this.parent?.getInnerItems() ?? []).filter(isOther);
  }
}
