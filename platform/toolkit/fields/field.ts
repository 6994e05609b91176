import { escapeMarkup } from "#lib/utils";
import { Component, type ComponentOptions, type Length } from "../core/component.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import { changeClasses } from "../core/style-classes.ts";

export interface FieldOptions extends ComponentOptions {
  name?: string;
  value?: unknown;
  label?: string;
  labelAlign?: "left" | "right" | "top" | "bottom";
  labelWidth?: Length;
  /** Style classes of the label and of the input. */
  labelCls?: string;
  inputCls?: string;
  required?: boolean;
  readOnly?: boolean;
  /** Shown if a read-only value is empty. */
  emptyReadonlyTag?: string;
}

/** What is wrong with a field's value. The caller may add to it. */
export interface Validity {
  /** The field's own check failed. */
  isInvalid: boolean;
  /** The field must be filled and isn't. */
  isRequired: boolean;
  /** What the field takes instead of an invalid value, in words that can end a sentence. */
  demand?: string;
}

/**
 * Shows the value of a read-only field. A derived class may put another one in its place, such as a "klor.label", by its own
 * `generateReadOnlyLabel`.
 */
export interface ReadOnlyLabel {
  setHtml(markup: string): void;
  show(): void;
  hide(): void;
  addCls(cls: string): void;
  removeCls(cls: string): void;
  setDisabled(isDisabled: boolean): void;
}

/** A page may have hundreds of read-only fields: a component for each would keep the technician waiting. */
const LABEL: ReadOnlyLabel & ThisType<HTMLElement> = {
  setHtml(markup) {
    this.innerHTML = markup;
  },
  show() {
    this.hidden = false;
  },
  hide() {
    this.hidden = true;
  },
  addCls(cls) {
    this.classList.add(cls);
  },
  removeCls(cls) {
    this.classList.remove(cls);
  },
  setDisabled(isDisabled) {
    this.inert = isDisabled;
  },
};

/**
 * A label and a value. Fires "change" (field, value, old value). A read-only field hides its input and shows the value as
 * text; a class says how with `getReadOnlyValue`.
 */
export interface Field<Options extends FieldOptions = FieldOptions>
  extends Accessors<Omit<FieldOptions, keyof ComponentOptions | "value" | "emptyReadonlyTag">> {
  readonly __settings: Options;
  /** Called on a tap on the read-only text, if the class has this method. */
  onreadonlytap?(): void;
}
export abstract class Field<Options extends FieldOptions = FieldOptions> extends Component<Options> {
  static override readonly options: Defaults<Field> = {
    ...Component.options,
    name: undefined,
    label: undefined,
    labelAlign: "left",
    labelWidth: undefined,
    labelCls: undefined,
    inputCls: undefined,
    required: false,
    value: undefined,
    readOnly: false,
  };

  emptyReadonlyTag = "";
  /** Becomes the `emptyReadonlyTag` when the field gets its first value; see `setValueHandler` of the fields that use it. */
  __emptyReadonlyTag = "";
  /** Whether the read-only text is markup. */
  __allowHtmlValue = false;
  __readOnlyLabel?: HTMLElement & ReadOnlyLabel;
  #readOnlyMarkup?: string;

  /** The row that holds the input and everything beside it. */
  protected readonly __bodyElement = Object.assign(document.createElement("div"), { className: "x-field-body" });
  protected readonly __labelElement = Object.assign(document.createElement("label"), {
    className: "x-field-label",
    hidden: true,
  });
  readonly inputElement: HTMLElement = this.__createInput();
  protected __originalValue: unknown;
  /** False while the field is being created, when changes are not reported. */
  protected __isReady = false;

  protected abstract __createInput(): HTMLElement;

  protected override __construct(): void {
    this.element.classList.add("x-field");
    this.__bodyElement.append(this.inputElement);
    this.element.append(this.__labelElement, this.__bodyElement);
    super.__construct();
  }

  override initialize(): void {
    super.initialize();
    this.resetOriginalValue();
    this.__isReady = true;
    this.on("change", this.updateReadOnlyValue, this, { own: true });
  }

  protected override updateId(id: string, old?: string): void {
    super.updateId(id, old);
    this.focusElement.id = `${id}-input`;
    this.__labelElement.htmlFor = this.focusElement.id;
    this.__labelElement.id = `${id}-label`;
  }

  /** The element that gets the focus. */
  get focusElement(): HTMLElement {
    return this.inputElement;
  }

  override get innerElement(): HTMLElement {
    return this.__bodyElement;
  }

  protected override get __namedElement(): HTMLElement {
    return this.focusElement;
  }

  protected updateLabel(label: string): void {
    this.__labelElement.textContent = label ?? "";
    this.__labelElement.hidden = !label;
  }

  protected updateLabelAlign(align: string): void {
    this.element.dataset["label"] = align;
  }

  protected updateLabelWidth(width: Length): void {
    this.__labelElement.style.flexBasis = typeof width === "number" ? `${width}px` : width;
  }

  protected updateLabelCls(cls: string, old?: string): void {
    changeClasses(this.__labelElement, cls, old);
  }

  protected updateInputCls(cls: string, old?: string): void {
    changeClasses(this.focusElement, cls, old);
  }

  protected updateRequired(isRequired: boolean): void {
    this.element.classList.toggle("x-required", isRequired);
    this.__tell("ariaRequired", isRequired);
  }

  /** Tells screen readers of a state. */
  protected __tell(state: "ariaRequired" | "ariaReadOnly", isOn: boolean): void {
    this.focusElement[state] = isOn ? "true" : null;
  }

  getValue(): unknown {
    return this.readOption("value");
  }

  setValue(value: unknown): void {
    this.writeOption("value", value);
  }

  /** Shows a stored value. Classes override it if they store something other than the field's value. */
  showStored(value: unknown): void {
    this.setValue(value);
  }

  /** The value to store in a record. */
  getStored(): unknown {
    return this.getValue();
  }

  protected updateValue(value: unknown, old: unknown): void {
    this.__showValue(value);
    this.updateReadOnlyValue();
    if (this.__isReady) this.onChange(this as unknown as Field, value, old);
  }

  /** Puts the value into the input. */
  protected abstract __showValue(value: unknown): void;

  /** Reports a change. A class corrects the value here before it is reported. */
  onChange(field: Field, value: unknown, start?: unknown): void {
    this.fire("change", field, this.__toldAs(value), this.__toldAs(start));
  }

  /** The form in which listeners get a value. */
  protected __toldAs(value: unknown): unknown {
    return value;
  }

  reset(): void {
    this.showStored(this.__originalValue);
  }

  /** Makes the current value the one that `reset` restores. */
  resetOriginalValue(): void {
    this.__originalValue = this.getStored();
  }

  isDirty(): boolean {
    return this.getStored() !== this.__originalValue;
  }

  getIsInvalid(): boolean {
    return false;
  }

  isValid(): Validity {
    const value = this.getValue();
    const isEmpty =
      value === null || value === undefined || value === "" || (Array.isArray(value) && value.length === 0);
    return { isInvalid: this.getIsInvalid(), isRequired: this.getRequired() === true && isEmpty };
  }

  /** Whether a read-only field hides its input; a box stays visible. */
  protected __hidesInput(): boolean {
    return true;
  }

  protected updateReadOnly(isReadOnly: boolean, wasReadOnly?: boolean): void {
    if (isReadOnly !== wasReadOnly) {
      const showsText = isReadOnly && this.__hidesInput();
      if (isReadOnly) this.generateReadOnlyLabel();
      if (showsText) this.__readOnlyLabel?.show();
      else this.__readOnlyLabel?.hide();
      this.inputElement.hidden = showsText;
      this.__tell("ariaReadOnly", isReadOnly);
      this.toggleCls("klor-readonly-editor", isReadOnly);
      this.toggleCls("klor-editable-editor", !isReadOnly);
    }
    if (isReadOnly) this.setReadOnlyValue(this.__getReadOnlyValue(this.getValue()));
  }

  generateReadOnlyLabel(): void {
    if (this.__readOnlyLabel) return;
    const label = document.createElement("div");
    label.className = "x-component dpx-readonly-label";
    if (this.onreadonlytap) {
      label.addEventListener("click", (event) => {
        event.preventDefault();
        if (!isMarked(label)) this.onreadonlytap?.();
      });
    }
    this.__bodyElement.append(label);
    this.__readOnlyLabel = Object.assign(label, LABEL);
  }

  updateReadOnlyValue(_field?: unknown, value: unknown = this.getValue()): void {
    if (this.__readOnlyLabel && this.getReadOnly()) this.setReadOnlyValue(this.__getReadOnlyValue(value));
  }

  setReadOnlyValue(text: unknown): void {
    const label = this.__readOnlyLabel;
    if (!label) return;
    const shown = isEmptyText(text) ? this.emptyReadonlyTag : text;
    this.__fillReadOnlyLabel(
      (this.__allowHtmlValue ? String(shown ?? "") : escapeMarkup(String(shown ?? ""))) || "&nbsp;",
    );
    const meant = isEmptyText(shown) ? this.getReadOnlyValue(this.getValue()) : shown;
    if (isEmptyText(meant)) label.addCls("klor-empty-editor");
    else label.removeCls("klor-empty-editor");
  }

  /**
   * Leaves an unchanged text alone: when a sync sets the same value again, somebody may be selecting words or pressing a link.
   */
  protected __fillReadOnlyLabel(markup: string): void {
    if (markup !== this.#readOnlyMarkup) this.__readOnlyLabel!.setHtml(markup);
    this.#readOnlyMarkup = markup;
  }

  __getReadOnlyValue(value: unknown): unknown {
    const text = this.getReadOnlyValue(value);
    return isEmptyText(text) ? this.emptyReadonlyTag : text;
  }

  /** The text that a read-only field shows for a value. */
  getReadOnlyValue(value: unknown): unknown {
    return value;
  }

  focus(): void {
    this.focusElement.focus();
  }

  blur(): void {
    this.focusElement.blur();
  }
}

/** Whether somebody has marked words there, perhaps to copy them. */
function isMarked(element: HTMLElement): boolean {
  const selection = getSelection();
  return selection?.isCollapsed === false && selection.containsNode(element, true);
}

function isEmptyText(text: unknown): boolean {
  return text === "" || text === null || text === undefined;
}
