import type { CalendarEventRecord } from "./event-record.ts";

/** An event that a finger has taken up. Those who hear of the drag may refuse it by `disable`, and put the bar back later. */
export class DraggableEvent {
  #isEnabled = true;
  /** Where the bar stood, as long as it can go back there. */
  #oldTop?: number;

  constructor(
    readonly element: HTMLElement,
    readonly eventRecord: CalendarEventRecord,
  ) {
    this.#oldTop = this.top;
  }

  getElement(): HTMLElement {
    return this.element;
  }

  isDisabled(): boolean {
    return !this.#isEnabled;
  }

  disable(): void {
    this.#isEnabled = false;
  }

  /** Pixels from the beginning of the day. */
  get top(): number {
    return Number.parseFloat(this.element.style.top);
  }

  set top(top: number) {
    this.element.style.top = `${top}px`;
  }

  get oldTop(): number {
    return this.#oldTop ?? this.top;
  }

  undoMove(): void {
    this.top = this.oldTop;
    this.#oldTop = undefined;
  }
}
