import type { Component, Store } from "#toolkit/toolkit";
import type { CalendarCarousel } from "../carousel.ts";

/** What the map card's parts share. The screen that has the card makes it, and hands it on as `getMap`. */
export interface CalendarMap {
  carousel?: CalendarCarousel;
  /** The card around the carousel. */
  container?: Component & { setPrevNextDisabled(isDisabled: boolean): void };
  store?: Store;
  /** The map itself, once it is there. */
  api?: unknown;
  markers: unknown[];
  directions?: unknown;
  /** The date that the map shows, as the view holds it. */
  lastDate?: Date | null;
}
