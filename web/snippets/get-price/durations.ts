import { numberIn, threeDecimals } from "./amounts.ts";
import type { Fields } from "./fields.ts";

const MINUTE = 60_000;

/** Returns the minutes between the start and the end of a line, if it has both. */
export function getDuration(line: Fields): number | undefined {
  const [start, end] = ["Start_Date_and_Time__c", "End_Date_and_Time__c"].map((name) => line.get(name));
  if (!start || !end) return undefined;
  const minutes = (getDateFromString(String(end)) - getDateFromString(String(start))) / MINUTE;
  return minutes > 0 ? Math.round(minutes * 100) / 100 : undefined;
}

/**
 * Reads "2024-01-31 08:00:00" as the technician's local time, so that a night in which the clocks change has its true
 * length.
 */
function getDateFromString(text: string): number {
  const [date = "", time] = text.split(" ");
  if (!time) throw new Error(`"${text}" is not a day and a time`);
  const [year, month, day, hours, minutes, seconds] = [...date.split("-"), ...time.split(":")].map(Number);
  return new Date(year!, month! - 1, day, hours, minutes, seconds).getTime();
}

export interface BillingSteps {
  /** "Round Up" or "Round Down". */
  rounding?: unknown;
  /** In minutes, like the minimum. */
  step?: unknown;
  minimum?: unknown;
}

/** Returns the hours that a contract allows to be billed for the given minutes. */
export function billedHours(minutes: number, { rounding, step, minimum }: BillingSteps): string {
  const rounded = rounding && step ? getRounded(rounding, step, minutes) : minutes;
  return threeDecimals(Math.max(rounded, numberIn(minimum)) / 60);
}

/** Rounds only the minutes after the last full hour. */
function getRounded(type: unknown, step: unknown, minutes: number): number {
  const size = Number.parseInt(String(step), 10);
  if (!(size > 0)) return minutes;
  const begun = minutes % 60;
  const fullHours = minutes - begun;
  if (type === "Round Down") return fullHours + Math.floor(begun / size) * size;
  if (type === "Round Up") return fullHours + Math.min(Math.ceil(begun / size) * size, 60);
  return minutes;
}
