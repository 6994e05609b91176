/*
 * Prepares the widgets, then creates and initializes the calendar module, whose import must have
 * run before its package is read.
 */
import "../module.ts";
import { KLOR } from "#lib/utils";
import { prepareWidgets } from "#modules/com.tarvonel.client.ui.components.touch/src/testing/page";

export function prepareCalendar(): void {
  prepareWidgets();
  const { Module } = KLOR.Package("com.tarvonel.client.ui.components.touch.calendar.impl") as unknown as {
    Module: new () => { initialize(): void };
  };
  new Module().initialize();
}
