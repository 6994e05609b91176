/*
 * Builds the user data for documents from the stored user info, filling in default formats and
 * working out the dates at the moment of the call.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import type { DocumentUser } from "../dpxopdocdeliveryoperations/requests.ts";
import { getUserInfo } from "../utils/colleagues.ts";

/** Returns the technician, with today's date, tomorrow's and so on in the technician's own date format. */
export function documentUser(): DocumentUser {
  const user = getUserInfo();
  const DateFormat = String(user["DateFormat"] || DatetimeUtil.getDefaultDateFormat());
  const TimeFormat = String(user["TimeFormat"] || DatetimeUtil.getDefaultTimeFormat());
  const day = (word: string) => DatetimeUtil.macroDrivenDatetime(word, DateFormat, TimeFormat, "date");
  // The spread has to come first, so that the formats chosen above replace empty or missing ones
  // in the user info.
  return {
    ...user,
    DateFormat,
    TimeFormat,
    Today: day("Today"),
    Tomorrow: day("Tomorrow"),
    Yesterday: day("Yesterday"),
    Now: DatetimeUtil.getCurrentDatetime(`${DateFormat} ${TimeFormat}`),
    Locale: String(user["Language"] ?? ""),
    amText: "AM",
    pmText: "PM",
  };
}
