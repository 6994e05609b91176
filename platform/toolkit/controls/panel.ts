import type { ComponentOptions } from "../core/component.ts";
import type { Accessors } from "../core/configurable.ts";
import { Container, type ContainerOptions, type Item } from "../core/container.ts";

export interface PanelOptions extends ContainerOptions {
  /** Markup; a panel without a title has no bar. */
  title?: string;
}

export interface Panel<Options extends PanelOptions = PanelOptions>
  extends Accessors<Omit<PanelOptions, keyof ContainerOptions>> {
  readonly settings: Options;
}

/** A container that may have a title bar. */
export class Panel<Options extends PanelOptions = PanelOptions> extends Container<Options> {
  static override readonly options: PanelOptions & ComponentOptions & Record<string, unknown> = { title: undefined };

  #header?: Container;

  protected override construct(): void {
    this.element.classList.add("x-panel");
    super.construct();
  }

  protected updateTitle(title: string): void {
    const bar = this.getHeader();
    bar.setHidden(title === undefined || title === null);
    bar.element.querySelector(".x-title")!.innerHTML = title ?? "";
  }

  /** The title bar, which also takes components. */
  getHeader(): Container {
    if (!this.#header) {
      this.#header = Container.create({ docked: "top", cls: "x-title-bar", layout: "hbox" });
      const title = Object.assign(document.createElement("h2"), { className: "x-title" });
      this.#header.element.prepend(title);
      this.add(this.#header as unknown as Item);
    }
    return this.#header;
  }
}
