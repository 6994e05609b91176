import type { ViewMode } from "../view/period.ts";
import type { EventLayoutBase } from "./event-layout.ts";
import { MonthEventLayout } from "./month-layout.ts";
import { WeekEventLayout } from "./week-layout.ts";

/** How each way of looking at a calendar shows events. A page may have others. */
export const LAYOUTS: Partial<Record<ViewMode, typeof EventLayoutBase>> = {
  DAY: WeekEventLayout,
  WEEK: WeekEventLayout,
  MONTH: MonthEventLayout,
};
