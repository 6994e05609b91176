import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";

/** The number of lines at the beginning of the server's message that contain a time. */
export const TIMES = 3;

/**
 * Converts the times in a conflict's message, and puts each on its own line: "Last modified date in Online:2014-05-14 11:17:34; …".
 * They are in the time zone of the server's user, unless a "Z" at the end says that they are in UTC.
 */
export function convertErrorMessageTimezone(message = ""): string {
  const offset = KLOR.getCurrentApplication<Application>()?.getUserInfo()["SalesForceTimezoneOffset"];
  const lines = message.split(";").map((part) => part.trim());
  return lines
    .filter(Boolean)
    .map((line, index) => (index < TIMES ? withDeviceTime(line, offset) : line))
    .join("\n");
}

/** The time on the device's clock, in the format of all screens. */
export function formatErrorTime(time: string | Date): string {
  return DatetimeUtil.getFormattedDatetime(new Date(time));
}

/** Leaves a part unchanged if it has no time, or one in an unknown zone. */
function withDeviceTime(part: string, offset: unknown): string {
  const start = part.indexOf(":") + 1;
  const stated = part.slice(start).trim().replace(" ", "T");
  const moment = new Date(stated.endsWith("Z") ? stated : `${stated}${offset || "?"}`);
  if (Number.isNaN(moment.getTime())) return part;
  const time = formatErrorTime(moment).replaceAll("-", "\u2011").replaceAll(" ", "\u00a0"); // no line breaks within it
  return `${part.slice(0, start)} ${time}`;
}
