import type { Accessors } from "../core/configurable.ts";
import { Container, type ContainerOptions } from "../core/container.ts";

export interface TitleBarOptions extends ContainerOptions {
  /** Markup: whoever gives it has escaped what comes from records. */
  title?: string;
  titleAlign?: "left" | "center" | "right";
}

/** A heading, with buttons beside it. */
export interface TitleBar<Options extends TitleBarOptions = TitleBarOptions>
  extends Accessors<Omit<TitleBarOptions, keyof ContainerOptions>> {
  readonly settings: Options;
}
export class TitleBar<Options extends TitleBarOptions = TitleBarOptions> extends Container<Options> {
  static override readonly options: TitleBarOptions & Record<string, unknown> = {
    layout: { type: "hbox", align: "center" },
    defaultType: "klor.button",
    titleAlign: "center",
    title: undefined,
  };

  readonly #title = document.createElement("h2");

  protected override construct(): void {
    this.element.classList.add("x-title-bar");
    this.#title.className = "x-title";
    this.#title.hidden = true;
    this.element.append(this.#title);
    super.construct();
  }

  protected updateTitle(title: string): void {
    this.#title.innerHTML = title ?? "";
    this.#title.hidden = title === undefined || title === null;
  }

  protected updateTitleAlign(align: string): void {
    this.element.dataset["title"] = align;
  }
}

/** A row of buttons, mostly at an edge of what they work on. */
export class Toolbar<Options extends TitleBarOptions = TitleBarOptions> extends TitleBar<Options> {
  static override readonly options: TitleBarOptions & Record<string, unknown> = {};

  protected override construct(): void {
    this.element.classList.add("x-toolbar");
    this.element.setAttribute("role", "toolbar");
    super.construct();
  }
}
