/*
 * Adds automatic play to the toolkit's carousel: a timer started in `initialize` moves to the next
 * card until `destroy` stops it. The interval is read once, when the timer starts.
 */
import { type ContainerOptions, Carousel as CoreCarousel, type Defaults } from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.carousel": typeof Carousel;
  }
}

export interface CarouselOptions extends ContainerOptions {
  /** Milliseconds that each card stays. */
  interval?: number;
  /** The same, for screens that nest it. */
  config?: { interval?: number };
}

/** Shows its cards one after the other, again and again. */
export class Carousel extends CoreCarousel<CarouselOptions> {
  static override readonly options: Defaults<Carousel> = {
    ...CoreCarousel.options,
    ui: "klor-default",
    interval: 10_000,
  };

  #timer?: ReturnType<typeof setInterval>;

  protected override __prepare({ config, ...settings }: CarouselOptions): CarouselOptions {
    // Values in `config` win: an `interval` of 3000 beside `config: { interval: 5000 }` gives
    // 5000.
    return { ...settings, ...config };
  }

  override initialize(): void {
    super.initialize();
    this.#timer = setInterval(() => this.#advance(), this.readOption("interval") as number);
  }

  #advance(): void {
    // With three cards, index 1 leads to 2, and index 2 gives 3, which is past the end and wraps
    // to 0.
    const next = this.indexOf(this.getActiveItem()!) + 1;
    this.setActiveItem(next < this.getInnerItems().length ? next : 0);
  }

  override destroy(): void {
    // Stopped first, so that no tick reaches a destroyed carousel.
    clearInterval(this.#timer);
    super.destroy();
  }
}

shareWidget("controls.impl.Carousel", "klor.carousel", Carousel);
