/*
 * Sets up the widgets and the calendar for browser tests, once only: a registered "klor.button"
 * shows that this has been done.
 */
import "../module.ts";
import { KLOR } from "#lib/utils";
import { prepareWidgets } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";

export * from "#toolkit/testing/calendar";

export function prepareCalendar(): void {
  if (KLOR.getCreateHelper("klor.button")) return;
  prepareWidgets();
  const { Module } = KLOR.Package("com.tarvonel.client.ui.components.largemodern.calendar.impl") as unknown as {
    Module: new () => { initialize(): void };
  };
  new Module().initialize();
}
