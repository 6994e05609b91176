import { DatetimeUtil } from "#lib/datetimeutils";
import { DataRecord, type WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import type { TransactionRecord } from "../impl/page-data.ts";
import type { Pair } from "./save-request.ts";

/** Matches only a whole value, since a text may begin with a time. */
const ISO_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:?\d\d)?$/;

/** The fields of a record, and values that its page has added, such as the answers of a checklist. */
export function pairsOf(record: TransactionRecord): Pair[] {
  return fieldsOf(record).flatMap((key): Pair[] => {
    const value = record[key];
    // a grid keeps the chosen record in a property beside the field
    const chosen = record[`${key}__key`] as WrappedValue["fieldvalue"] | undefined;
    const wrapped = chosen || (value as Partial<WrappedValue> | null | undefined)?.fieldvalue;
    if (wrapped) return [{ key, value: stored(wrapped.key), value1: wrapped.value }];
    if (typeof value === "function" || (typeof value === "object" && value)) return [];
    if (key === "RecordTypeId" && !value) return [];
    return [value === undefined ? { key } : { key, value: stored(value) }];
  });
}

function fieldsOf(record: TransactionRecord): string[] {
  const names = new Set<string>();
  if (record instanceof DataRecord) record.forEachField(({ name }) => names.add(name));
  for (const name of Object.keys(record)) names.add(name);
  return [...names].filter((name) => !/^_|__key$/.test(name) && !/^(attributes|sourceRecordI[dD])$/.test(name));
}

/** Turns a value from a snippet into its stored form. Snippets may return times as `Date` objects. */
export function storedPair({ key, value, value1 }: Pair): Pair {
  return { key, value: stored(value), value1: stored(value1) };
}

/** A text stays as it is, since only its field tells whether it means a time. */
function stored(value: unknown): unknown {
  return value instanceof Date ? storedTime(value) : value;
}

/** Pricing and the database understand only the stored form of times. */
export function storedTime(value: unknown): unknown {
  return isTime(value) ? DatetimeUtil.getFormattedUTCDatetime(value, DatetimeUtil.getSaveFormat("dateTime")) : value;
}

const DAY = 24 * 60 * 60_000;

/** The day of a time by the device's clock. A time made from a stored day is midnight in GMT, and means that day. */
export function storedDay(value: unknown): unknown {
  if (!isTime(value)) return value;
  const time = DatetimeUtil.parseGMTDate(value);
  const write = time.getTime() % DAY === 0 ? DatetimeUtil.getFormattedUTCDatetime : DatetimeUtil.getFormattedDatetime;
  return write(time, DatetimeUtil.getSaveFormat("date"));
}

function isTime(value: unknown): value is Date | string {
  return value instanceof Date || (typeof value === "string" && ISO_TIME.test(value));
}
