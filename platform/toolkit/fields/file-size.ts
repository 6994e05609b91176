/*
 * Scales a byte count down by 1024 and writes it with one decimal.
 */
import { numberFormat } from "./number-format.ts";

const UNITS = ["KB", "MB", "GB", "TB"];

/** Writes the size of a file for people. */
export function bytesToSize(bytes: number | string | undefined): string {
  let size = Number(bytes);
  if (!size) return "n/a";
  if (size < 1024) return `${size} Bytes`;
  // Sizes from 1024 up enter the loop at least once, so the index reaches 0.
  let unit = -1;
  while (size >= 1024 && unit < UNITS.length - 1) {
    size /= 1024;
    unit++;
  }
  return `${size.toFixed(1).replace(".", numberFormat.decimal)} ${UNITS[unit]}`;
}
