import { Carousel, type CarouselOptions } from "#toolkit/shared/controls";
import { Component } from "#toolkit/toolkit";

/** Shows pictures one after another. */
export class KLORCarousel extends Carousel {
  static override readonly options: CarouselOptions & Record<string, unknown> = { interval: 6000 };

  /** Each element in the markup is one picture. */
  setContent(markup: string): void {
    const { content } = Object.assign(document.createElement("template"), { innerHTML: markup });
    this.removeAll();
    this.add([...content.children].map(({ outerHTML }) => Component.create({ html: outerHTML })));
  }
}
