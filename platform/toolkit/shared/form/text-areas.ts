import { escapeMarkup, KLOR } from "#lib/utils";
import {
  type Accessors,
  type Defaults,
  isWriting,
  measureSoon,
  TextAreaField,
  type TextFieldOptions,
} from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.textarea": typeof KLORTextAreaField;
    "klor.field.textareaextended": typeof KLORTextAreaFieldExtended;
  }
}

export class KLORTextAreaField<Options extends TextFieldOptions = TextFieldOptions> extends TextAreaField<Options> {
  static override readonly options: Defaults<KLORTextAreaField> = { ...TextAreaField.options, enableBarcode: true };

  /** Without a label above it, the text fills the height of its field. */
  protected override updateLabelAlign(align: string): void {
    super.updateLabelAlign(align);
    this.element.classList.toggle("dpx-full-height-textarea", align === "left");
  }
}

export interface ExtendedTextAreaOptions extends TextFieldOptions {
  /** The link behind a text that doesn't fit: `moreLink` if it can only be read, `editLink` if it can be edited. */
  moreLink?: string;
  editLink?: string;
}

const CONTENT =
  '<div class="klor-editor-link" style="display: none">{{link}}</div> <span class="klor-long-text">{{text}}</span>';

/** Shows a long text, which is edited in a dialog. A tap fires "onreadonlytap", on which the screen opens that dialog. */
export interface KLORTextAreaFieldExtended
  extends Accessors<Required<Pick<ExtendedTextAreaOptions, "moreLink" | "editLink">>> {}
export class KLORTextAreaFieldExtended extends KLORTextAreaField<ExtendedTextAreaOptions> {
  static override readonly options: Defaults<KLORTextAreaFieldExtended> = {
    ...KLORTextAreaField.options,
    cls: "x-field-textarea-extended",
    moreLink: "...",
    editLink: "...",
  };

  override initialize(): void {
    super.initialize();
    this.generateReadOnlyLabel();
    this.inputElement.hidden = true;
    this.addCls(`klor-textarea-extended-${this.getReadOnly() ? "readonly" : "editable"}-indicator`);
    const label = this.__readOnlyLabel!;
    label.tabIndex = 0;
    label.role = "button";
    label.id = `${this.getId()}-text`;
    label.setAttribute("aria-labelledby", `${this.__labelElement.id} ${label.id}`);
    label.addEventListener("keydown", (event) => this.#openByKey(event), { signal: this.__lifetime });
    const observer = new ResizeObserver(() => this.#showLinkSoon());
    observer.observe(label);
    this.__lifetime.addEventListener("abort", () => observer.disconnect());
    this.updateReadonlyUI();
  }

  /** The text is shown in place of the input, and gets the focus. */
  override get focusElement(): HTMLElement {
    return this.__readOnlyLabel ?? super.focusElement;
  }

  /**
   * Opens the dialog by Enter, by a blank or by typing, which continues in the dialog. Enter and the blank are stopped here,
   * since they would press a button there.
   */
  #openByKey(event: KeyboardEvent): void {
    const isOpening = event.key === "Enter" || event.key === " ";
    const mayWrite = !this.getReadOnly() && !this.getDisabled();
    if (!isOpening && !(mayWrite && isWriting(event))) return;
    if (isOpening) event.preventDefault();
    this.onreadonlytap();
  }

  override updateReadOnlyValue(_field?: unknown, value: unknown = this.getValue()): void {
    this.setReadOnlyValue(value);
  }

  protected override updateReadOnly(): void {
    this.updateReadonlyUI();
  }

  updateReadonlyUI(): void {
    this.setReadOnlyValue(this.getValue());
  }

  override setReadOnlyValue(text: unknown): void {
    const label = this.__readOnlyLabel;
    if (!label) return;
    const isFixed = this.getReadOnly() || this.getDisabled();
    const invitation = isFixed ? "" : this.getPlaceHolder();
    this.__fillReadOnlyLabel(
      KLOR.string.substitute(CONTENT, {
        link: escapeMarkup((isFixed ? this.getMoreLink() : this.getEditLink()) ?? ""),
        text: escapeMarkup(String(text || invitation || "")) || "&nbsp;",
      }),
    );
    label.classList.toggle("klor-empty-editor", (this.getValue() ?? "") === "");
    this.#showLinkSoon();
  }

  #showLinkSoon(): void {
    measureSoon(this, () => {
      const { isCut } = this;
      return () => this.showLink(isCut);
    });
  }

  /** Whether there is more text than the label can show. */
  get isCut(): boolean {
    const text = this.__readOnlyLabel?.querySelector(".klor-long-text");
    return Boolean(text) && text!.clientHeight < text!.scrollHeight;
  }

  showLink(isCut: boolean): void {
    const link = this.__readOnlyLabel?.querySelector<HTMLElement>(".klor-editor-link");
    if (link) link.style.display = isCut ? "block" : "none";
  }

  override onreadonlytap(): void {
    this.fire("onreadonlytap", this);
  }
}

shareWidget("controls.form.KLORTextAreaField", "klor.field.textarea", KLORTextAreaField);
shareWidget("controls.form.KLORTextAreaFieldExtended", "klor.field.textareaextended", KLORTextAreaFieldExtended);
