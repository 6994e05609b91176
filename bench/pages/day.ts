/** The first screen of the application, drawn from a fixed list of appointments. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { CalendarCard } from "#modules/com.tarvonel.client.dpxeventdelivery.ui.largemodern/src/homeview/calendar-card";
import { prepareCalendar } from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/testing/calendar";
import { viewport } from "#toolkit/toolkit";

prepareCalendar();
const card = new CalendarCard("day", { onWeekDay: () => {} });
viewport().add(card.container);
/**
 * The appointments carry the date on which the page loads, so they belong to today whenever it is
 * opened. Five start hours with 45 minutes each, such as 08:00:00 to 08:45:00 and then 09:00:00 to
 * 09:45:00, leave no two overlapping.
 */
const today = DatetimeUtil.getFormattedDatetime(new Date(), "YYYY-MM-DD");
card.fill(
  ["08", "09", "13", "15", "16"].map((hour) => ({
    start: `${today} ${hour}:00:00`,
    end: `${today} ${hour}:45:00`,
    title: "Northfield Dairy",
    account: "Northfield Dairy",
    woName: "WO-00001",
    location: "Kiel, SH",
  })),
);
