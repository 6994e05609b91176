import { EventLayoutBase } from "#toolkit/calendar/events/event-layout";
import type { CalendarEventRecord, EventAddress } from "#toolkit/calendar/events/event-record";
import type { CalendarGridView } from "#toolkit/calendar/view";
import type { Defaults, Store } from "#toolkit/toolkit";
import { DayPlot } from "../map/day-plot.ts";
import { type CalendarMap, clearMap, type Stop } from "./map-object.ts";

/** Shows the day's work orders on a map, instead of drawing bars. All views share one map. */
export class MapEventLayout extends EventLayoutBase {
  static override readonly options: Defaults<MapEventLayout> = {
    ...EventLayoutBase.options,
    eventSortDirection: "ASC",
  };

  override generateEventBars(): void {
    const map = this.getMap();
    const date = map?.carousel?.getAt<CalendarGridView>(1)?.__chosenDate;
    if (!map || !date || date === map.lastDate) return;
    map.lastDate = date;
    this.#plot(map, this.__getFilteredEvents());
  }

  /** Shows the given events instead of the day's own. */
  override renderEventBars(bars: Store): void {
    const map = this.getMap();
    if (map)
      this.#plot(
        map,
        this.__barsOf(bars).map(({ Record }) => Record),
      );
  }

  #plot(map: CalendarMap, events: CalendarEventRecord[]): void {
    const orders = events.filter((event) => this.eventFilterFn(event));
    void new DayPlot(map, (order) => this.getCalendar().fire("eventtap", order)).draw(orders);
  }

  /**
   * Leaves out work orders of which only the postal code is known. One without any address stays, and is reported as not found.
   */
  override eventFilterFn(event: CalendarEventRecord): boolean {
    const address = event.get("address") as EventAddress | undefined;
    if (!address || !event.get("woName")) return false;
    const { street, city, state, country, zipcode } = address;
    return Boolean(street || city || state || country || !zipcode);
  }

  /** For other modules, as is `fitToMarkers`. */
  clearEventsFromMap(): void {
    const map = this.getMap();
    if (map) clearMap(map);
  }

  fitToMarkers(stops: Stop[]): void {
    const api = this.getMap()?.api;
    if (api && stops.length > 0) {
      mapService!.fitTo(
        api,
        stops.map(({ marker }) => marker.position),
      );
    }
  }

  getMap(): CalendarMap | undefined {
    return this.getPlugin().getMap?.() as CalendarMap | undefined;
  }
}
