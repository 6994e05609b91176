import { TextField, type TextFieldOptions } from "./text-field.ts";

/** A text of several lines. */
export class TextAreaField<Options extends TextFieldOptions = TextFieldOptions> extends TextField<Options> {
  protected override __createInputElement(): HTMLTextAreaElement {
    return Object.assign(document.createElement("textarea"), { rows: 3 });
  }

  /** Keeps the text from being changed, but lets it be scrolled and read. */
  protected override __blockInput(isBlocked: boolean): void {
    this.__input.readOnly = isBlocked;
    this.__input.ariaDisabled = isBlocked ? "true" : null;
    this.__icon("klor-barcode-icon").inert = isBlocked;
  }

  /** Does nothing, since a text area has no input type. */
  protected override updateInputType(): void {}
}
