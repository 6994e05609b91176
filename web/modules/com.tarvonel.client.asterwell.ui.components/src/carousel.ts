import { Carousel } from "#toolkit/shared/controls";
import { Component, type Defaults } from "#toolkit/toolkit";

/** Shows pictures one after another. */
export class KLORCarousel extends Carousel {
  static override readonly options: Defaults<KLORCarousel> = { ...Carousel.options, interval: 6000 };

  /** Each element in the markup is one picture. */
  setContent(markup: string): void {
    const { content } = Object.assign(document.createElement("template"), { innerHTML: markup });
    this.removeAll();
    this.add([...content.children].map(({ outerHTML }) => Component.create({ html: outerHTML })));
  }
}
