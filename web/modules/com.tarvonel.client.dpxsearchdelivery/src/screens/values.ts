import { DatetimeUtil } from "#lib/datetimeutils";
import { NUMBER_TYPES } from "#lib/utils";
import { numberFormat } from "#toolkit/fields/number-format";
import type { DPXSearchDetailFieldMetaModel } from "../engine.ts";
import { translate } from "./translate.ts";

/** What stands in the place of a time where an appointment takes whole days. */
const DAY = "2026-06-16";

/** How the value of a field reads. Times come on the server's clock; new records get their names there. */
export function readable(field: DPXSearchDetailFieldMetaModel, value: string): string {
  if (!value) return field.isNameField() ? translate("IPAD.IPAD022_TAG011", "New Record") : "";
  const { displayType } = field;
  const isDay = displayType === "DATE" || (displayType === "DATETIME" && value.length === DAY.length);
  if (isDay) return DatetimeUtil.getFormattedDatetime(value, DatetimeUtil.getDefaultDateFormat());
  if (displayType === "DATETIME") return DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(value));
  if (displayType === "BOOLEAN") return translate("TODO", value === "true" ? "YES" : "NO");
  // in groups of three, a year or a serial number would be hard to read
  if (NUMBER_TYPES.includes(displayType.toLowerCase())) return value.replace(".", numberFormat.decimal);
  return field.labelOf(value);
}
