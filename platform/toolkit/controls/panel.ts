import type { Accessors, Defaults } from "../core/configurable.ts";
import { Container, type ContainerOptions } from "../core/container.ts";
import { TitleBar } from "./title-bar.ts";

export interface PanelOptions extends ContainerOptions {
  /** Markup; a panel without a title has no bar. */
  title?: string;
}

/** A container that may have a title bar. */
export interface Panel<Options extends PanelOptions = PanelOptions>
  extends Accessors<Omit<PanelOptions, keyof ContainerOptions>> {
  readonly __settings: Options;
}
export class Panel<Options extends PanelOptions = PanelOptions> extends Container<Options> {
  static override readonly options: Defaults<Panel> = { ...Container.options, title: undefined };

  #header?: TitleBar;

  protected override __construct(): void {
    this.element.classList.add("x-panel");
    super.__construct();
  }

  protected updateTitle(title: string): void {
    const hasTitle = title !== undefined && title !== null;
    if (!hasTitle && !this.#header) return;
    this.getHeader().setTitle(title);
    this.getHeader().setHidden(!hasTitle);
    this.fire("titlechange", this, title);
  }

  /** The title bar, to which components can be added. */
  getHeader(): TitleBar {
    if (!this.#header) {
      this.#header = TitleBar.create({ docked: "top" });
      this.add(this.#header);
    }
    return this.#header;
  }
}
