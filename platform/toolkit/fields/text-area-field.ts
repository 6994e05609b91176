import { TextField, type TextFieldOptions } from "./text-field.ts";

/** A text of several lines. */
export class TextAreaField<Options extends TextFieldOptions = TextFieldOptions> extends TextField<Options> {
  static override readonly options: TextFieldOptions & Record<string, unknown> = {};

  protected override createInputElement(): HTMLTextAreaElement {
    return Object.assign(document.createElement("textarea"), { rows: 3 });
  }

  /** A text area has no type of input. */
  protected override updateInputType(): void {}
}
