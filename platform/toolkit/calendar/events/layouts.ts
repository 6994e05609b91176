import type { ViewMode } from "../view/period.ts";
import type { EventLayoutBase } from "./event-layout.ts";
import { MonthEventLayout } from "./month-layout.ts";
import { WeekEventLayout } from "./week-layout.ts";

/** The layout of events for each view mode. Pages may replace or add some. */
export const LAYOUTS: Partial<Record<ViewMode, typeof EventLayoutBase>> = {
  DAY: WeekEventLayout,
  WEEK: WeekEventLayout,
  MONTH: MonthEventLayout,
};
