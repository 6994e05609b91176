import { DatetimeUtil, type DateValue } from "#lib/datetimeutils";
import { isEmpty, isTrue, NUMBER_TYPES, withoutRoundingErrors } from "#lib/utils";
import {
  isTicked,
  rounded,
  wantedBy,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/typed-values";

const DATE = DatetimeUtil.getSaveFormat("date");
const LENGTH_TO_MINUTES = "2026-12-22 23:30".length;

/** A stored value as formulas see it: times in the user's time zone, without seconds, and check boxes as booleans. */
export function forFormulas(value: unknown, type: string | undefined): unknown {
  if (type === "boolean") return isTrue(value);
  if (NUMBER_TYPES.includes(type!) && !isEmpty(value)) return Number(value); // a mapping may have stored it as text
  if (!isTime(value, type)) return textOrDay(value, type);
  return DatetimeUtil.convertToTimezone(String(value)).slice(0, LENGTH_TO_MINUTES);
}

/** Whether a field of this type can hold a formula's result. */
export function isStorable(value: unknown, type = ""): boolean {
  return !wantedBy(type, value);
}

/** A formula's result as other formulas read it after it is stored. Otherwise a total would differ from its rounded lines. */
export function asReadAgain(value: unknown, type: string | undefined, decimals?: number): unknown {
  const read = forFormulas(forStorage(value, type), type);
  return typeof read === "number" && decimals !== undefined ? rounded(read, decimals) : read;
}

/** A formula's result in the form that records store, so that an unchanged result doesn't look like a change. */
export function forStorage(value: unknown, type: string | undefined): unknown {
  if (type === "boolean" && !isEmpty(value)) return isTicked(value);
  if (isTime(value, type)) return DatetimeUtil.convertToTimezone(String(value), null, true).replace(/\d\d$/, "00");
  return textOrDay(typeof value === "number" ? withoutRoundingErrors(value) : value, type);
}

function isTime(value: unknown, type: string | undefined): boolean {
  return type === "datetime" && !isEmpty(value);
}

function textOrDay(value: unknown, type: string | undefined): unknown {
  if (type === "string" || type === "textarea") return value ? String(value) : "";
  return type === "date" && !isEmpty(value) ? DatetimeUtil.getFormattedDatetime(value as DateValue, DATE) : value;
}
