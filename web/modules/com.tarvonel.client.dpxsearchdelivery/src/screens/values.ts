import { DatetimeUtil } from "#lib/datetimeutils";
import type { DPXSearchDetailFieldMetaModel } from "../engine.ts";
import { translate } from "./translate.ts";

/** How the value of a field reads. Times come on the server's clock; new records get their names there. */
export function readable(field: DPXSearchDetailFieldMetaModel, value: string): string {
  if (!value) return field.isNameField() ? translate("IPAD.IPAD022_TAG011", "New Record") : "";
  const { displayType } = field;
  if (displayType === "DATE") return DatetimeUtil.getFormattedDatetime(value, DatetimeUtil.getDefaultDateFormat());
  if (displayType === "DATETIME") return DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(value));
  return field.labelOf(value);
}
