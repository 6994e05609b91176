import type { Component, Edge } from "./component.ts";
import type { Defaults } from "./configurable.ts";
import { Container } from "./container.ts";
import { ignoreDoubleTaps } from "./double-taps.ts";
import { followPopups } from "./floating.ts";
import { keepPlace } from "./kept-place.ts";
import { define } from "./registry.ts";
import { ignoreInputMethodKeys, ignoreStrayKeys } from "./stray-keys.ts";

const SLIDE = 200;
const OUTSIDE: Record<Edge, string> = {
  left: "translateX(-100%)",
  right: "translateX(100%)",
  top: "translateY(-100%)",
  bottom: "translateY(100%)",
};

/** The whole screen: one component fills it, and one menu may slide in from each side. */
export class Viewport extends Container {
  static override readonly options: Defaults<Viewport> = { ...Container.options, layout: "fit", cls: "x-viewport" };

  readonly #menus = new Map<Edge, Component>();
  /** Each menu that slides in or out, with its latest motion. */
  readonly #moving = new Map<Component, Animation>();

  protected override __createElement(): HTMLElement {
    return document.createElement("main");
  }

  /** Attaches a menu to a side, where it replaces an earlier one. */
  setMenu(menu: Component, side: Edge): void {
    if (this.#menus.get(side) !== menu) this.removeMenu(side);
    menu.element.classList.add("x-side-menu");
    menu.__floating.side = side;
    this.#menus.set(side, menu);
  }

  /** Hides the menu of a side and detaches it. A menu that is still sliding in turns round. */
  removeMenu(side: Edge, animate = false): void {
    const menu = this.#menus.get(side);
    if (animate && menu && this.#moving.has(menu)) void this.#slideOut(menu, side);
    else this.hideMenu(side, animate);
    this.#menus.delete(side);
  }

  /** Also finds a menu that is sliding out: the tap that has closed it may still be on its way. */
  getMenu(side: Edge): Component | undefined {
    return this.#menus.get(side) ?? [...this.#moving.keys()].find(({ __floating: floating }) => floating.side === side);
  }

  showMenu(side: Edge): void {
    const menu = this.#menus.get(side);
    if (!menu || menu.isDestroyed) return;
    menu.show();
    this.#slide(menu, [OUTSIDE[side], "none"]);
  }

  /** Does nothing when there is no menu, or when it is hidden, moving or gone already. */
  hideMenu(side: Edge, animate = true): void {
    const menu = this.#menus.get(side);
    if (!menu || menu.isDestroyed || !menu.__floating.isOpen || (animate && this.#moving.has(menu))) return;
    if (!animate) menu.hide();
    else void this.#slideOut(menu, side);
  }

  async #slideOut(menu: Component, side: Edge): Promise<void> {
    const place = getComputedStyle(menu.element).transform;
    if (await this.#slide(menu, [place, OUTSIDE[side]])) menu.hide();
  }

  /** Hides menus at once that are still sliding out, since the next key is meant for the screen below. */
  settle(): void {
    for (const menu of this.#moving.keys()) {
      if (this.#menus.get(menu.__floating.side!) === menu) continue;
      this.#moving.delete(menu);
      menu.hide();
    }
  }

  /** Returns false if the menu has started another motion meanwhile, as when it is shown again while it slides out. */
  async #slide(menu: Component, transform: string[]): Promise<boolean> {
    const motion = menu.element.animate({ transform }, { duration: SLIDE, easing: "ease-out", fill: "forwards" });
    this.#moving.set(menu, motion);
    await motion.finished.catch(() => undefined);
    motion.cancel();
    return this.#moving.get(menu) === motion && this.#moving.delete(menu);
  }
}

define("com.tarvonel.client.toolkit.Viewport", undefined, Viewport);

let current: Viewport | undefined;

/** Lets style sheets know that the browser can enlarge the page. */
export function noteLaptop(): void {
  document.documentElement.dataset["laptop"] = "";
}

/** The page's only viewport. The first call adds it to the page. */
export function viewport(): Viewport {
  if (!current || current.isDestroyed) {
    current = Viewport.create();
    followPopups((state) => current?.fire("transientState", state));
    ignoreDoubleTaps(current.__lifetime);
    ignoreStrayKeys(current.__lifetime);
    ignoreInputMethodKeys(current.__lifetime);
    keepPlace(current.element, current.__lifetime);
    document.body.append(current.element);
  }
  return current;
}
