/*
 * Puts a header above a calendar that the caller supplies: buttons to the previous and next
 * period, the name of the current one, and a strip for the days of the week. Taps go straight to
 * the calendar's own previous and next methods. The texts do not follow by themselves; whoever
 * owns the panel sets them, and the day strip stays hidden until it is given days.
 */
import {
  type BoxPanelOptions,
  KLORButton,
  KLORVertPanel,
} from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { type Component, type Container, type Defaults, define, type ItemSettings } from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "dpxevent.calendar.panel": typeof CalendarPanel;
  }
}

/** The calendar that a panel moves: a carousel of days, weeks or months. */
type Periods = Component & { previous(): void; next(): void };

export interface CalendarPanelOptions extends BoxPanelOptions {
  calendar: Periods;
}

/** A day of the week, as wide as the others. */
export class WeekDay extends KLORButton {
  /**
   * Equal flex shares out the width left beside the spacer, which keeps the days level with their
   * columns.
   */
  static override readonly options: Defaults<WeekDay> = { ...KLORButton.options, flex: 1 };
}

const wide = { width: "100%" };

/** A calendar below the name of its period and the buttons to the previous and the next one. */
export class CalendarPanel extends KLORVertPanel<CalendarPanelOptions> {
  readonly calendar!: Periods;

  protected override __prepare(settings: CalendarPanelOptions): CalendarPanelOptions {
    // The items come last in the merge, so settings cannot replace the header or the calendar,
    // whereas they can override the width and the alignment.
    const items = [this.#header(), settings.calendar];
    return super.__prepare({ ...wide, halign: "full", ...settings, items });
  }

  #header(): ItemSettings {
    // The handlers look up the calendar at the tap and not while the header is being built.
    const way = (itemId: string, cls: string, handler: () => void) => ({ xtype: "klor.button", itemId, cls, handler });
    return {
      xtype: "klor.verticalpanel",
      itemId: "calendarHeader",
      cls: "dpxevent-nav-holder",
      halign: "full",
      items: [
        {
          xtype: "klor.horizontalpanel",
          cls: "dpxevent-nav",
          valign: "center",
          items: [
            way("prevButton", "dpxevent-nav-prev", () => this.calendar.previous()),
            { xtype: "klor.label", itemId: "dateLabel", cls: "dpxevent-nav-title" },
            way("nextButton", "dpxevent-nav-next", () => this.calendar.next()),
          ],
        },
        {
          xtype: "klor.horizontalpanel",
          itemId: "eventWeekNav",
          cls: "dpxevent-week-nav",
          valign: "full",
          hidden: true,
        },
      ],
    };
  }

  get calendarHeader(): Component {
    // Found by its id on each access; the ids set in the header must therefore stay as they are.
    return this.down("#calendarHeader")!;
  }

  get prevButton(): Component {
    return this.down("#prevButton")!;
  }

  get dateLabel(): Component {
    return this.down("#dateLabel")!;
  }

  get nextButton(): Component {
    return this.down("#nextButton")!;
  }

  get eventWeekNav(): Container {
    return this.down<Container>("#eventWeekNav")!;
  }

  setPrevNextDisabled(isDisabled: boolean): void {
    for (const button of [this.prevButton, this.nextButton]) button.setDisabled(isDisabled);
  }

  setPrevText(text: string): void {
    this.prevButton.setHtml(text);
  }

  setNextText(text: string): void {
    this.nextButton.setHtml(text);
  }

  setDateText(text: string): void {
    this.dateLabel.setHtml(text);
  }

  /** Names the days above their columns. Without days, the strip is hidden. */
  setWeekDays(given?: ItemSettings[] | null): void {
    // Null and undefined count as no days, which empties the strip as well as hiding it.
    const days = given ?? [];
    const strip = this.eventWeekNav;
    const spacer = { xtype: "klor.spacer", cls: "dpxevent-week-nav-spacer", width: 45 };
    // Replaces the whole strip, so repeated calls do not pile up: seven days make eight items,
    // with the spacer in front.
    strip.setItems(days.length > 0 ? [spacer, ...days] : []);
    strip.setHidden(days.length === 0);
  }
}

const api = "com.tarvonel.client.dpxeventdelivery.ui.largemodern.api";
define(`${api}.WeekDay`, "dpxevent.calendar.weekday", WeekDay);
// Makes the panel available by its short name, so a screen that creates it that way has to import
// this module first.
define(`${api}.CalendarPanel`, "dpxevent.calendar.panel", CalendarPanel);
