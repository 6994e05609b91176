import { findTable } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { SQLSchema } from "../sqlschema.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";

/** Other ways in which offices write the value of a check box. */
const TICKS: Record<string, string> = { "1": "true", "0": "false" };
/** The words that screens look for in settings. The office types them by hand. Other settings are texts, numbers and names. */
const SETTINGS = [
  "true",
  "false",
  "Salesforce Event",
  "Tarvonel Event",
  "Event",
  "Product price book",
  "Contains",
  "Starts With",
  "Ends With",
  "Exact Match",
];

/** The schemas of all tables that the device knows. */
type Schemas = Readonly<Record<string, Pick<(typeof SQLSchema.tables)[string], "fields">>>;

/**
 * Brings the words of a configuration row into the one spelling that screens know, before it is stored. Offices write "TRUE",
 * "Target" or the names of objects and fields in upper or lower case as they like. SQL finds them all the same, but screens
 * compare letter by letter.
 */
export function inOurSpelling(table: string, row: SyncRecord, schemas: Schemas): SyncRecord {
  const columns = findTable(table)?.columns ?? {};
  const objectName = String(spell(row["object_name"], Object.keys(schemas)));
  const spelled = Object.entries(row).map(([name, value]) => {
    const { words, names } = columns[name] ?? {};
    if (table === "MobileDeviceSettings" && name === "value") return [name, spell(value, SETTINGS)];
    if (words?.includes("true")) return [name, spell(TICKS[String(value)] ?? value, words)];
    if (names === "field") return [name, spell(value, Object.keys(schemas[objectName]?.fields ?? {}))];
    return [name, words || names ? spell(value, words ?? Object.keys(schemas)) : value];
  });
  return Object.fromEntries(spelled);
}

/** An unknown word stays as it is, with its blanks: somebody may want them there. */
function spell(value: unknown, known: readonly string[]): unknown {
  const text = String(value).trim().toLowerCase();
  return known.find((word) => word.toLowerCase() === text) ?? value;
}
