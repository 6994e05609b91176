import { DatetimeUtil } from "#lib/datetimeutils";
import { isTrue, NUMBER_TYPES } from "#lib/utils";
import { translateSearch, translateSearchWords } from "#toolkit/core/texts";
import { numberFormat } from "#toolkit/fields/number-format";
import type { DPXSearchDetailFieldMetaModel } from "../engine.ts";

/** An example of a date without a time. Only its length is used. */
const DAY = "2026-06-16";

/**
 * The value of a field as text for people. Times are stored in server time, and new records get their names from the server.
 * Values that the server has already formatted, as it may do in online results, stay as they are.
 */
export function readable(field: DPXSearchDetailFieldMetaModel, value: string): string {
  if (!value) return field.isNameField() ? translateSearch("IPAD.IPAD022_TAG011", "New Record") : "";
  return inWords(field, value) || field.labelOf(value);
}

function inWords({ displayType }: DPXSearchDetailFieldMetaModel, value: string): string {
  const isDay = displayType === "DATE" || (displayType === "DATETIME" && value.length === DAY.length);
  if (isDay) return DatetimeUtil.getFormattedDatetime(value, DatetimeUtil.getDefaultDateFormat());
  if (displayType === "DATETIME") return DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(value));
  if (displayType === "BOOLEAN" && /^(?:true|false)$/i.test(value)) {
    return translateSearchWords(isTrue(value) ? "YES" : "NO");
  }
  // with thousands separators, a year or a serial number would be hard to read
  const isNumber = NUMBER_TYPES.includes(displayType.toLowerCase()) && Number.isFinite(Number(value));
  return isNumber ? value.replace(".", numberFormat.decimal) : "";
}
