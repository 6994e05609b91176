import type { CalendarCarousel } from "#toolkit/calendar/carousel";
import type { CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import type { Component, Store } from "#toolkit/toolkit";
import type { InfoBox, Marker, RouteRenderer, ServiceMap } from "../map/map-service.ts";

/** What the map card's parts share. The screen that has the card makes it, and hands it on as `getMap`. */
export interface CalendarMap {
  carousel?: CalendarCarousel;
  /** The card around the carousel. */
  container?: Component & { setPrevNextDisabled(isDisabled: boolean): void };
  store?: Store;
  /** The map itself, once it is there. */
  api?: ServiceMap;
  /** In the order in which the technician drives. */
  markers: Stop[];
  directions?: RouteRenderer;
  /** Where the device is. */
  here?: Marker;
  /**
   * The date that the map shows: the very object that the view holds, since a new one for the same day has the day drawn again.
   */
  lastDate?: Date | null;
  /** The day and the places that the map was last made to show whole. */
  whole?: { date?: Date | null; places: string };
  /** The drawing that began last. Earlier ones that are still under way have no effect any more. */
  plot?: object;
}

/** A work order, or without a record the technician's home. */
export interface Stop {
  marker: Marker;
  record?: CalendarEventRecord;
  info?: InfoBox;
}

export function closeInfoBoxes({ markers }: CalendarMap): void {
  for (const { info } of markers) info?.close();
}

/** Takes everything off the map that was drawn for a day. */
export function clearMap(map: CalendarMap): void {
  closeInfoBoxes(map);
  for (const { marker } of map.markers) marker.remove();
  map.markers = [];
  map.here?.remove();
  map.directions?.remove();
  map.here = map.directions = undefined;
}
