import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";

/** The server begins with so many. */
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

/** Leaves a part alone that holds no time. */
function withDeviceTime(part: string, offset: string): string {
  const start = part.indexOf(":") + 1;
  const moment = new Date(`${part.slice(start).trim().replace(" ", "T")}${offset}`);
  if (Number.isNaN(moment.getTime())) return part;
  // no line breaks within the time
  const time = DatetimeUtil.getFormattedDatetime(moment, "YYYY\u2011MM\u2011DD\u00a0HH:mm:ss");
  return `${part.slice(0, start)} ${time}`;
}
