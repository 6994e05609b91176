import { findTable } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { SyncRecord } from "../syncevent/described-records.ts";

/** How else offices tick a box. */
const TICKS: Record<string, string> = { "1": "true", "0": "false" };
const YES_OR_NO = ["true", "false"];

/**
 * Offices write "TRUE", "Target" or the name of an object as they like. Statements find it all the same, but the screens know
 * each word in one spelling only: a row takes that before it is stored, so that no screen has to think of the others.
 */
export function inOurSpelling(table: string, row: SyncRecord, objects: readonly string[]): SyncRecord {
  const columns = findTable(table)?.columns ?? {};
  const spelled = Object.entries(row).map(([name, value]) => {
    const { words, namesObject } = columns[name] ?? {};
    if (table === "MobileDeviceSettings" && name === "value") return [name, spell(value, YES_OR_NO)];
    if (words?.includes("true")) return [name, spell(TICKS[String(value)] ?? value, words)];
    return [name, words || namesObject ? spell(value, words ?? objects) : value];
  });
  return Object.fromEntries(spelled);
}

/** A text that isn't among the known ones only loses the blanks around it. */
function spell(value: unknown, known: readonly string[]): unknown {
  if (value === null || value === undefined) return value;
  const text = String(value).trim();
  return known.find((word) => word.toLowerCase() === text.toLowerCase()) ?? text;
}
