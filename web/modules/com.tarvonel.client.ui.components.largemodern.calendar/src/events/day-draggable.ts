import type { CalendarEventRecord } from "#toolkit/calendar/events/event-record";

/** An event that is being dragged. Listeners may refuse the drag with `disable`, and undo it later with `undoMove`. */
export class DraggableEvent {
  /** The top of the bar before the move, in pixels from the beginning of the day. */
  oldTop: number;
  /** The top of the bar after the move. */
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

  /** Keeps the bar where it was dropped until the promise settles, even if the bars are drawn again meanwhile. */
  async stayUntil(answer: PromiseLike<unknown>): Promise<void> {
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

  /**
   * Called after the bar was drawn again at the time of its event. With `staysMoved`, a moved bar returns to where it was
   * dragged.
   */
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
