import { changeClasses } from "../../core/style-classes.ts";

/**
 * The bars of a view on the page. A bar keeps its element while its event exists, so that a sync doesn't interrupt a touch, or
 * take away the focus or the mark.
 */
export class Bars {
  #bars = new Map<string, HTMLElement>();
  /** The bars of the previous drawing. */
  #last = new Map<string, HTMLElement>();
  readonly #classes = new WeakMap<HTMLElement, string>();

  /** Lets a layout fill the wrapper, and removes the old bars that it hasn't taken again. */
  draw(wrapper: HTMLElement, fill: () => void): void {
    this.#last = this.#bars;
    this.#bars = new Map();
    const before = [...wrapper.children];
    fill();
    const bars = new Set<Element>(this.#bars.values());
    for (const element of before) if (!bars.has(element)) element.remove();
    let place = wrapper.firstElementChild;
    for (const bar of bars) {
      if (bar === place) place = place.nextElementSibling;
      else wrapper.insertBefore(bar, place);
    }
  }

  /** Returns the element that the key had in the previous drawing, or a new one. Classes that others have added to it stay. */
  take(key: string, classes: string): HTMLElement {
    let free = key;
    while (this.#bars.has(free)) free += "+"; // a long event has a bar in each week
    const bar = this.#last.get(free) ?? createBar();
    this.#bars.set(free, bar);
    changeClasses(bar, classes, this.#classes.get(bar));
    this.#classes.set(bar, classes);
    return bar;
  }

  forget(): void {
    this.#bars.clear();
  }
}

function createBar(): HTMLElement {
  const bar = document.createElement("div");
  bar.tabIndex = 0;
  bar.role = "button";
  return bar;
}
