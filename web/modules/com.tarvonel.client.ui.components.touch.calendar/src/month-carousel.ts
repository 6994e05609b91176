import { CalendarCarousel, type CalendarCarouselOptions } from "#toolkit/calendar/carousel";
import type { CalendarGridView, GridViewOptions } from "#toolkit/calendar/view";
import type { Plugin } from "#toolkit/toolkit";
import { MonthPicker } from "./month-picker.ts";

/** Its months look like those from which a day is chosen. */
export class PhoneCarousel extends CalendarCarousel {
  static override readonly options: CalendarCarouselOptions & Record<string, unknown> = { baseCls: "touch-calendar" };

  protected override createGrid(settings: GridViewOptions & { plugins: Plugin[] }): CalendarGridView {
    return this.getViewMode() === "MONTH" ? MonthPicker.create(settings) : super.createGrid(settings);
  }

  protected override updateViewMode(): void {
    if (this.view) this.setDate(this.view.currentDate);
  }
}
