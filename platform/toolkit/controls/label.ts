import { captionMarkup } from "../core/captions.ts";
import { Component, type ComponentOptions, type Length } from "../core/component.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";

export interface LabelOptions extends ComponentOptions {
  /** A caption, like that of a button. `html` takes precedence over it. */
  text?: string;
}

/** A piece of text. */
export class Label<Options extends LabelOptions = LabelOptions> extends Component<Options> {
  protected override __prepare(settings: Options): Options {
    const { text, html = text === undefined ? undefined : captionMarkup(text) } = settings;
    return { ...settings, html };
  }

  getText(): string | undefined {
    return this.getHtml();
  }

  setText(text: string): void {
    this.setHtml(captionMarkup(text));
  }

  protected override __createElement(): HTMLElement {
    return Object.assign(document.createElement("div"), { className: "x-label" });
  }
}

/** Free space of a given width, or as much as the neighbours leave. */
export class Spacer extends Component {
  override initialize(): void {
    super.initialize();
    this.element.classList.add("x-spacer");
    const width: Length | undefined = this.getWidth();
    if (width === undefined && this.getFlex() === undefined) this.setFlex(1);
  }
}

export interface ImageOptions extends ComponentOptions {
  /** The address of the picture. Without one, a style class supplies it. */
  src?: string;
  alt?: string;
}

export interface Image extends Accessors<Pick<ImageOptions, "src" | "alt">> {
  readonly __settings: ImageOptions;
}
export class Image extends Component<ImageOptions> {
  static override readonly options: Defaults<Image> = { ...Component.options, src: undefined, alt: "" };

  readonly #image = document.createElement("img");

  protected override __construct(): void {
    this.element.classList.add("x-image");
    super.__construct();
  }

  protected updateSrc(src: string): void {
    this.#image.src = src;
    this.element.append(this.#image);
  }

  protected updateAlt(alt: string): void {
    this.#image.alt = alt;
  }
}
