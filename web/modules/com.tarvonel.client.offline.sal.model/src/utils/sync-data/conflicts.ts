import type { Outcome } from "#lib/utils";
import { withFallback } from "#lib/utils";
import { joined, type Sql, sql } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import { execQuery, logger } from "../query.ts";
import { CHANGED, DELETED, tellsOfLoss } from "./notices.ts";
import { allIdsOf } from "./open-records.ts";

/** The state of a record to which the server objects. */
export type Standing =
  | "asked" // others have changed the record, too, and the technician has to decide
  | "insisted" // they keep their change
  | "refused" // the server doesn't take the change, and the technician has to do something about it
  | "sent again" // the change is sent once more
  | "given up" // the server's version counts
  | "deleted"; // a new record or a file, which is removed from the device

export function standingOf({
  error_type,
  override_flag,
}: Pick<Row<"ClientSyncConflict">, "error_type" | "override_flag">): Standing {
  if (override_flag === "SERVER_OVERRIDE") return "given up";
  if (override_flag === "CLIENT_DELETE") return "deleted";
  if (error_type === "conflict") return override_flag ? "insisted" : "asked";
  return override_flag ? "sent again" : "refused";
}

/**
 * The condition that the technician isn't being asked about others' changes of the record already, and hasn't given up their own.
 * If the record was deleted, and others change it, the office has brought it back.
 */
export function isUnasked(Id: string): Sql {
  return sql`${Id} NOT IN (SELECT Id FROM ClientSyncConflict
    WHERE error_type = 'conflict' AND (override_flag = 'SERVER_OVERRIDE'
      OR coalesce(override_flag, '') <> 'CLIENT_OVERRIDE' AND error_message IS NOT ${DELETED}))`;
}

/**
 * The statements that ask the technician about somebody else's change, if `disputed` selects anything: `news`, JSON of the
 * disputed fields with the server's values. A decision about an earlier version is dropped. If the message also tells of a loss, that part
 * is kept.
 */
export function asking(Id: string, disputed: Sql): Sql[] {
  const question = [Id, "update", "conflict", CHANGED, "", "{}"];
  const changed = sql`${CHANGED}`;
  const told = sql`iif(${tellsOfLoss()}, '; ' || replace(error_message, ${changed} || '; ', ''), '')`;
  return [
    sql`UPDATE ClientSyncConflict SET operation = 'update', error_type = 'conflict', override_flag = '', disputed = '{}',
        error_message = ${changed} || ${told}
      WHERE Id = ${Id} AND ${isUnasked(Id)} AND EXISTS (${disputed})`,
    sql`INSERT INTO ClientSyncConflict (Id, operation, error_type, error_message, override_flag, disputed)
      SELECT ${question}
      WHERE ${Id} NOT IN (SELECT Id FROM ClientSyncConflict) AND EXISTS (${disputed})`,
    // an open question about unknown fields stays one about the whole record
    sql`UPDATE ClientSyncConflict SET disputed = json_patch(disputed, news) FROM (${disputed})
      WHERE Id = ${Id} AND disputed > ''`,
  ];
}

/**
 * The statement that asks about a record that is saved after somebody has deleted it. Nothing is asked about the lines of such an
 * order.
 */
export function askingAboutDeleted(Id: string, parentId?: string | null): Sql {
  return sql`INSERT INTO ClientSyncConflict (Id, operation, error_type, error_message, override_flag)
    SELECT ${[Id, "update", "conflict", DELETED, ""]}
    WHERE ${Id} NOT IN (SELECT Id FROM ClientSyncConflict)
      AND ${parentId ?? ""} NOT IN (SELECT Id FROM ClientSyncConflict WHERE error_message = ${DELETED})`;
}

/**
 * Gives the question about a record a new number, because somebody has changed the record once more. If the technician is just
 * deciding about the earlier version, that decision finds no question any more. `more` are further conditions.
 */
export function renewingQuestion(Id: string, ...more: Sql[]): Sql {
  const next = sql`SELECT max(local_id) + 1 FROM ClientSyncConflict`;
  const isMeant = joined([sql`Id = ${Id}`, ...more], " AND ");
  return sql`UPDATE ClientSyncConflict SET local_id = (${next}) WHERE ${isMeant}`;
}

/** Whether both sides changed the record and the technician has not decided yet. */
export function isRecordInConflict(recordId: string): Outcome<boolean> {
  const query = sql`SELECT operation FROM ClientSyncConflict WHERE Id IN (${allIdsOf(recordId)}) AND error_type = 'conflict'`;
  const isInConflict = execQuery({ query }).then((rows) => rows.length > 0);
  return withFallback(isInConflict, (reason) => {
    logger().error(`The conflicts of ${recordId} cannot be read: ${reason}`);
    return false;
  });
}
