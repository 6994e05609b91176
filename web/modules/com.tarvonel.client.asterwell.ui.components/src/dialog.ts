import {
  Button,
  type ButtonOptions,
  type Defaults,
  type PanelOptions,
  Sheet,
  Toolbar,
  viewport,
} from "#toolkit/toolkit";
import { hasKeyboard } from "./device.ts";

export interface DialogOptions extends PanelOptions {
  /** The first one is the main button. */
  buttons?: (Button | ButtonOptions)[];
  /** Shown at the other end of the title bar. */
  titleButtons?: ButtonOptions[];
}

/** A window over the screen, as high as the screen allows. Docked items are placed between its title and the rest. */
export class KLORWindow extends Sheet<DialogOptions> {
  static override readonly options: Defaults<KLORWindow> = { ...Sheet.options, cls: "explorer-dialog" };

  protected override __prepare({ buttons = [], titleButtons = [], ...settings }: DialogOptions): DialogOptions {
    this.#buttons = buttons.map((button) => (button instanceof Button ? button : Button.create(button)));
    this.#titleButtons = titleButtons.map((button) => Button.create(button));
    return settings;
  }

  #buttons: Button[] = [];
  #titleButtons: Button[] = [];

  protected override updateItems(items: PanelOptions["items"]): void {
    this.getHeader().add(this.#titleButtons); // added first, so that the title is above all docked items
    if (items) super.updateItems(items);
  }

  override initialize(): void {
    super.initialize();
    const { element: title } = this.getHeader();
    title.tabIndex = -1;
    title.autofocus = !hasKeyboard(); // otherwise the first field would get the focus, and open the on-screen keyboard
    this.#buttons[0]?.addCls("x-main-button");
    if (this.#buttons.length > 0) {
      this.add(Toolbar.create({ docked: "bottom", cls: "x-message-buttons", items: this.#buttons }));
    }
    this.on("escape", () => this.close(), undefined, { own: true });
  }

  close(): void {
    this.destroy();
  }
}

/**
 * Shows a dialog and resolves with its answer, or with undefined if the technician closes it with Escape.
 *
 *     const products = await openDialog<Model[]>((answer) => ({
 *       title: "Products",
 *       items: [SearchBar.create({ docked: "top", search: (text) => … }), grid],
 *       buttons: [{ text: "Add", handler: () => answer(grid.getSelections()) }, { text: "Cancel", handler: () => answer() }],
 *     }));
 */
export function openDialog<Answer>(
  build: (answer: (given?: Answer) => void) => DialogOptions,
): Promise<Answer | undefined> {
  return new Promise((resolve) => {
    const answer = (given?: Answer) => {
      resolve(given);
      dialog.close();
    };
    const dialog = KLORWindow.create({ layout: "fit", ...build(answer) });
    dialog.on("destroy", () => resolve(undefined));
    viewport().add(dialog);
    dialog.show();
  });
}
