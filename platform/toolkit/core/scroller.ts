import { Observable } from "./observable.ts";

/** Moves the content of an element that scrolls. Fires "scrollend" (scroller, x, y) when it has come to rest. */
export class Scroller extends Observable {
  constructor(readonly element: HTMLElement) {
    super();
    element.addEventListener("scrollend", (event) => {
      if (event.target === element) this.fire("scrollend", this, element.scrollLeft, element.scrollTop);
    });
  }

  /** Infinity means the end. */
  scrollTo(x: number | null, y: number | null, animate = false): void {
    const { scrollLeft, scrollTop, scrollWidth, scrollHeight } = this.element;
    const left = Math.min(x ?? scrollLeft, scrollWidth);
    const top = Math.min(y ?? scrollTop, scrollHeight);
    this.element.scrollTo({ left, top, behavior: animate ? "smooth" : "instant" });
  }

  scrollBy(x: number, y: number, animate = false): void {
    this.element.scrollBy({ left: x, top: y, behavior: animate ? "smooth" : "instant" });
  }

  getPosition(): { x: number; y: number } {
    return { x: this.element.scrollLeft, y: this.element.scrollTop };
  }

  getMaxPosition(): { x: number; y: number } {
    const { scrollWidth, clientWidth, scrollHeight, clientHeight } = this.element;
    return { x: scrollWidth - clientWidth, y: scrollHeight - clientHeight };
  }

  /** Whether a finger may scroll; code always can. */
  setTouchScrolling(isOn: boolean): void {
    this.element.style.touchAction = isOn ? "" : "none";
  }
}
