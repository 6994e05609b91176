import { captionMarkup } from "../core/captions.ts";
import { Component, type ComponentOptions } from "../core/component.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import { swallowClick } from "../core/gestures.ts";
import { changeClasses } from "../core/style-classes.ts";

export interface ButtonOptions extends ComponentOptions {
  /** Markup. The caller escapes values from records. */
  text?: string;
  /** Style classes of the text. */
  labelCls?: string;
  iconCls?: string;
  iconAlign?: "left" | "right" | "top" | "bottom";
  badgeText?: string;
  /** Gives the button the focus when its dialog opens. */
  autofocus?: boolean;
  handler?: (button: Button, event: Event) => void;
  scope?: unknown;
  /** Tints the touch area, so that it can be seen. */
  tapMask?: boolean;
  /** By how much the touch area grows while the button is held. */
  tapMaskFactor?: number;
  /** How far a touch may miss the button, in pixels. */
  tapOverflowTop?: number;
  tapOverflowBottom?: number;
  tapOverflowLeft?: number;
  tapOverflowRight?: number;
}

/**
 * Milliseconds from lifting the finger to the tap. If an unsteady finger touches again in this time, only that touch counts.
 */
const LIFT = 10;
/** Pixels that a finger may slide on a button. If it slides further, it is a swipe. */
const SLIDE = 60;

type Part = "mask" | "badge" | "icon" | "text";

/**
 * A button for working hands: a touch may begin beside it and slide a little, as long as it ends near the button. "tap"
 * (button, event) is an action: a listener before it may refuse, then the handler runs, then the other listeners.
 */
export interface Button<Options extends ButtonOptions = ButtonOptions>
  extends Accessors<Omit<ButtonOptions, keyof ComponentOptions>> {
  readonly __settings: Options;
}
export class Button<Options extends ButtonOptions = ButtonOptions> extends Component<Options> {
  static override readonly options: Defaults<Button> = {
    ...Component.options,
    text: undefined,
    labelCls: undefined,
    iconCls: undefined,
    iconAlign: "left",
    badgeText: undefined,
    autofocus: undefined,
    handler: undefined,
    scope: undefined,
    tapMask: undefined,
    tapMaskFactor: 2,
    tapOverflowTop: 10,
    tapOverflowBottom: 10,
    tapOverflowLeft: 10,
    tapOverflowRight: 10,
  };

  #isPressed = false;
  #reach = { left: 0, right: 0, top: 0, bottom: 0 };
  #release?: ReturnType<typeof setTimeout>;

  protected override __createElement(): HTMLElement {
    const button = document.createElement("button");
    button.type = "button";
    button.className = "x-button";
    for (const part of ["mask", "badge", "icon", "text"] satisfies Part[]) {
      const element = document.createElement("span");
      element.className = `x-button-${part}`;
      // for screen readers, the button's name is its text alone, and the count is its description
      if (part === "badge") element.ariaHidden = "true";
      element.hidden = part === "badge" || part === "text";
      button.append(element);
    }
    return button;
  }

  protected __part(name: Part): HTMLElement {
    return this.element.querySelector(`:scope > .x-button-${name}`)!;
  }

  override get innerElement(): HTMLElement {
    return this.__part("text");
  }

  override initialize(): void {
    super.initialize();
    const { __lifetime: signal } = this;
    this.setMaskSize(1);
    if (this.getTapMask()) this.setMaskColor(true);
    this.element.addEventListener("pointerdown", (event) => this.onPress(event), { signal });
    this.element.addEventListener("click", (event) => this.onTap(event), { signal });
    // a click without a touch comes from a key or a screen reader
    this.element.addEventListener("click", (event) => event.detail === 0 && this.tap(event), { signal });
  }

  /** Called with the element's "click", which bubbles to the elements around the button. "tap" is fired independently of it. */
  onTap(_event: unknown): unknown {
    return false;
  }

  protected updateText(text: string): void {
    this.updateHtml(captionMarkup(text));
  }

  protected override updateHtml(html: string): void {
    const element = this.__part("text");
    element.innerHTML = html ?? "";
    element.hidden = !html;
  }

  protected updateLabelCls(cls: string, old?: string): void {
    changeClasses(this.__part("text"), cls, old);
  }

  protected updateIconCls(iconCls: string, old?: string): void {
    changeClasses(this.__part("icon"), iconCls, old);
  }

  protected updateIconAlign(align: string): void {
    this.element.dataset["icon"] = align;
  }

  /** For classes that have changed the content of the button. */
  refreshIconAlign(): void {
    this.updateIconAlign(this.getIconAlign()!);
  }

  protected updateBadgeText(text: string): void {
    const badge = this.__part("badge");
    badge.textContent = text;
    badge.hidden = !text;
    this.element.ariaDescription = text || null;
  }

  protected updateAutofocus(isFirst: boolean): void {
    this.element.autofocus = isFirst;
  }

  protected override __blockInput(isBlocked: boolean): void {
    (this.element as HTMLButtonElement).disabled = isBlocked;
  }

  /** How far the touch area reaches beyond the button. */
  setMaskSize(factor = this.getTapMaskFactor() ?? 1): void {
    const { top, right, bottom, left } = this.#overflow(factor);
    this.__part("mask").style.inset = `${-top}px ${-right}px ${-bottom}px ${-left}px`;
  }

  /** Tints the touch area in one colour at rest, and in another under a finger. */
  setMaskColor(isAtRest = false): void {
    this.__part("mask").dataset["state"] = isAtRest ? "rest" : "inside";
  }

  #overflow(factor: number): Record<"top" | "right" | "bottom" | "left", number> {
    const reach = (overflow: number | undefined) => (overflow ?? 0) * factor;
    return {
      top: reach(this.getTapOverflowTop()),
      right: reach(this.getTapOverflowRight()),
      bottom: reach(this.getTapOverflowBottom()),
      left: reach(this.getTapOverflowLeft()),
    };
  }

  onPress(event: PointerEvent): void {
    if (this.getDisabled() || event.button !== 0) return;
    clearTimeout(this.#release);
    this.#isPressed = true;
    this.setMaskSize();
    const { top, right, bottom, left } = this.#overflow(this.getTapMaskFactor() ?? 1);
    const { x, y, width, height } = this.element.getBoundingClientRect();
    const slide = event.pointerType === "mouse" ? Number.POSITIVE_INFINITY : SLIDE;
    this.#reach = {
      left: Math.max(x - left, event.clientX - slide),
      right: Math.min(x + width + right, event.clientX + slide),
      top: Math.max(y - top, event.clientY - slide),
      bottom: Math.min(y + height + bottom, event.clientY + slide),
    };
    this.#showPressed(true);

    const touch = new AbortController();
    const signal = AbortSignal.any([touch.signal, this.__lifetime]);
    const end = (lift: PointerEvent) => {
      if (lift.pointerId !== event.pointerId) return; // another touch, such as that of the hand holding the device
      touch.abort();
      this.onRelease(lift);
    };
    window.addEventListener("pointermove", (move) => this.onMove(move), { signal });
    window.addEventListener("pointerup", end, { signal });
    window.addEventListener("pointercancel", end, { signal });
  }

  onMove(event: PointerEvent): void {
    this.#showPressed(this.#isNear(event));
  }

  onRelease(event: PointerEvent): void {
    this.fireAction("release", [this, event, this.element], () => this.doRelease(event));
  }

  doRelease(event: PointerEvent): void {
    this.setMaskSize(1);
    if (!this.#isPressed) return;
    this.#isPressed = false;
    this.#release = setTimeout(() => {
      if (this.isDestroyed) return;
      this.#showPressed(false);
      if (event.type !== "pointerup" || !this.#isNear(event)) return;
      swallowClick(this.element); // on a busy device, a late click would close the menu that the tap has opened
      this.tap(event);
    }, LIFT);
  }

  tap(event: Event): void {
    this.fireAction("tap", [this, event], () => this.getHandler()?.call(this.getScope() ?? this, this, event));
  }

  #isNear({ clientX, clientY }: PointerEvent): boolean {
    const { left, right, top, bottom } = this.#reach;
    return clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
  }

  #showPressed(isPressed: boolean): void {
    this.element.classList.toggle("x-pressing", isPressed);
    if (!this.getTapMask()) return;
    this.setMaskColor(!isPressed);
    if (!isPressed && this.#isPressed) this.__part("mask").dataset["state"] = "outside";
  }

  override destroy(): void {
    clearTimeout(this.#release);
    super.destroy();
  }
}
