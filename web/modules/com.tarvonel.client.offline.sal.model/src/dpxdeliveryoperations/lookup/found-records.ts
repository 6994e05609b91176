import type { FoundRecord } from "../lookup.ts";
import type { SearchField } from "./named-search.ts";

/** A record from the device or the server, by field name. The name of a referenced record has a column of its own. */
export type FoundRow = Record<string, unknown>;

/** "ZAVAZ__Site__r" for "ZAVAZ__Site__c", and "AccountId__r" for "AccountId". */
export function relatedNameColumn(fieldName: string): string {
  return `${fieldName.replace(/__c$/, "")}__r`;
}

/** Combines the rows of several sources. Earlier sources take precedence, both for duplicate records and for the limit. */
export function joinSources(rows: FoundRow[], limit: number): FoundRow[] {
  const byId = new Map<unknown, FoundRow>();
  for (const row of rows) if (row["Id"] && !byId.has(row["Id"])) byId.set(row["Id"], row);
  return [...byId.values()].slice(0, limit).sort((a, b) => compareNames(a["Name"], b["Name"]));
}

function compareNames(a: unknown, b: unknown): number {
  if (typeof a !== "string" || typeof b !== "string" || a === b) return 0;
  return a < b ? -1 : 1;
}

/** Converts a row into the form that lookup screens expect. */
export function toFoundRecord(row: FoundRow, brought: readonly SearchField[]): FoundRecord {
  const references = new Map(
    brought
      .filter(({ field }) => field.type === "reference")
      .map(({ field }) => [field.name, relatedNameColumn(field.name)]),
  );
  const nameColumns = new Set(references.values());
  const entries = Object.entries(row).filter(([key]) => key !== "attributes" && !nameColumns.has(key));
  return {
    FieldMap: entries.flatMap(([key, value]): FoundRecord["FieldMap"] => {
      const nameColumn = references.get(key);
      if (!nameColumn) return [{ ftype: "Result", key, value }];
      const name = { ftype: "Result" as const, key, value: row[nameColumn] ?? "" };
      return nameColumn in row ? [{ ftype: "Reference", key: `${key}__key`, value }, name] : [name];
    }),
  };
}
