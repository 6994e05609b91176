import { DatetimeUtil } from "#lib/datetimeutils";
import { isTrue, NUMBER_TYPES } from "#lib/utils";
import { translateSearch, translateSearchWords } from "#toolkit/core/texts";
import { numberFormat } from "#toolkit/fields/number-format";
import type { DPXSearchDetailFieldMetaModel } from "../engine.ts";

/** A date alone, which appointments have in place of a time where they take whole days. */
const DAY = "2026-06-16";

/**
 * How the value of a field reads. Times come on the server's clock; new records get their names there. What the office has
 * written for people already, as it may do with what only it has found, stays as it is.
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
  // in groups of three, a year or a serial number would be hard to read
  const isNumber = NUMBER_TYPES.includes(displayType.toLowerCase()) && Number.isFinite(Number(value));
  return isNumber ? value.replace(".", numberFormat.decimal) : "";
}
