import { DatetimeUtil, type DateValue } from "#lib/datetimeutils";
import { isEmpty } from "#lib/utils";
import { translatePageWords } from "#toolkit/core/texts";
import { formatNumber } from "#toolkit/fields/number-format";
import type { DPXPageField } from "../engine.ts";

/** How the values of a type of field read in a line. Choices and record types come as their labels already. */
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

/** How a line shows the value of a field; some types have no form of their own. */
export function cellText({ datatype, scale }: Pick<DPXPageField, "datatype" | "scale">, value: unknown): unknown {
  return cellTexts[datatype]?.(value, scale) ?? value;
}

/** Never grouped: it may be a number in a list, or a year. A half goes away from zero. */
function wholeNumber(value: unknown): string {
  const number = Number(value);
  if (String(value ?? "").trim() === "" || Number.isNaN(number)) return "";
  return String(Math.sign(number) * Math.round(Math.abs(number)) || 0);
}
