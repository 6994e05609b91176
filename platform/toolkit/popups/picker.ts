import { Button, type ButtonOptions } from "../controls/button.ts";
import type { PanelOptions } from "../controls/panel.ts";
import { Toolbar } from "../controls/title-bar.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import type { Container, Item } from "../core/container.ts";
import { texts } from "../own-texts.ts";
import { Sheet } from "./sheet.ts";

export interface PickerOptions extends PanelOptions {
  /** True for the button's own caption, a text for another one, false for no button. */
  doneButton?: boolean | string | ButtonOptions;
  cancelButton?: boolean | string | ButtonOptions;
}

/** A dialog to choose something. Done fires "change" (picker, value), Cancel fires "cancel" (picker). */
export interface Picker<Options extends PickerOptions = PickerOptions>
  extends Accessors<Omit<PickerOptions, keyof PanelOptions>> {
  readonly __settings: Options;
}
export class Picker<Options extends PickerOptions = PickerOptions> extends Sheet<Options> {
  static override readonly options: Defaults<Picker> = {
    ...Sheet.options,
    cls: "x-picker",
    layout: "vbox",
    doneButton: true,
    cancelButton: true,
  };

  #toolbar?: Container;

  override initialize(): void {
    super.initialize();
    if (!this.#toolbar) this.setToolbar(this.#ownToolbar());
    this.on("escape", () => this.cancel(), undefined, { own: true });
  }

  #ownToolbar(): Container {
    const cancel = buttonOf(this.getCancelButton(), texts.cancel, () => this.cancel());
    const done = buttonOf(this.getDoneButton(), texts.done, () => this.onDoneButtonTap());
    done?.addCls("x-main-button");
    const items = [cancel, done].filter((button) => button !== undefined);
    return Toolbar.create({ docked: "bottom", items });
  }

  getToolbar(): Container | undefined {
    return this.#toolbar;
  }

  /** Replaces the buttons with the caller's own bar. */
  setToolbar(toolbar: Item | null): void {
    this.#toolbar?.destroy();
    this.#toolbar = toolbar ? this.add<Container>(toolbar) : undefined;
  }

  getValue(): unknown {
    return undefined;
  }

  onDoneButtonTap(): void {
    this.fire("change", this, this.getValue());
    this.hide();
  }

  /** Closes the picker without a change. */
  cancel(): void {
    this.fire("cancel", this);
    this.hide();
  }
}

/** Creates a button from a setting, which has three forms. */
export function buttonOf(
  setting: boolean | string | ButtonOptions | undefined,
  caption: string,
  handler: () => void,
): Button | undefined {
  if (setting === false || setting === undefined || setting === null) return undefined;
  const given = typeof setting === "string" ? { text: setting } : setting === true ? {} : setting;
  return Button.create({ text: caption, handler, ...given });
}
