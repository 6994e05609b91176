/*
 * Draws the bars through the base class first, then lets the drag handler reapply unfinished moves
 * to them, if the plugin allows dragging.
 */
import { WeekEventLayout } from "#toolkit/calendar/events/week-layout";
import type { Store } from "#toolkit/toolkit";
import { DayDragging } from "./day-dragging.ts";

/** Events of one day, which can be dragged to another time. */
export class DayEventLayout extends WeekEventLayout {
  #dragging?: DayDragging;

  override renderEventBars(store: Store): void {
    super.renderEventBars(store);
    if (!this.getPlugin().getAllowEventDragAndDrop()) return;
    const wrapper = this.getPlugin().getEventWrapperEl()!;
    // Reused while the wrapper stays the same, since it holds the current drag and a second one
    // would handle each gesture twice.
    if (this.#dragging?.wrapper !== wrapper) this.#dragging = new DayDragging(this.getCalendar(), wrapper);
    this.#dragging.goOn();
  }
}
