import { listenToGestures, type Move } from "#toolkit/core/gestures";
import type { CalendarCarousel } from "../carousel.ts";
import { SLOT_HEIGHT, SLOT_MINUTES, SLOTS_PER_DAY } from "../view/period.ts";
import type { CalendarGridView } from "../view.ts";
import { DraggableEvent } from "./day-draggable.ts";

/** Milliseconds after a long press in which a drag can begin. */
const PATIENCE = 2000;
/** So near to the edge of the view, in pixels, a finger makes the day scroll, */
const EDGE = 40;
/** faster from frame to frame, up to so many pixels in one. */
const FASTEST = 12;
const FRAMES_PER_STEP = 8;

const DAY_HEIGHT = SLOTS_PER_DAY * SLOT_HEIGHT;

/**
 * Moves events within their day. A long press takes one up; fires "eventdragstart" (event, draggable) on the view before it
 * moves, and "eventdragend" (event, minutes, draggable) when it is dropped.
 */
export class DayDragging {
  #taken?: DraggableEvent;
  #carousel?: CalendarCarousel;
  #giveUp?: ReturnType<typeof setTimeout>;
  #frame = 0;
  #framesAtEdge = 0;
  /** How far the finger has gone, and where on the page it is. */
  #way = 0;
  #finger = 0;
  #scrolledAtStart = 0;

  constructor(private readonly view: CalendarGridView) {
    view.lifetime.addEventListener("abort", () => this.#letGo());
  }

  /** Hears the bars of a wrapper. */
  listen(wrapper: HTMLElement): void {
    wrapper.style.touchAction = "auto"; // other fingers scroll the day and swipe to the next one
    const gestures = {
      longpress: (event: PointerEvent) => this.#takeUp(event),
      dragstart: (event: PointerEvent) => this.#begin(event),
      drag: (move: Move, event: PointerEvent) => this.#follow(move, event),
      dragend: (_move: Move, event: PointerEvent) => this.#drop(event.type === "pointercancel"),
    };
    listenToGestures(wrapper, gestures, this.view.lifetime);
  }

  #barAt(event: PointerEvent): HTMLElement | null {
    return (event.target as HTMLElement).closest<HTMLElement>("[eventID]");
  }

  #takeUp(event: PointerEvent): void {
    this.#letGo();
    const bar = this.#barAt(event);
    const record = this.view.eventsPlugin?.getEventRecord(bar?.getAttribute("eventID"));
    if (!bar || !record) return;
    this.#taken = new DraggableEvent(bar, record);
    this.#carousel = this.view.parent as unknown as CalendarCarousel;
    this.#carousel.eventDragEnabled = true;
    bar.style.touchAction = "none"; // a second touch can drag it, too
    this.#giveUp = setTimeout(() => this.#letGo(), PATIENCE);
  }

  #letGo(): void {
    clearTimeout(this.#giveUp);
    cancelAnimationFrame(this.#frame);
    if (this.#carousel) this.#carousel.eventDragEnabled = false;
    if (this.#taken) {
      this.#taken.element.style.touchAction = "";
      this.#taken.element.classList.remove("event-bar-dragged");
    }
    this.#taken = undefined;
  }

  #begin(event: PointerEvent): boolean {
    const taken = this.#taken;
    if (!taken || this.#barAt(event) !== taken.element) return false;
    this.view.fire("eventdragstart", taken.eventRecord, taken);
    if (taken.isDisabled()) {
      this.#letGo();
      return false;
    }
    clearTimeout(this.#giveUp);
    taken.element.classList.add("event-bar-dragged");
    this.#scrolledAtStart = this.#scrolled;
    this.#framesAtEdge = 0;
    this.#frame = requestAnimationFrame(() => this.#scrollAtEdge());
    return true;
  }

  get #scrolled(): number {
    return this.view.getScrollable()!.getPosition().y;
  }

  #follow(move: Move, event: PointerEvent): void {
    this.#way = move.y;
    this.#finger = event.clientY;
    this.#place();
  }

  /** Under the finger, but within the day. */
  #place(): void {
    const taken = this.#taken;
    if (!taken) return;
    const top = taken.oldTop + this.#way + this.#scrolled - this.#scrolledAtStart;
    const lowest = DAY_HEIGHT - Number.parseFloat(taken.element.style.height);
    taken.top = Math.max(0, Math.min(top, lowest));
  }

  /** Goes on while the finger rests there. */
  #scrollAtEdge(): void {
    const { top, bottom } = this.view.element.getBoundingClientRect();
    const isUp = this.#way < 0 && this.#finger < top + EDGE;
    const isDown = this.#way > 0 && this.#finger > bottom - EDGE;
    this.#framesAtEdge = isUp || isDown ? this.#framesAtEdge + 1 : 0;
    if (isUp || isDown) {
      const distance = Math.min(Math.ceil(this.#framesAtEdge / FRAMES_PER_STEP), FASTEST);
      this.view.getScrollable()!.scrollBy(0, isUp ? -distance : distance);
      this.#place();
    }
    this.#frame = requestAnimationFrame(() => this.#scrollAtEdge());
  }

  /** What the system has interrupted goes back. */
  #drop(isInterrupted: boolean): void {
    const taken = this.#taken;
    if (!taken) return;
    this.#letGo();
    this.view.eventsPlugin?.setLongPressedFlag(false); // no tap comes after a drag
    const minutes = Math.trunc(((taken.top - taken.oldTop) / SLOT_HEIGHT) * SLOT_MINUTES);
    if (isInterrupted) taken.undoMove();
    this.view.fire("eventdragend", taken.eventRecord, isInterrupted ? 0 : minutes, taken);
  }
}
