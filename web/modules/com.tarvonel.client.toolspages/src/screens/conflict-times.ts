import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";

/** So many lines at the beginning of the server's message hold a time. */
export const TIMES = 3;

/** The server writes a conflict's times in its user's zone: "Last modified date in Online:2014-05-14 11:17:34; …". Each gets a line. */
export function convertErrorMessageTimezone(message = ""): string {
  const offset = KLOR.getCurrentApplication<Application>()?.getUserInfo()["SalesForceTimezoneOffset"];
  const lines = message.split(";").map((part) => part.trim());
  return lines
    .filter(Boolean)
    .map((line, index) => (index < TIMES && offset ? withDeviceTime(line, String(offset)) : line))
    .join("\n");
}

/** By the device's clock, as all screens write a time. */
export function formatErrorTime(time: string | Date): string {
  return DatetimeUtil.getFormattedDatetime(new Date(time));
}

/** Leaves a part alone that holds no time. */
function withDeviceTime(part: string, offset: string): string {
  const start = part.indexOf(":") + 1;
  const moment = new Date(`${part.slice(start).trim().replace(" ", "T")}${offset}`);
  if (Number.isNaN(moment.getTime())) return part;
  const time = formatErrorTime(moment).replaceAll("-", "\u2011").replaceAll(" ", "\u00a0"); // no line breaks within it
  return `${part.slice(0, start)} ${time}`;
}
