/*
 * Splits a number of seconds into days and a two-digit clock.
 */
import { translatePageWords } from "#toolkit/core/texts";

const HOUR = 3600;
const DAY = 24 * HOUR;

/** "1 day 01:54:48" */
export function writeRemaining(seconds: number): string {
  const days = Math.floor(seconds / DAY);
  // 93288 leaves 1.91 hours, 54.8 minutes and 48 seconds, rounded down below.
  const clock = [(seconds % DAY) / HOUR, (seconds % HOUR) / 60, seconds % 60];
  const digits = clock.map((part) => String(Math.floor(part)).padStart(2, "0"));
  return `${days} ${days === 1 ? translatePageWords("day") : translatePageWords("days")} ${digits.join(":")}`;
}
