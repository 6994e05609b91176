import type { CalendarCarousel } from "#toolkit/calendar/carousel";
import type { CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import type { Store } from "#toolkit/toolkit";
import type { InfoBox, Marker, RouteRenderer, ServiceMap } from "../map/map-service.ts";

/** The state that all parts of the map card share. The screen with the card creates it, and passes it on as `getMap`. */
export interface CalendarMap {
  carousel?: CalendarCarousel;
  /** The card around the carousel. */
  container?: { setPrevNextDisabled(isDisabled: boolean): void };
  store?: Store;
  /** The map itself, once it is loaded. */
  api?: ServiceMap;
  /** In the order in which the technician drives. */
  markers: Stop[];
  directions?: RouteRenderer;
  /** Where the device is. */
  here?: Marker;
  /**
   * The date that the map shows, compared by identity with that of the view: another object for the same day makes the map draw
   * it again.
   */
  lastDate?: Date | null;
  /** The day and the places to which the map was last zoomed. */
  whole?: { date?: Date | null; places: string };
  /** The latest drawing. Earlier ones that are still running have no effect. */
  plot?: object;
}

/** A work order, or the technician's home if there is no record. */
export interface Stop {
  marker: Marker;
  record?: CalendarEventRecord;
  info?: InfoBox;
}

export function closeInfoBoxes({ markers }: CalendarMap): void {
  for (const { info } of markers) info?.close();
}

/** Removes everything from the map that was drawn for a day. */
export function clearMap(map: CalendarMap): void {
  closeInfoBoxes(map);
  for (const { marker } of map.markers) marker.remove();
  map.markers = [];
  map.here?.remove();
  map.directions?.remove();
  map.here = map.directions = undefined;
}
