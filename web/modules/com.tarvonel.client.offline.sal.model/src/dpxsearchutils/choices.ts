import { joined, type Sql, sql } from "#lib/utils/sql";
import { listOf } from "../impl/page-data.ts";
import type { DescribedField } from "../utils/meta-data/describes.ts";
import type { SearchFieldRow } from "./definition-format.ts";

export interface Choice {
  /** As records store it. */
  value: string;
  /** As the technician reads it. */
  label: string;
}

/** Returns the choices of a field. If there is only one, it may have come without a list around it. */
export function choicesOf({ fldDescribe }: Pick<SearchFieldRow, "fldDescribe">): Choice[] {
  return listOf(fldDescribe?.["picklistValues"] as Choice | Choice[] | undefined);
}

/** Returns the SQL that reads a column as the technician sees it. */
export function readable(column: Sql, fldDescribe?: DescribedField): Sql {
  const [label] = fldDescribe ? labelIn(column, fldDescribe) : [];
  return label ? sql`IFNULL(${label}, ${column})` : column;
}

/**
 * Returns the SQL that reads the label of a column's choice, or an empty list if all labels are the same as the stored
 * values.
 */
export function labelIn(column: Sql, fldDescribe: DescribedField): Sql[] {
  const choices = choicesOf({ fldDescribe });
  const renamed = choices.filter(({ value, label }) => label !== value);
  if (renamed.length === 0) return [];
  if (fldDescribe.type === "multipicklist") {
    const named = choices.map(({ value, label }) => sql`(${[`;${value};`, label]})`);
    const isChosen = sql`instr(';' || ${column} || ';', column1)`;
    return [sql`(SELECT group_concat(column2, ';') FROM (VALUES ${named}) WHERE ${isChosen}) COLLATE NOCASE`];
  }
  const labels = renamed.map(({ value, label }) => sql`WHEN ${value} THEN ${label}`);
  return [sql`(CASE ${column} ${joined(labels, " ")} END) COLLATE NOCASE`];
}
