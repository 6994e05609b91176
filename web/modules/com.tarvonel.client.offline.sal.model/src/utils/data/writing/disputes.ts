import { packageName } from "#lib/utils";
import { type Sql, type SqlValue, sqlLiteral } from "#lib/utils/sql-literal";
import { sqlName } from "../../statements.ts";
import type { FieldValues } from "../../sync-data/change.ts";
import { asking } from "../../sync-data/conflicts.ts";
import { allIdsOf, currentIdOf } from "../../sync-data/open-records.ts";
import { isFollowingTime } from "../fields/event-fields.ts";
import { comparable } from "./compare-rows.ts";

interface Overwriting {
  Id: string;
  objectName: string;
  values: Record<string, SqlValue>;
  /** The row that the technician has seen. */
  known: FieldValues;
}

/** By record: the server's own form of values that the device holds in another form. */
const ownForms = new Map<unknown, FieldValues>();

/**
 * Notes a value that the server has changed by itself: it cuts blanks at the end, changes midnights, and fills fields by
 * the office's rules. No other person has typed such a value.
 */
export function noteOwnForm({ Id, ...values }: FieldValues): void {
  ownForms.set(Id, { ...ownForms.get(Id), ...values });
}

/** Has the same effect as loading the page again. For tests. */
export function forgetOwnForms(): void {
  ownForms.clear();
}

/**
 * While a record was open, a sync may have brought new values for the very fields that the technician has changed, typed
 * by somebody else or on another device. The server would assume that the technician has seen these, so the technician
 * is asked first. Run these statements before the values are written.
 */
export function notingDispute(overwriting: Overwriting): Sql[] {
  // checklists combine everybody's answers
  if (overwriting.known["LastModifiedDate"] === undefined || overwriting.objectName === packageName("Checklist__c"))
    return [];
  return asking(overwriting.Id, disputed(overwriting));
}

/** Selects the record if it is in dispute at the moment of writing, by the rule of `merge`. */
function disputed({ Id, objectName, values, known }: Overwriting): Sql {
  const own = ownForms.get(currentIdOf(Id)) ?? {};
  const typed = Object.entries(values).filter(([column]) => !isFollowingTime(objectName, column));
  const isNews = typed.map(([column, value]) => {
    const familiar = [known[column], value, ...(column in own ? [own[column]] : [])];
    return `(${familiar.map((each) => differs(column, each)).join(" AND ")})`;
  });
  return `SELECT 1 FROM ${sqlName(objectName)} WHERE Id IN (${sqlLiteral(allIdsOf(Id))})
    AND LastModifiedDate <> ${sqlLiteral(String(known["LastModifiedDate"] ?? ""))}
    AND (${isNews.join(" OR ") || "0"})`;
}

function differs(column: string, value: unknown): string {
  const name = sqlName(column);
  if (String(value) === "0") return `coalesce(${name}, '') NOT IN ('0', 0)`;
  if (comparable(value) === "") return `coalesce(${name}, '') NOT IN ('', 'false')`;
  return `${name} IS NOT ${sqlLiteral(value as SqlValue)} COLLATE BINARY`; // the column itself ignores letter case
}
