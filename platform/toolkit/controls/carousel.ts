import type { Component } from "../core/component.ts";
import { Container, type ContainerOptions } from "../core/container.ts";

/** Cards in a row, of which one is in view. A finger moves on to the next; fires "activeitemchange" (carousel, new, old). */
export class Carousel<Options extends ContainerOptions = ContainerOptions> extends Container<Options> {
  static override readonly options: ContainerOptions & Record<string, unknown> = { layout: "hbox" };

  #active?: Component;

  protected override initialize(): void {
    super.initialize();
    this.element.classList.add("x-carousel");
    this.element.ariaRoleDescription = "carousel";
    this.innerElement.tabIndex = 0;
    this.innerElement.addEventListener("scrollend", () => this.#settle(), { signal: this.lifetime });
  }

  override getActiveItem<T extends Component = Component>(): T | undefined {
    if (this.#active?.parent !== this) this.#active = this.getAt(0);
    return this.#active as T | undefined;
  }

  override setActiveItem(card: Component | number, animate = true): void {
    const next = typeof card === "number" ? this.getAt(card) : card;
    const old = this.getActiveItem();
    if (!next || next === old) return;
    this.#active = next;
    const behavior = animate && !matchMedia("(prefers-reduced-motion: reduce)").matches ? "smooth" : "instant";
    this.innerElement.scrollTo({ left: next.element.offsetLeft - this.innerElement.offsetLeft, behavior });
    this.fire("activeitemchange", this, next, old);
  }

  next(): void {
    this.setActiveItem(this.indexOf(this.getActiveItem()!) + 1);
  }

  previous(): void {
    this.setActiveItem(this.indexOf(this.getActiveItem()!) - 1);
  }

  /** A finger has moved the cards; the one that came to rest is the active one. */
  #settle(): void {
    const { scrollLeft, clientWidth } = this.innerElement;
    const card = this.getAt(Math.round(scrollLeft / (clientWidth || 1)));
    const old = this.getActiveItem();
    if (!card || card === old) return;
    this.#active = card;
    this.fire("activeitemchange", this, card, old);
  }
}
