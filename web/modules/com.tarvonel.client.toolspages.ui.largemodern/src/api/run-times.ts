import { DatetimeUtil } from "#lib/datetimeutils";

/** When a sync ran last; a device that knows no such run answers a dash in place of the time. */
export function lastRunText(time: unknown): string {
  return time instanceof Date ? DatetimeUtil.humanizeRelativeDate(time, 1) : "-";
}
