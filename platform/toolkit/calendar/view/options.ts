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
  /** A date in the period to show; today by default. */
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
  /** The label before each row of a day or week, by view mode. It gets the number of the row as `slot`. */
  timeSlotDateTpls?: Partial<Record<ViewMode, Template>>;
  /** Pixels for half an hour of a day or week. */
  slotHeight?: number;
  /** Listeners for the scroller of a day or week. */
  scrollerEvents?: Listeners;
  onTableHeaderTap?(event: Event, header: HTMLElement): void;
  /** Style classes of cells. Only the phones' month picker uses those for the neighbouring months. */
  todayCls?: string;
  weekendCls?: string;
  selectedItemCls?: string;
  unselectableCls?: string;
  prevMonthCls?: string;
  nextMonthCls?: string;
  /** Style classes of headers that lead to the previous or next period when tapped. */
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
