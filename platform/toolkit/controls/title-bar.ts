import { captionMarkup } from "../core/captions.ts";
import type { Component, Edge } from "../core/component.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import { Container, type ContainerOptions } from "../core/container.ts";

export interface TitleBarOptions extends ContainerOptions {
  /** Markup. The caller escapes values from records. */
  title?: string;
  titleAlign?: "left" | "center" | "right";
}

/** A heading with buttons. Buttons that are docked to the left or right are on that side of the heading; others follow it. */
export interface TitleBar<Options extends TitleBarOptions = TitleBarOptions>
  extends Accessors<Omit<TitleBarOptions, keyof ContainerOptions>> {
  readonly __settings: Options;
}
export class TitleBar<Options extends TitleBarOptions = TitleBarOptions> extends Container<Options> {
  static override readonly options: Defaults<TitleBar> = {
    ...Container.options,
    layout: { type: "hbox", align: "center" },
    defaultType: "klor.button",
    titleAlign: "center",
    title: undefined,
  };

  readonly #title = document.createElement("h2");
  #sides?: Record<"left" | "right", HTMLElement>;

  protected override __construct(): void {
    this.element.classList.add("x-title-bar");
    this.#title.className = "x-title";
    this.#title.hidden = true;
    this.element.append(this.#title);
    super.__construct();
  }

  protected override updateId(id: string, old?: string): void {
    super.updateId(id, old);
    this.#title.id = `${id}-title`;
  }

  /** The first item is the outermost on its side. */
  protected override __dock(item: Component, edge: Edge): void {
    if (edge !== "left" && edge !== "right") {
      super.__dock(item, edge);
      return;
    }
    this.#sides ??= this.#createSides();
    if (edge === "left") this.#sides.left.append(item.element);
    else this.#sides.right.prepend(item.element);
  }

  /** Makes both sides equally wide, so that the heading is centred. */
  #createSides(): Record<"left" | "right", HTMLElement> {
    const [left, right] = ["left", "right"].map((side) => {
      const element = Object.assign(document.createElement("div"), { className: "x-bar-side" });
      element.dataset["side"] = side;
      return element;
    });
    this.#title.before(left!);
    this.innerElement.after(right!);
    return { left: left!, right: right! };
  }

  protected updateTitle(title: string): void {
    this.#title.innerHTML = captionMarkup(title);
    this.#title.hidden = title === undefined || title === null;
  }

  /** A button may also name its side with `align`. */
  protected override __place(item: Component, index: number): void {
    const { align } = item as { align?: Edge };
    if (align) item.setDocked(align);
    super.__place(item, index);
  }

  protected updateTitleAlign(align: string): void {
    this.element.dataset["title"] = align;
  }
}

/** A row of buttons, usually at an edge of what they act on. */
export class Toolbar<Options extends TitleBarOptions = TitleBarOptions> extends TitleBar<Options> {
  protected override __construct(): void {
    this.element.classList.add("x-toolbar");
    this.element.setAttribute("role", "toolbar");
    super.__construct();
  }
}
