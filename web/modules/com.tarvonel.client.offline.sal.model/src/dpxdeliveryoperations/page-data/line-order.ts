/** Sorts the lines of a section: first in the database, then by the values that the technician sees. */
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { DataRecord, FieldSet } from "#modules/com.tarvonel.client.data/src/impl";
import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import { compareNames, inAlphabet } from "../../utils/alphabetical-order.ts";
import { numberedLast } from "../../utils/records/numbered-last.ts";
import type { ProcessComponent, SortEntry } from "../process-components.ts";

const NUMBERS = ["DOUBLE", "PERCENT", "CURRENCY"];

export function sortingOf({ advanced_options }: Pick<ProcessComponent, "advanced_options">): SortEntry[] {
  const entries = advanced_options?.lstSortingRec;
  return Array.isArray(entries) ? entries.filter(Boolean) : [];
}

/**
 * Returns the end of a statement that reads the table `MAIN`. Fields that the lines don't have are left out; if no other is
 * left, there is no order.
 */
export function orderOfLines(entries: readonly SortEntry[], fields: FieldSet): Sql | undefined {
  const terms = entries.flatMap((entry) => {
    const column = columnFor(entry, fields);
    if (!column) return [];
    const direction = isDescending(entry) ? sql`DESC` : sql`ASC`;
    // lines without a number count as the last ones, as in `numberedLast`
    const isNumbered = fields.getField(entry.queryField ?? "")?.name === "Name";
    return [...(isNumbered ? [sql`${column} = '' ${direction}`] : []), sql`${inAlphabet(column)} ${direction}`];
  });
  return terms.length > 0 ? sql`ORDER BY ${terms}` : undefined;
}

/** For "ZAVAZ__Product__r.Name", reads the name from the product. */
function columnFor({ queryField = "" }: SortEntry, fields: FieldSet): Sql | undefined {
  const [, relationship, column] = /^([^.]+)\.(.*)$/.exec(queryField) ?? [];
  if (!relationship) {
    const field = fields.getField(queryField);
    return field && sql`MAIN.${sqlName(field.name)}`;
  }
  const field = fields.getFieldsByType("reference").find(({ relationshipName }) => relationshipName === relationship);
  if (!field?.referenceTo?.length) return undefined;
  return sql`(SELECT referred.${sqlName(column!)} FROM ${sqlName(field.referenceTo.at(-1)!)} AS referred
    WHERE referred.Id = MAIN.${sqlName(field.name)})`;
}

/** Lines that are equal in all entries keep their order. */
export function sortLines(lines: DataRecord[], entries: readonly SortEntry[]): void {
  const hasNumbers = NUMBERS.includes(entries[0]?.dataType?.toUpperCase() ?? "");
  const valuesOf = (line: DataRecord) =>
    entries.map(({ fieldAPIName = "" }) => comparable(numberedLast(fieldAPIName, line[fieldAPIName]), hasNumbers));
  const shown = new Map(lines.map((line) => [line, valuesOf(line)]));
  lines.sort((a, b) => {
    const [left, right] = [shown.get(a)!, shown.get(b)!];
    const place = entries.findIndex((_, index) => left[index] !== right[index]);
    if (place < 0) return 0;
    const order = compare(left[place]!, right[place]!);
    return isDescending(entries[place]!) ? -order : order;
  });
}

function isDescending({ sortingOrder }: SortEntry): boolean {
  return sortingOrder?.toUpperCase() === "DESC";
}

/** An empty value is equal to 0. Numbers may come as texts. */
function comparable(value: unknown, hasNumbers: boolean): string | number {
  const shown = unwrap(value);
  if (typeof shown === "number") return shown || "";
  if (typeof shown !== "string") return "";
  const number = hasNumbers && shown.trim() ? Number(shown) : Number.NaN;
  return Number.isNaN(number) ? shown : number || "";
}

/** A word comes neither before nor after a number. */
function compare(a: string | number, b: string | number): number {
  if (typeof a === "string" && typeof b === "string") return compareNames(a, b);
  if (a < b) return -1;
  return a > b ? 1 : 0;
}
