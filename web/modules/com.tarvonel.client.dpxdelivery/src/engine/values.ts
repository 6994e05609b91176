import { DatetimeUtil, type DateValue } from "#lib/datetimeutils";
import { isEmpty } from "#lib/utils";
import type { WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import type { Pair } from "./fields/binding.ts";

const TO_THE_MINUTE = "YYYY-MM-DD HH:mm";
const DAY = "YYYY-MM-DD";

/** Whether two values are the same in a field of this type: numbers may be texts, and formulas ignore seconds. */
export function isSameValue(one: unknown, other: unknown, type?: string): boolean {
  if (isEmpty(one) || isEmpty(other)) return isEmpty(one) && isEmpty(other);
  if (typeof one === "number" || typeof other === "number") return Number(one) === Number(other);
  if (type !== "datetime" && type !== "date") return String(one) === String(other);
  const format = type === "date" ? DAY : TO_THE_MINUTE;
  const [first, second] = [one, other].map((time) => DatetimeUtil.getFormattedUTCDatetime(time as DateValue, format));
  return first === second;
}

/** The stored value and the shown one, from any form in which a record or an editor holds them. */
export function pairOf(value: unknown): Pair {
  const { fieldvalue = value } = (value ?? {}) as Partial<WrappedValue>;
  const isPair = typeof fieldvalue === "object" && fieldvalue && !Array.isArray(fieldvalue);
  return isPair ? (fieldvalue as Pair) : { key: value, value };
}

export function storedValue(value: unknown): unknown {
  const { key, value: shown } = pairOf(value);
  return key ?? shown;
}
