import { KLOR } from "#lib/utils";
import type { CalendarCarousel } from "#toolkit/calendar/carousel";
import type { CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import type { CalendarEventsPlugin } from "#toolkit/calendar/events/events-plugin";
import type { CalendarGridView } from "#toolkit/calendar/view";
import { SLOT_MINUTES, SLOTS_PER_DAY } from "#toolkit/calendar/view/period";
import { listenToGestures, type Move } from "#toolkit/core/gestures";
import { DraggableEvent } from "./day-draggable.ts";

/** Milliseconds after a long press in which a drag can begin. */
const PATIENCE = 2000;
/** Pixels from the edge of the view within which a finger makes the day scroll. */
const EDGE = 40;
/** The day scrolls faster and faster, up to this many pixels per frame. */
const FASTEST = 12;
const FRAMES_PER_STEP = 8;

/**
 * Moves events within their day. A mouse drags an event as soon as it moves up or down, a finger after a long press. Fires
 * "eventdragstart" (event, draggable) on the view before it moves, and "eventdragend" (event, minutes, draggable) when it is
 * dropped.
 */
export class DayDragging {
  #taken?: DraggableEvent;
  /** The events that were moved since the bars were last drawn, and those that wait for the technician's answer. */
  readonly #dropped = new Set<DraggableEvent>();
  #carousel?: CalendarCarousel;
  #giveUp?: ReturnType<typeof setTimeout>;
  #frame = 0;
  #framesAtEdge = 0;
  /** How far the finger has moved down, and its height on the page. */
  #way = 0;
  #finger = 0;
  /** The top of the bar when the drag began, relative to the visible part of the day. */
  #start = 0;

  constructor(
    private readonly view: CalendarGridView,
    /** The element that contains the bars. */
    readonly wrapper: HTMLElement,
  ) {
    view.__lifetime.addEventListener("abort", () => this.#letGo());
    wrapper.style.touchAction = "auto"; // other fingers scroll the day and swipe to the next one
    const gestures = {
      longpress: (event: PointerEvent) => this.#takeUp(event),
      dragstart: (event: PointerEvent, move: Move) => this.#begin(event, move),
      drag: (move: Move, event: PointerEvent) => this.#follow(move, event),
      dragend: (_move: Move, event: PointerEvent) => this.#drop(event.type === "pointercancel"),
    };
    listenToGestures(wrapper, gestures, this.view.__lifetime);
  }

  /**
   * Called after the bars were drawn again. A bar that is being dragged stays under the finger, and a dropped one stays in
   * place until its move is saved or refused.
   */
  goOn(): void {
    for (const dropped of this.#dropped) {
      this.#renew(dropped, dropped.isWaiting());
      if (!dropped.isWaiting()) this.#dropped.delete(dropped);
    }
    const taken = this.#taken;
    if (taken && !this.#renew(taken, true)) this.#letGo(); // the event has been deleted
  }

  #renew(moved: DraggableEvent, staysMoved: boolean): boolean {
    const event = this.#recordOf(moved.getElement());
    if (event) moved.renew(event, staysMoved);
    return event !== undefined;
  }

  #recordOf(bar: HTMLElement): CalendarEventRecord | undefined {
    return this.#plugin.getEventRecord(bar.getAttribute("eventID"));
  }

  get #plugin(): CalendarEventsPlugin {
    return this.view.eventsPlugin!;
  }

  #takeUp(event: PointerEvent): void {
    this.#letGo();
    const bar = this.#plugin.barOf(event);
    const record = bar && this.#recordOf(bar);
    if (!record) return;
    this.#taken = new DraggableEvent(bar, record);
    this.#carousel = this.view.parent as unknown as CalendarCarousel;
    this.#carousel.eventDragEnabled = true;
    bar.classList.add("event-bar-taken");
    logger().debug("Event long pressed, enable dragging.");
    this.#giveUp = setTimeout(() => {
      logger().debug("Drag and drop timed out, disable dragging.");
      this.#letGo();
    }, PATIENCE);
  }

  #letGo(): void {
    clearTimeout(this.#giveUp);
    cancelAnimationFrame(this.#frame);
    if (this.#carousel) this.#carousel.eventDragEnabled = false;
    this.#taken?.getElement().classList.remove("event-bar-taken", "event-bar-dragged");
    this.#taken = undefined;
  }

  #begin(event: PointerEvent, move: Move): boolean {
    // a mouse needs no long press, since it scrolls with its wheel; a sideways drag would change no time
    if (event.pointerType === "mouse" && Math.abs(move.y) > Math.abs(move.x)) this.#takeUp(event);
    const taken = this.#taken;
    if (!taken || this.#plugin.barOf(event) !== taken.getElement()) return false;
    this.view.fire("eventdragstart", taken.eventRecord, taken);
    if (taken.isDisabled()) {
      this.#letGo();
      return false;
    }
    logger().debug("Event dragging started--");
    logger().debug("Stopping draggable timeout timer.");
    clearTimeout(this.#giveUp);
    taken.getElement().classList.add("event-bar-dragged");
    this.#start = taken.top - this.#scrolled;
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

  /** Keeps the bar under the finger, but within the day. */
  #place(): void {
    const taken = this.#taken;
    if (!taken) return;
    const top = this.#start + this.#way + this.#scrolled;
    const lowest = SLOTS_PER_DAY * this.view.slotHeight - Number.parseFloat(taken.getElement().style.height);
    taken.top = Math.max(0, Math.min(top, lowest));
  }

  /** Scrolls the day while the finger is at its edge, even if it rests there. */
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

  /** A drag that the system has interrupted changes nothing. */
  #drop(isInterrupted: boolean): void {
    const taken = this.#taken;
    if (!taken) return;
    logger().debug("Event dragged, disable dragging!");
    this.#letGo();
    if (!this.#recordOf(taken.getElement())) return; // the event has been deleted, and the day is empty
    this.#dropped.add(taken);
    const minutes = Math.trunc(((taken.top - taken.oldTop) / this.view.slotHeight) * SLOT_MINUTES);
    if (isInterrupted) taken.undoMove();
    this.view.fire("eventdragend", taken.eventRecord, isInterrupted ? 0 : minutes, taken);
  }
}

function logger() {
  return KLOR.getLoggingService().getLogger("CALENDAR");
}
