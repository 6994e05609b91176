import type { EventBar } from "#toolkit/calendar/events/event-bar-record";
import { MonthEventLayout } from "#toolkit/calendar/events/month-layout";
import type { Store } from "#toolkit/toolkit";

/**
 * Draws each event as a strip along its days. Strips are stacked from the bottom of their week, and continue in the next one.
 */
export class MonthStripLayout extends MonthEventLayout {
  override initialize(): void {
    super.initialize();
    this.getCalendar().on("resize", () => this.getPlugin().onComponentResize(), undefined, { own: true });
  }

  override generateEventBars(): void {
    if (this.eventBarStore) return;
    const view = this.getCalendar();
    const events = this.__getFilteredEvents();
    /** The strips of each event, one for each week, by event id. */
    const strips = new Map<string, EventBar[]>();
    for (const { date } of view.__cells) {
      const ofDay = events.filter((event) => this.eventFilterFn(event, null, date.getTime()));
      // events that began earlier keep their places
      const taken = ofDay.flatMap(({ internalId }) => strips.get(internalId)?.[0]?.BarPosition ?? []);
      for (const Record of ofDay) {
        const { internalId: EventID } = Record;
        const known = strips.get(EventID);
        if (!known) {
          const BarPosition = this.getNextFreePosition(taken);
          taken.push(BarPosition);
          strips.set(EventID, [{ EventID, Date: date, BarLength: 1, BarWidth: 1, BarPosition, Record }]);
        } else if (date.getDay() === view.getWeekStart()) known.push({ ...known[0]!, Date: date, BarLength: 1 });
        else known.at(-1)!.BarLength++;
      }
    }
    if (strips.size > 0) this.__keepBars([...strips.values()].flat());
  }

  override renderEventBars(store: Store): void {
    const strips = this.__barsOf(store).map((bar) => ({ bar, element: this.createEventBar(bar, bar.Record) }));
    requestAnimationFrame(() => {
      for (const { bar, element } of strips) if (element.isConnected) this.#place(element, bar);
    });
  }

  /** Positions a strip. If the event continues in a neighbouring week, the strip reaches the edge on that side. */
  #place(element: HTMLElement, bar: EventBar): void {
    const cell = this.getCalendar().getDateCell(bar.Date)!;
    const [day, table] = [cell, cell.closest("table")!].map((each) => each.getBoundingClientRect());
    const spacing = this.getPlugin().getEventBarSpacing();
    const [begins, ends] = [!this.eventBarHasWrapped(bar), !this.eventBarDoesWrap(bar)];
    const gaps = ends ? 2 : Number(begins);
    element.style.left = `${day!.left - table!.left + Number(begins) * spacing}px`;
    element.style.width = `${day!.width * bar.BarLength - gaps * spacing}px`;
    element.style.top = `${day!.bottom - table!.top - (bar.BarPosition + 1) * (element.offsetHeight + spacing)}px`;
    element.style.backgroundColor = String(bar.Record.get(this.getPlugin().getColourField()) ?? "");
  }
}
