import { DatetimeUtil, type DateValue } from "#lib/datetimeutils";
import { isEmpty } from "#lib/utils";
import type { WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import type { Pair } from "./fields/binding.ts";

const TO_THE_MINUTE = "YYYY-MM-DD HH:mm";
const DAY = "YYYY-MM-DD";

/** Whether a field of this type means the same by both. Formulas know no seconds, and numbers may come as texts. */
export function isSameValue(one: unknown, other: unknown, type?: string): boolean {
  if (isEmpty(one) || isEmpty(other)) return isEmpty(one) && isEmpty(other);
  if (typeof one === "number" || typeof other === "number") return Number(one) === Number(other);
  if (type !== "datetime" && type !== "date") return String(one) === String(other);
  const format = type === "date" ? DAY : TO_THE_MINUTE;
  const [first, second] = [one, other].map((time) => DatetimeUtil.getFormattedUTCDatetime(time as DateValue, format));
  return first === second;
}

/** What is stored and what is shown, in whatever form a record or an editor holds it. */
export function pairOf(value: unknown): Pair {
  const { fieldvalue = value } = (value ?? {}) as Partial<WrappedValue>;
  const isPair = typeof fieldvalue === "object" && fieldvalue && !Array.isArray(fieldvalue);
  return isPair ? (fieldvalue as Pair) : { key: value, value };
}

export function storedValue(value: unknown): unknown {
  const { key, value: shown } = pairOf(value);
  return key ?? shown;
}
