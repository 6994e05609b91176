import type { Component } from "../core/component.ts";
import type { Defaults } from "../core/configurable.ts";
import { Container, type ContainerOptions, type Item } from "../core/container.ts";

/** Milliseconds. After this time without a scroll event, the cards have come to rest. */
const PATIENCE = 300;

/** A row of cards, one of which is in view. A swipe leads to the next one. Fires "activeitemchange" (carousel, new, old). */
export class Carousel<Options extends ContainerOptions = ContainerOptions> extends Container<Options> {
  static override readonly options: Defaults<Carousel> = { ...Container.options, layout: "hbox" };

  #active?: Component;
  /** Where a finger began, and whether it may move the cards. */
  #touch?: { x: number; y: number; isRefused?: boolean };
  /** Whether the last move was made by code, and not by the technician. */
  #isBrought = false;
  /** The width of the cards when code last moved them. */
  #width = 0;
  #straightening?: ReturnType<typeof setTimeout>;

  override initialize(): void {
    super.initialize();
    this.element.classList.add("x-carousel");
    this.element.ariaRoleDescription = "carousel";
    this.innerElement.tabIndex = 0;
    const { innerElement, __lifetime: signal } = this;
    const rest = () => {
      this.#settle();
      this.#straightenSoon();
    };
    innerElement.addEventListener("scrollend", rest, { signal });
    innerElement.addEventListener("scroll", () => clearTimeout(this.#straightening), { signal, passive: true });
    innerElement.addEventListener("pointerdown", () => this.#isBrought || this.#settle(), { signal, passive: true });
    const yieldTo = (input: Event) => {
      if (movesSideways(input)) this.#isBrought = false;
    };
    for (const event of ["pointerdown", "wheel", "keydown"]) {
      innerElement.addEventListener(event, yieldTo, { signal, passive: true });
    }
    const begin = ({ touches: [finger] }: TouchEvent) => {
      this.#touch = { x: finger!.clientX, y: finger!.clientY };
    };
    innerElement.addEventListener("touchstart", begin, { signal, passive: true });
    const end = ({ touches }: TouchEvent) => {
      if (touches.length === 0) this.#touch = undefined;
    };
    for (const event of ["touchend", "touchcancel"] as const) innerElement.addEventListener(event, end, { signal });
    innerElement.addEventListener("touchmove", (move) => this.#decideOnDrag(move), { signal, passive: false });
    for (const event of ["painted", "resize"]) this.on(event, () => this.#bring(false), undefined, { own: true });
  }

  /** Called before a finger moves the cards. Return false to keep them where they are. */
  onDragStart(_touch: TouchEvent): unknown {
    return true;
  }

  #decideOnDrag(move: TouchEvent): void {
    if (!this.#touch || !move.cancelable) return; // the browser is scrolling already
    const { x, y } = this.#touch;
    const [finger] = move.touches;
    const isSideways = Math.abs(finger!.clientX - x) > Math.abs(finger!.clientY - y);
    this.#touch.isRefused ??= isSideways && this.onDragStart(move) === false;
    if (this.#touch.isRefused) move.preventDefault();
  }

  override getActiveItem<T extends Component = Component>(): T | undefined {
    if (this.#active?.parent !== this) this.#active = this.getAt(0);
    return this.#active as T | undefined;
  }

  override setActiveItem(card: Item | number | string, animate = true): Component | false {
    const next = this.__cardFor(card);
    const old = this.getActiveItem();
    if (!next || next === old) return false;
    this.#active = next;
    this.#bring(animate);
    this.fire("activeitemchange", this, next, old);
    return next;
  }

  /** Scrolls to the active card. While the carousel is hidden this does nothing; the card is brought into view when it is shown. */
  #bring(isAnimated: boolean): void {
    const card = this.getActiveItem();
    const behavior = isAnimated && !matchMedia("(prefers-reduced-motion: reduce)").matches ? "smooth" : "instant";
    this.#isBrought = true;
    this.#width = this.innerElement.clientWidth;
    if (card) this.innerElement.scrollTo({ left: this.#placeOf(card), behavior });
  }

  #placeOf(card: Component): number {
    return card.element.offsetLeft - this.innerElement.offsetLeft;
  }

  protected override __place(item: Component, index: number): void {
    this.#holdStill(() => super.__place(item, index));
  }

  override remove(item: Component, destroy?: boolean): Component {
    this.#holdStill(() => super.remove(item, destroy));
    return item;
  }

  /** Keeps the active card in place while cards are added or removed beside it, even while it is still sliding into view. */
  #holdStill(change: () => void): void {
    const [card, { innerElement }] = [this.getActiveItem(), this];
    const offset = () => (card?.element.offsetLeft ?? 0) - innerElement.scrollLeft;
    const before = offset();
    change();
    if (card?.parent !== this || offset() === before) return;
    innerElement.scrollBy({ left: offset() - before, behavior: "instant" });
    this.#bring(true);
  }

  next(): void {
    this.setActiveItem(this.indexOf(this.getActiveItem()!) + 1);
  }

  previous(): void {
    this.setActiveItem(this.indexOf(this.getActiveItem()!) - 1);
  }

  /** Brings the active card into place if it has stopped halfway, as when the screen turns during a swipe. */
  #straightenSoon(): void {
    clearTimeout(this.#straightening);
    this.#straightening = setTimeout(() => {
      const card = this.getActiveItem();
      const isAstray = card && Math.abs(this.#placeOf(card) - this.innerElement.scrollLeft) > 1;
      if (isAstray && !this.#touch) this.#bring(true);
    }, PATIENCE);
  }

  /** Activates the card at which a swipe has ended. */
  #settle(): void {
    const { scrollLeft, clientWidth } = this.innerElement;
    const card = this.getAt(Math.round(scrollLeft / (clientWidth || 1)));
    const old = this.getActiveItem();
    if (!card || card === old) return;
    // code was still moving the cards, or the screen has turned while the carousel was hidden
    if (this.#isBrought || clientWidth !== this.#width) {
      this.#bring(this.#isBrought);
      return;
    }
    this.#active = card;
    this.fire("activeitemchange", this, card, old);
  }
}

/** Other keys and turns of the wheel scroll within a card, even while code still brings it into view. */
function movesSideways(input: Event): boolean {
  if (input instanceof KeyboardEvent) return input.key === "ArrowLeft" || input.key === "ArrowRight";
  return !(input instanceof WheelEvent) || input.deltaX !== 0 || input.shiftKey;
}
