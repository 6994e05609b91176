import type { ViewMode } from "../view/period.ts";
import { DayEventLayout } from "./day-layout.ts";
import type { EventLayoutBase } from "./event-layout.ts";
import { MonthEventLayout } from "./month-layout.ts";
import { WeekEventLayout } from "./week-layout.ts";

/** How each way of looking at a calendar shows events. */
export const LAYOUTS: Partial<Record<ViewMode, typeof EventLayoutBase>> = {
  DAY: DayEventLayout,
  WEEK: WeekEventLayout,
  MONTH: MonthEventLayout,
};
