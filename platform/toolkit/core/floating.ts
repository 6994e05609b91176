import type { Component, Edge, Length } from "./component.ts";
import { swallowClick } from "./gestures.ts";

export interface FloatingOptions {
  /** If one of them is set, the component floats there, above everything else. */
  left?: Length;
  top?: Length;
  /** Floats in the middle of the screen. */
  centered?: boolean;
  /** Blocks everything else while the component is shown. */
  modal?: boolean;
  /** A tap beside the component hides it. */
  hideOnMaskTap?: boolean;
}

/** What the back key closes before it leads to another screen. A console keeps a list, with the newest on top. */
export interface TransientState {
  /** The popup itself, or the field whose picker it is. */
  state: Component;
  type: "open" | "close";
  /** Does what the Escape key does. */
  handler?: () => void;
  scope?: unknown;
}

let tellScreen: (state: TransientState) => void = () => {};

/** Sets the function that tells the screen of each popup that opens, even if the popup belongs to no screen. */
export function followPopups(tell: typeof tellScreen): void {
  tellScreen = tell;
}

const open = new Set<Component>();

/** Whether somebody has a menu or dialog open. Hints don't count, since they may stay while the technician works. */
export function isPopupOpen(): boolean {
  return [...open].some((component) => component.isTransient);
}

interface Anchor {
  target: HTMLElement;
  alignment: string;
}

/** Pixels that are kept free between a floating component and the edge of the screen. */
const EDGE = 8;
const SHARE: Record<string, number> = { t: 0, l: 0, c: 0.5, b: 1, r: 1 };

/**
 * Shows a component above the screen, in the browser's top layer. The browser keeps the focus inside a modal component and lets
 * the Escape key close it.
 */
export class Floating {
  /** The edge of the screen along which the component is shown. Replaces a position. */
  side?: Edge;
  #layer?: HTMLElement;
  #anchor?: Anchor;
  /** The component is hidden when this element leaves the screen. Without one, the parent's element counts. */
  owner?: HTMLElement;
  /** Tells of the popup in its own name, as a date field does for its picker. */
  teller?: Component;
  #lifetime?: AbortController;
  #focused?: HTMLElement;

  constructor(private readonly component: Component) {}

  /** Whether the component has been given a place above the screen. */
  get isPlaced(): boolean {
    return this.side !== undefined || this.#anchor !== undefined;
  }

  get isOpen(): boolean {
    return this.#layer !== undefined;
  }

  /** The element in the top layer that holds the component. */
  get layer(): HTMLElement | undefined {
    return this.#layer;
  }

  /**
   * Places the component beside an element, and keeps it there. "tl-bl" puts the component's top left corner on the target's
   * bottom left one; the letters are t, c, b and l, c, r. A "?" at the end keeps the component on the screen.
   */
  stand(target: HTMLElement, alignment = "tc-bc?"): void {
    this.#anchor = { target, alignment };
    this.owner = target;
    if (this.isOpen) this.#place();
  }

  show(): void {
    if (this.isOpen) return;
    const { component } = this;
    const isModal = component.getModal() === true;
    const layer = document.createElement(isModal ? "dialog" : "div");
    layer.className = "x-floating";
    if (this.side) layer.dataset["side"] = this.side;
    layer.append(component.element);
    (isModal ? document.body : popoverParent()).append(layer);
    this.#focused = document.activeElement as HTMLElement;
    this.#layer = layer;
    this.#name(isModal ? layer : component.innerElement);
    open.add(component);
    this.#lifetime = new AbortController();
    const { signal } = this.#lifetime;

    if (layer instanceof HTMLDialogElement) {
      // a page can refuse the Escape key only once in a row: the second time, the browser closes the dialog all the same
      layer.addEventListener("cancel", (event) => event.cancelable && this.#leave("escape", event), { signal });
      layer.addEventListener("close", (event) => this.#leaveForced(event, layer), { signal });
      // somebody who selects a text may begin or end beside the dialog, and the browser then reports a click there
      let isBeside = true;
      layer.addEventListener("pointerdown", ({ target }) => (isBeside = target === layer), { signal });
      layer.addEventListener("pointerup", ({ target }) => (isBeside &&= target === layer), { signal });
      const onClick = (event: Event) => event.target === layer && isBeside && this.#leave("masktap", event);
      layer.addEventListener("click", onClick, { signal });
      layer.addEventListener("keydown", (event) => goRound(event, layer), { signal });
      layer.showModal();
    } else {
      layer.popover = "manual";
      layer.showPopover();
      document.addEventListener("pointerdown", (event) => this.#leaveByTapElsewhere(event), { signal, capture: true });
      document.addEventListener("keydown", (event) => this.#leaveByKey(event), { signal, capture: true });
    }
    window.addEventListener("resize", () => this.#place(), { signal });
    this.#place();
    this.#watchOwner(signal);
    this.#tell("open");
  }

  /** Names a dialog for screen readers by its first heading, and a menu by the button or field that has opened it. */
  #name(named: HTMLElement): void {
    if (!named.role && !named.matches("dialog")) return; // without a role, it can't have a name
    const heading = named.querySelector(HEADING);
    const own = this.component.getAriaLabel();
    if (heading && !own) named.setAttribute("aria-labelledby", heading.id);
    else named.ariaLabel = own ?? nameOf([this.#anchor?.target, this.#focused].find(isOpener));
  }

  #tell(type: TransientState["type"]): void {
    const { component } = this;
    if (!component.isTransient) return;
    const leave = () => {
      this.#tell("open"); // the console has removed the component from its list, but it may ask a question and stay open
      this.#leave("escape");
    };
    const teller = this.teller ?? component;
    const state = { state: teller, type, handler: leave, scope: teller };
    teller.fire("transientState", state);
    tellScreen(state);
  }

  #watchOwner(signal: AbortSignal): void {
    const owner = this.owner ?? this.component.parent?.element;
    if (!owner?.checkVisibility()) return;
    const observer = new ResizeObserver(() => (owner.checkVisibility() ? this.#place() : this.component.hide()));
    observer.observe(owner);
    signal.addEventListener("abort", () => observer.disconnect());
  }

  /** Moves the component above dialogs that were opened after it. */
  rise(): void {
    if (this.#layer?.popover && this.#layer.parentElement !== popoverParent()) raise(this.#layer);
  }

  hide(): void {
    const layer = this.#layer;
    this.#lifetime?.abort();
    this.#layer = undefined;
    open.delete(this.component);
    const { activeElement } = document;
    // a button that its own tap has disabled loses the focus to the page, but the dialog still had it
    const hadFocus = layer?.contains(activeElement) || (layer?.matches("dialog") && activeElement === document.body);
    layer?.remove();
    for (const guest of layer?.querySelectorAll<HTMLElement>(":scope > .x-floating") ?? []) raise(guest);
    if (hadFocus && this.#focused?.isConnected) this.#focused.focus({ preventScroll: true });
    if (layer) this.#tell("close");
  }

  /**
   * Asks the component's listeners first, which may close it in another way. If none refuses, the component is hidden where
   * `hideOnMaskTap` is set.
   */
  #leave(how: "escape" | "masktap", event?: Event): void {
    event?.preventDefault();
    const { component } = this;
    if (component.fire(how, component) && component.getHideOnMaskTap()) component.hide();
  }

  #leaveForced(event: Event, layer: HTMLDialogElement): void {
    layer.showModal();
    this.#leave("escape", event);
  }

  /** Only the topmost component reacts to the Escape key. */
  #leaveByKey(event: KeyboardEvent): void {
    const isOnTop = this.#layer?.parentElement === popoverParent() && !event.defaultPrevented;
    if (event.key === "Escape" && isOnTop && this.component.getHideOnMaskTap()) this.#leave("escape", event);
  }

  /** A tap beside the component closes it, and has no effect on the element that it hits. */
  #leaveByTapElsewhere(event: Event): void {
    const touched = event.target as Element;
    const isInside = this.#layer?.contains(touched) || this.#anchor?.target.contains(touched);
    // a question that was opened from the component doesn't count as beside it
    const layer = touched.closest(".x-floating");
    const isAbove = layer !== null && !layer.contains(this.#layer!);
    if (isInside || isAbove || !this.component.getHideOnMaskTap()) return;
    event.preventDefault();
    event.stopPropagation();
    swallowClick();
    this.component.hide();
  }

  /** Positions the component within the layer, which covers the screen and centres components without a position. */
  #place(): void {
    const { component } = this;
    if (!this.#layer || this.side || (component.getCentered() && !this.#anchor)) return;
    const size = component.element.getBoundingClientRect();
    const [x, y] = this.#anchor
      ? beside(size, this.#anchor)
      : [component.getLeft(), component.getTop()].map((side) => Number.parseFloat(String(side ?? 0)));
    Object.assign(component.element.style, { position: "absolute", left: `${x}px`, top: `${y}px` });
  }
}

const HEADING = "h2[id]:not([hidden]), [role=heading][id]";

function isOpener(element?: HTMLElement): element is HTMLButtonElement | HTMLInputElement {
  return element?.matches("button, input") === true;
}

/** The name as a text: browsers find no names in what a dialog covers. */
function nameOf(opener?: HTMLButtonElement | HTMLInputElement): string | null {
  const text = opener?.labels?.[0] ?? opener?.querySelector(".x-button-text");
  return opener?.ariaLabel || text?.textContent || null;
}

const TAB_STOPS = "a[href], button, input, textarea, iframe, [tabindex]";

/**
 * Makes the tab key lead from the last control of a dialog to the first one, and back. Otherwise it would visit the browser's
 * own buttons in between.
 */
function goRound(event: KeyboardEvent, dialog: HTMLElement): void {
  if (event.key !== "Tab" || event.defaultPrevented) return;
  // the tab key stops only at the chosen one of several radio buttons
  const isPassed = (element: HTMLElement) =>
    element.matches(":disabled") ||
    (element.matches("[type=radio]:not(:checked)") &&
      dialog.querySelector(`[name="${CSS.escape((element as HTMLInputElement).name)}"]:checked`) !== null);
  const isStop = (element: HTMLElement) =>
    element.tabIndex >= 0 && !isPassed(element) && element.checkVisibility({ visibilityProperty: true });
  const stops = [...dialog.querySelectorAll<HTMLElement>(TAB_STOPS)].filter(isStop);
  const [end, beginning] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (!end || document.activeElement !== end) return;
  event.preventDefault();
  beginning!.focus();
  if (beginning instanceof HTMLInputElement) beginning.select(); // as the tab key does elsewhere
}

/**
 * The parent for popovers: the modal dialog, if one is open, since nothing outside of it can be touched. Otherwise the screen, in
 * which screen readers look for everything.
 */
function popoverParent(): HTMLElement {
  const dialogs = document.querySelectorAll<HTMLElement>("dialog:modal");
  return [...dialogs].at(-1) ?? document.querySelector("main") ?? document.body;
}

function raise(popover: HTMLElement): void {
  popoverParent().append(popover);
  popover.showPopover();
}

function beside(size: DOMRect, { target, alignment }: Anchor): [x: number, y: number] {
  const [own = "tc", other = "bc"] = alignment.replace("?", "").split("-");
  const place = target.getBoundingClientRect();
  const [ownX, ownY] = pointOf(own);
  const [otherX, otherY] = pointOf(other);
  const x = place.x + place.width * otherX - size.width * ownX;
  const y = place.y + place.height * otherY - size.height * ownY;
  if (!alignment.endsWith("?")) return [x, y];
  return [within(x, innerWidth - size.width), within(y, innerHeight - size.height)];
}

/** "tl" is the top left corner; one letter alone is the middle of that side. */
function pointOf(point: string): [x: number, y: number] {
  const [vertical = "c", horizontal = "c"] = point;
  return [SHARE[horizontal] ?? 0.5, SHARE[vertical] ?? 0.5];
}

function within(position: number, greatest: number): number {
  return Math.max(EDGE, Math.min(position, greatest - EDGE));
}
