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
  /** The row that the technician has had before their eyes. */
  known: FieldValues;
}

/** By record in which form the server holds values that are known here in another. */
const ownForms = new Map<unknown, FieldValues>();

/** Without blanks at the end, at midnights of its own, or filled by the office's rules: nobody else has typed this. */
export function noteOwnForm({ Id, ...values }: FieldValues): void {
  ownForms.set(Id, { ...ownForms.get(Id), ...values });
}

/** As when the page has been loaded anew. */
export function forgetOwnForms(): void {
  ownForms.clear();
}

/**
 * While a record was open, a sync may have brought what somebody else, or the technician on another device, has typed into
 * the very same fields. The server would take the technician's values for an answer to these: so they are asked first. Runs
 * before the values are written.
 */
export function notingDispute(overwriting: Overwriting): Sql[] {
  // a checklist takes the answers of both
  if (overwriting.known["LastModifiedDate"] === undefined || overwriting.objectName === packageName("Checklist__c"))
    return [];
  return asking(overwriting.Id, disputed(overwriting));
}

/** Selects the record where it is in dispute by now: by the rule of `merge`, in the moment of writing. */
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
  if (comparable(value) === "") return `coalesce(${name}, '') NOT IN ('', 'false', '0', 0)`;
  return `${name} IS NOT ${sqlLiteral(value as SqlValue)}`;
}
