import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { translate } from "#toolkit/core/texts";

const DAYS: Record<number, [tag: string, text: string]> = {
  [-1]: ["IPAD006_TAG225", "Yesterday"],
  0: ["IPAD006_TAG215", "Today"],
  1: ["IPAD006_TAG216", "Tomorrow"],
};

/** A time near today on the technician's clock, such as "Tomorrow 12:07 AM" or "3/9 at 9:30 AM". */
export function displayDate(moment: Date | undefined, now = new Date()): string {
  if (!moment) return "";
  const date = onUsersClock(moment);
  const today = onUsersClock(now);
  const half = date.getHours() < 12 ? translate("IPAD006_TAG138", "AM") : translate("IPAD006_TAG171", "PM");
  const time = `${date.getHours() % 12 || 12}:${String(date.getMinutes()).padStart(2, "0")} ${half}`;
  for (const [days, text] of Object.entries(DAYS)) {
    // not by adding hours: a day may last 23 or 25 of them
    const day = new Date(today.getFullYear(), today.getMonth(), today.getDate() + Number(days));
    if (day.toDateString() === date.toDateString()) return `${translate(...text)} ${time}`;
  }
  const text = translate("IPAD006_TAG136", "{{month}}/{{day}} at {{time}}");
  return KLOR.string.substitute(text, { month: date.getMonth() + 1, day: date.getDate(), time });
}

/** A date whose local time on the device is the time on the technician's clock. */
function onUsersClock(moment: Date): Date {
  return DatetimeUtil.parseDate(DatetimeUtil.convertToTimezone(moment.toISOString()));
}
