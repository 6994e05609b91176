import { DatetimeUtil } from "#lib/datetimeutils";

/** How a value reads, by the display type of its field. Times come on the server's clock. */
export function readable(displayType: string, value: string): string {
  if (!value) return "";
  if (displayType === "DATE") return DatetimeUtil.getFormattedDatetime(value, DatetimeUtil.getDefaultDateFormat());
  if (displayType === "DATETIME") return DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(value));
  return value;
}
