/*
 * A calendar carousel for phones that draws months with the MonthPicker and leaves all other views
 * to the grid of its base class.
 */
import { CalendarCarousel } from "#toolkit/calendar/carousel";
import type { CalendarGridView, GridViewOptions } from "#toolkit/calendar/view";
import type { Defaults, Plugin } from "#toolkit/toolkit";
import { MonthPicker } from "./month-picker.ts";

/** A calendar whose months look like those of the month picker. */
export class PhoneCarousel extends CalendarCarousel {
  static override readonly options: Defaults<PhoneCarousel> = {
    ...CalendarCarousel.options,
    baseCls: "touch-calendar",
  };

  protected override __createGrid(settings: GridViewOptions & { plugins: Plugin[] }): CalendarGridView {
    return this.getViewMode() === "MONTH" ? MonthPicker.create(settings) : super.__createGrid(settings);
  }

  protected override updateViewMode(): void {
    // Keeps the day that was shown when the mode changes. Before the first view exists, there is
    // no such day.
    if (this.view) this.setDate(this.view.currentDate);
  }
}
