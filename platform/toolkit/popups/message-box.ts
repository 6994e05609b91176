import type { ButtonOptions } from "../controls/button.ts";
import type { PanelOptions } from "../controls/panel.ts";
import { Toolbar } from "../controls/title-bar.ts";
import { captionMarkup } from "../core/captions.ts";
import type { Component } from "../core/component.ts";
import type { Defaults } from "../core/configurable.ts";
import type { Item, ItemSettings } from "../core/container.ts";
import { TextAreaField } from "../fields/text-area-field.ts";
import { TextField } from "../fields/text-field.ts";
import { Sheet } from "./sheet.ts";

export type BoxButton = ButtonOptions & ItemSettings;

/** The content of a message box. */
export interface Question {
  /** Markup; none for a box without a title bar. */
  title?: string | null;
  /** Markup. */
  message?: string;
  buttons?: BoxButton[];
  /** Asks for a text, of several lines or one. */
  input?: { multiLine: boolean; value?: string };
  /** Further components below the message. */
  items?: Item[];
  /** Gets the item id of the pressed button (or its text, if it has none), and what was typed. The box is hidden by then. */
  answer?: (buttonId: string, text?: string) => void;
}

export interface MessageBoxOptions extends PanelOptions {
  /** The buttons of a box that is shown without a question. Each hides the box before its handler runs. */
  buttons?: BoxButton[];
}

/** A message with buttons, and perhaps a text to type. */
export class MessageBox<Options extends MessageBoxOptions = MessageBoxOptions> extends Sheet<Options> {
  static override readonly options: Defaults<MessageBox> = {
    ...Sheet.options,
    cls: "x-message-box",
    buttons: undefined,
  };

  #input?: TextField;
  #ownBar?: Toolbar;

  protected updateButtons(buttons: BoxButton[]): void {
    this.#ownBar?.destroy();
    this.#ownBar = this.add(this.#buttonBar(buttons));
  }

  ask({ title, message = "", buttons = [], input, items = [], answer }: Question): this {
    if (title !== undefined && title !== null) this.setTitle(title);
    const text = Object.assign(document.createElement("div"), {
      className: "x-message",
      innerHTML: captionMarkup(message),
    });
    this.innerElement.before(text);
    if (input) {
      const Input = input.multiLine ? TextAreaField : TextField;
      this.#input = Input.create({ value: input.value ?? "", clearIcon: false });
      this.#input.__input.autofocus = true; // a long message would get the focus otherwise, since it scrolls
      this.#input.__input.ariaLabel = text.textContent || (title ?? "");
      this.add(this.#input);
    }
    this.add(items);
    const bar = this.add<Toolbar>(this.#buttonBar(buttons, answer));
    if (!input?.multiLine) this.#input?.on("action", () => mainButtonOf(bar)?.element.click());
    this.show();
    this.#describe(text);
    return this;
  }

  #buttonBar(buttons: BoxButton[], answer?: Question["answer"]): Toolbar {
    const bar = Toolbar.create({ docked: "bottom", cls: "x-message-buttons", items: buttons });
    for (const [position, button] of bar.getInnerItems().entries()) {
      const press = () => {
        this.hide();
        answer?.(button.getItemId() ?? buttons[position]?.text ?? "", this.#input?.getValue() as string | undefined);
      };
      button.on("tap", press, undefined, { order: "before" });
    }
    return bar;
  }

  /** Makes screen readers read the message when the box opens. */
  #describe(text: HTMLElement): void {
    const layer = this.__floating.layer;
    if (!layer) return;
    text.id = `${this.getId()}-message`;
    layer.role = "alertdialog";
    layer.setAttribute("aria-describedby", text.id);
    if (!this.getTitle()) layer.setAttribute("aria-labelledby", text.id);
  }
}

/** The button that the Enter key presses. */
function mainButtonOf(bar: Toolbar): Component | undefined {
  const buttons = bar.getInnerItems();
  return buttons.find(({ element }) => element.classList.contains("x-main-button")) ?? buttons[0];
}
