import { changeClasses } from "../../core/style-classes.ts";

/**
 * The bars of a view on the page. A bar keeps its element for as long as its event is there: a finger, a mark or the keyboard that
 * is on it stays there, whatever a sync brings.
 */
export class Bars {
  #bars = new Map<string, HTMLElement>();
  /** Those of the drawing before. */
  #last = new Map<string, HTMLElement>();
  readonly #classes = new WeakMap<HTMLElement, string>();

  /** Has a layout fill the wrapper. What stood there before, and isn't taken again, goes. */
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

  /** The element of a bar: the one that has stood for the same key, or a new one. Only the classes of the last drawing go. */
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
