/*
 * Wraps a month picker in a dialog and turns its outcome into a promise. A tap on a day or on the
 * button for today resolves with that date. Any other way of closing, be it a tap on the mask or
 * the end of the view, resolves with undefined through the dialog's destroy event.
 */
import { KLOR } from "#lib/utils";
import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { MonthPicker } from "#modules/com.tarvonel.client.ui.components.touch.calendar/src/month-picker";
import { userNow } from "#toolkit/calendar/days";
import { MonthEventDots } from "#toolkit/calendar/events/event-dots";
import { translate } from "#toolkit/core/texts";
import type { Item, Store } from "#toolkit/toolkit";
import { closeWith } from "./close-with.ts";

/** Shows a month of days, with a dot on days with events. Resolves to undefined if it is closed without a choice. */
export function chooseDay(view: View, value: Date, eventStore: Store): Promise<Date | undefined> {
  return new Promise((resolve) => {
    const choose = (day: Date) => {
      // Must come before destroy, whose handler resolves with undefined: only the first call of
      // resolve counts.
      resolve(day);
      dialog.destroy();
    };
    const month = MonthPicker.create({ value, eventStore, plugins: [MonthEventDots.create()] });
    month.on("selectionmade", (_month, day: Date) => choose(day));
    const today = {
      xtype: "klor.button",
      width: 160,
      text: translate("IPAD006_TAG215", "Today"),
      handler: () => choose(userNow()),
    };
    const bar = { xtype: "klor.toolbar", docked: "bottom", cls: "dpx-thumb-bar", items: [today] };
    const panel = { xtype: "klor.panel", layout: "fit", items: [month, bar] } as Item;
    const size = { width: "95%", height: "90%" };
    // The handlers above use this constant before its declaration, which works because they run
    // only on a tap.
    const dialog = KLOR.showDialog(panel, {
      id: "monthlyCalender",
      cls: "dpx-month-picker",
      ...size,
      hideOnMaskTap: true,
    });
    dialog.on("destroy", () => resolve(undefined));
    closeWith(view, dialog);
  });
}
