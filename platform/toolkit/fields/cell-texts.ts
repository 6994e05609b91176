import { DatetimeUtil, type DateValue } from "#lib/datetimeutils";
import { isEmpty } from "#lib/utils";
import { translatePageWords } from "../core/texts.ts";
import { formatNumber } from "./number-format.ts";

/** How lines and tables format a value, by field type. Picklist values and record types have already been replaced by their labels. */
export const cellTexts: Record<string, ((value: unknown, decimals: number) => string) | undefined> = {
  double: formatNumber,
  currency: formatNumber,
  int: wholeNumber,
  percent: (value, decimals) => {
    const share = formatNumber(Number.parseFloat(String(value)), decimals);
    return share && `${share}%`;
  },
  date: (value) =>
    isEmpty(value) ? "" : DatetimeUtil.getFormattedDatetime(value as DateValue, DatetimeUtil.getDefaultDateFormat()),
  datetime: (value) =>
    isEmpty(value) ? "" : DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(value as string)),
  boolean: (value) => (value === true || value === "true" ? translatePageWords("YES") : translatePageWords("NO")),
};

/** Formats a field's value for a line or a table. Types that aren't listed above show it as it is. */
export function cellText({ datatype, scale }: { datatype: string; scale: number }, value: unknown): unknown {
  return cellTexts[datatype]?.(value, scale) ?? value;
}

/** Without thousands separators, since it may be a year. Halves are rounded away from zero. */
function wholeNumber(value: unknown): string {
  const number = Number(value);
  if (String(value ?? "").trim() === "" || Number.isNaN(number)) return "";
  return String(Math.sign(number) * Math.round(Math.abs(number)) || 0);
}
