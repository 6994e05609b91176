import type { Plugin } from "#toolkit/core/component";
import type { ContainerOptions, Listeners, Store, Template } from "#toolkit/toolkit";
import type { ViewMode } from "./period.ts";

/** A plug-in that draws events on a view. The view calls it at these steps. */
export interface GridViewPlugin extends Plugin {
  beforeEventsRefresh?(): void;
  beforeModeChange?(mode: ViewMode): void;
  beforeDateChange?(date: Date, old?: Date): void;
  afterReset?(): void;
  /** After each refresh, once the view is on screen. */
  afterRefresh?(): void;
  afterDeselect?(): void;
}

export interface GridViewOptions extends ContainerOptions {
  viewMode?: string;
  /** The date whose period is shown; today when nobody says. */
  currentDate?: Date;
  /** The chosen date. */
  value?: Date;
  eventStore?: Store;
  /** The first day of a week; 0 is Sunday. */
  weekStart?: number;
  /** 7, or 5 for Monday to Friday. */
  maxWeekDays?: number;
  /** Days before and after these can't be chosen. */
  minDate?: Date;
  maxDate?: Date;
  /** What stands before the rows of a day or week, by mode; gets the number of the row as `slot`. */
  timeSlotDateTpls?: Partial<Record<ViewMode, Template>>;
  /** Pixels for half an hour of a day or week. */
  slotHeight?: number;
  /** Hear the scroller of a day or week. */
  scrollerEvents?: Listeners;
  onTableHeaderTap?(event: Event, header: HTMLElement): void;
  /** What cells are marked with. Days of the neighbouring months have a mark of their own only where one is chosen from a month. */
  todayCls?: string;
  weekendCls?: string;
  selectedItemCls?: string;
  unselectableCls?: string;
  prevMonthCls?: string;
  nextMonthCls?: string;
  /** By these a tap on a header leads to a neighbour. */
  prevPeriodCls?: string;
  nextPeriodCls?: string;
}

export const CLASSES = {
  todayCls: "today",
  weekendCls: "weekend",
  selectedItemCls: "selected",
  unselectableCls: "unselectable",
  prevMonthCls: "prevmonth",
  nextMonthCls: "nextmonth",
  prevPeriodCls: "goto-prev",
  nextPeriodCls: "goto-next",
};
