import { packageName } from "#lib/utils";
import { type SqlValue, sqlLiteral } from "#lib/utils/sql-literal";
import { getUserInfo, translated } from "../colleagues.ts";
import { sqlName } from "../statements.ts";
import type { FieldValues } from "../sync-data/change.ts";
import { allIdsOf } from "../sync-data/open-records.ts";
import { comparable } from "./compare-rows.ts";

interface Overwriting {
  Id: string;
  objectName: string;
  values: Record<string, SqlValue>;
  /** The row that the technician has had before their eyes. */
  known: FieldValues;
}

/**
 * While a record was open, a sync may have brought what somebody else has typed into the very same fields. The server would
 * take the technician's values for an answer to these: so they are asked first. Runs before the values are written.
 */
export function noteDispute({ Id, objectName, values, known }: Overwriting): string[] {
  // a checklist takes the answers of both
  if (!known["LastModifiedDate"] || objectName === packageName("Checklist__c")) return [];
  const isNews = Object.entries(values).map(([column, value]) => {
    return `(${differs(column, known[column])} AND ${differs(column, value)})`;
  });
  const conflict = [Id, "update", "conflict", translated("Somebody has changed this record"), ""];
  return [
    `INSERT INTO ClientSyncConflict (Id, operation, error_type, error_message, override_flag)
      SELECT ${sqlLiteral(conflict)} FROM ${sqlName(objectName)} WHERE Id IN (${sqlLiteral(allIdsOf(Id))})
      AND LastModifiedDate <> ${sqlLiteral(String(known["LastModifiedDate"]))}
      AND LastModifiedById IS NOT ${sqlLiteral(getUserInfo().UserId)}
      AND (${isNews.join(" OR ")}) AND Id NOT IN (SELECT Id FROM ClientSyncConflict)`,
  ];
}

function differs(column: string, value: unknown): string {
  const name = sqlName(column);
  if (comparable(value) === "") return `coalesce(${name}, '') NOT IN ('', 'false', 0)`;
  return `${name} IS NOT ${sqlLiteral(value as SqlValue)}`;
}
