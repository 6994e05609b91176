import type { Component, Edge } from "./component.ts";
import { Container } from "./container.ts";
import { define } from "./registry.ts";

const SLIDE = 200;
const OUTSIDE: Record<Edge, string> = {
  left: "translateX(-100%)",
  right: "translateX(100%)",
  top: "translateY(-100%)",
  bottom: "translateY(100%)",
};

interface SideMenu {
  menu: Component;
  isMoving: boolean;
}

/** The whole screen: one component fills it, and one menu may slide in from each side. */
export class Viewport extends Container {
  static override readonly options = { layout: "fit" as const, cls: "x-viewport" };

  readonly #menus = new Map<Edge, SideMenu>();

  /** Attaches a menu to a side, in the place of an earlier one. */
  setMenu(menu: Component, side: Edge): void {
    this.removeMenu(side);
    menu.element.classList.add("x-side-menu");
    menu.element.dataset["side"] = side;
    this.#menus.set(side, { menu, isMoving: false });
  }

  removeMenu(side: Edge): void {
    const attached = this.#menus.get(side);
    if (!attached) return;
    if (!attached.menu.isDestroyed && !attached.menu.isHidden()) this.hideMenu(side, false);
    this.#menus.delete(side);
  }

  showMenu(side: Edge): void {
    const attached = this.#menus.get(side);
    if (!attached || attached.menu.isDestroyed) return;
    attached.menu.show();
    this.#slide(attached, [OUTSIDE[side], "none"]);
  }

  /** Does nothing when there is no menu, or when it is hidden, moving or gone already. */
  hideMenu(side: Edge, animate = true): void {
    const attached = this.#menus.get(side);
    if (!attached || attached.isMoving || attached.menu.isDestroyed || attached.menu.isHidden()) return;
    if (!animate) {
      attached.menu.hide();
      return;
    }
    this.#slide(attached, ["none", OUTSIDE[side]]).then(() => attached.menu.hide());
  }

  async #slide(attached: SideMenu, transform: string[]): Promise<void> {
    attached.isMoving = true;
    const motion = attached.menu.element.animate({ transform }, { duration: SLIDE, easing: "ease-out" });
    await motion.finished.catch(() => undefined);
    attached.isMoving = false;
  }
}

define("com.tarvonel.client.toolkit.Viewport", undefined, Viewport);

let current: Viewport | undefined;

/** The page's one viewport, which stands in the page from the moment it is first asked for. */
export function viewport(): Viewport {
  if (!current || current.isDestroyed) {
    current = Viewport.create();
    document.body.append(current.element);
  }
  return current;
}
