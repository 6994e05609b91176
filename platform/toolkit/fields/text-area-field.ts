import { TextField, type TextFieldOptions } from "./text-field.ts";

/** A text of several lines. */
export class TextAreaField<Options extends TextFieldOptions = TextFieldOptions> extends TextField<Options> {
  static override readonly options: TextFieldOptions & Record<string, unknown> = {};

  protected override createInputElement(): HTMLTextAreaElement {
    return Object.assign(document.createElement("textarea"), { rows: 3 });
  }

  /** A long text can still be scrolled and read. */
  protected override blockInput(isBlocked: boolean): void {
    this.input.readOnly = isBlocked;
    this.input.ariaDisabled = isBlocked ? "true" : null;
    this.icon("klor-barcode-icon").inert = isBlocked;
  }

  /** A text area has no type of input. */
  protected override updateInputType(): void {}
}
