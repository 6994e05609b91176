import type { CalendarEventRecord } from "#toolkit/calendar/events/event-record";

/** An event that a finger has taken up. Those who hear of the drag may refuse it by `disable`, and put the bar back later. */
export class DraggableEvent {
  /** Where the event stands until it is saved, in pixels from the beginning of the day. */
  oldTop: number;
  /** Where the bar was moved to. */
  #top: number;
  #isDisabled = false;
  #isWaiting = false;

  constructor(
    private readonly element: HTMLElement,
    public eventRecord: CalendarEventRecord,
  ) {
    this.oldTop = this.#top = topOf(element);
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
    return this.#top;
  }

  set top(top: number) {
    this.#top = top;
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

  /** The bar was drawn anew where its event stands now. One that was moved goes back to where it was, if it `staysMoved`. */
  renew(record: CalendarEventRecord, staysMoved: boolean): void {
    const isMoved = staysMoved && this.#top !== this.oldTop;
    this.eventRecord = record;
    this.oldTop = topOf(this.element);
    this.top = isMoved ? this.#top : this.oldTop;
  }
}

function topOf({ style }: HTMLElement): number {
  return Number.parseFloat(style.top);
}
