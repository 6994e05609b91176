import type { CalendarEventRecord } from "#toolkit/calendar/events/event-record";

/** An event that a finger has taken up. Those who hear of the drag may refuse it by `disable`, and put the bar back later. */
export class DraggableEvent {
  /** Where the event stands until it is saved, in pixels from the beginning of the day. */
  oldTop: number;
  #isDisabled = false;
  #isWaiting = false;

  constructor(
    private element: HTMLElement,
    public eventRecord: CalendarEventRecord,
  ) {
    this.oldTop = this.top;
  }

  getElement(): HTMLElement {
    return this.element;
  }

  isDisabled(): boolean {
    return this.#isDisabled;
  }

  disable(): void {
    this.#isDisabled = true;
  }

  get top(): number {
    return Number.parseFloat(this.element.style.top);
  }

  set top(top: number) {
    this.element.style.top = `${top}px`;
    this.element.classList.toggle("event-bar-moved", top !== this.oldTop);
  }

  undoMove(): void {
    this.top = this.oldTop;
  }

  /** New data leave the event where it was dropped until the answer is there. */
  async stayUntil(answer: Promise<unknown>): Promise<void> {
    this.#isWaiting = true;
    try {
      await answer;
    } finally {
      this.#isWaiting = false;
    }
  }

  isWaiting(): boolean {
    return this.#isWaiting;
  }

  /** The same event, drawn anew: its bar takes the place of the old one. */
  renew(element: HTMLElement, record: CalendarEventRecord): void {
    const { top } = this;
    const isMoved = top !== this.oldTop;
    const isSelected = this.element.classList.contains("event-bar-selected");
    element.classList.toggle("event-bar-selected", isSelected);
    this.element = element;
    this.eventRecord = record;
    this.oldTop = this.top;
    if (isMoved) this.top = top;
  }
}
