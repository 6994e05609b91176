/** What values mean to fields of another type: administrators map any field to any other. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { isEmpty, NUMBER_TYPES } from "#lib/utils";

export const DATES: readonly string[] = ["date", "datetime"];
export const TIMES: readonly string[] = [...DATES, "time"];

/** Record ids have 15 or 18 characters, those of the device's own records more. */
const RECORD_ID = /^([a-z\d]{15}|[a-z\d]{18}|.*_local_.*)$/i;
const TIME_OF_DAY = /^\d\d?:\d\d(:\d\d(\.\d+Z)?)?$/;

/** Whether a check box gets a tick. Administrators also write "Yes" or "1", and lists offer such answers. */
export function isTicked(value: unknown): boolean {
  return typeof value === "string" ? /^\s*(true|yes|ja|1)\s*$/i.test(value) : Boolean(value);
}

/**
 * If the value doesn't suit a field of this type, says what the field takes instead. A record with such a value couldn't
 * be saved or sent. References need ids, but record types may also be given by their configured names.
 */
export function wantedBy(type: string | null | undefined, value: unknown, field?: string): string | undefined {
  if (isEmpty(value)) return undefined;
  const text = String(value).trim();
  if (type === "reference") return field === "RecordTypeId" || RECORD_ID.test(text) ? undefined : "the id of a record";
  if (NUMBER_TYPES.includes(type!)) return text && Number.isFinite(Number(value)) ? undefined : "a number";
  if (type === "time") return TIME_OF_DAY.test(text) ? undefined : "a time of day";
  return DATES.includes(type!) && !beginsWithDay(text) ? "a date" : undefined;
}

/** Says to the office why its mapping can't fill a field; empty if it can. The office may have `known` the value in another form. */
export function misfit(type: string | null | undefined, value: unknown, field: string, known = value): string {
  const wanted = wantedBy(type, value, field);
  return wanted ? `${field} takes ${wanted}, not "${known}". Please correct the mapping!` : "";
}

/**
 * Rounds a number to a field's decimals. Prices often have more of them in a price list or a mapping than in an order. Without
 * this, the customer would be shown a total that doesn't match the price beside it.
 */
export function withDecimals(value: unknown, decimals?: number): unknown {
  if (decimals === undefined || isEmpty(value) || wantedBy("double", value)) return value;
  const result = rounded(Number(value), decimals);
  return result === Number(value) ? value : result;
}

/** Rounds a value if its field holds numbers. */
export function roundedFor(field: { type?: string | null; scale?: number } | undefined, value: unknown): unknown {
  return NUMBER_TYPES.includes(field?.type ?? "") ? withDecimals(value, field!.scale) : value;
}

/** Rounds as the server does. */
export function rounded(value: number, decimals: number): number {
  const [digits, exponent = 0] = Math.abs(value).toString().split("e");
  const shifted = Math.round(Number(`${digits}e${Number(exponent) + decimals}`));
  return Math.sign(value) * Number(`${shifted}e${-decimals}`);
}

function beginsWithDay(text: string): boolean {
  const day = /^\d{4}-\d\d-\d\d/.exec(text)?.[0];
  return DatetimeUtil.isValidDate(day && DatetimeUtil.parseGMTDate(day));
}
