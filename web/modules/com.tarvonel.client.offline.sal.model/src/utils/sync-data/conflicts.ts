import type { Outcome } from "#lib/utils";
import { withFallback } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { execQuery, logger } from "../query.ts";
import { CHANGED } from "./notices.ts";
import { allIdsOf } from "./open-records.ts";

/** Asks the technician about somebody else's change, where the condition holds. */
export function asking(Id: string, condition: string): string {
  const conflict = [Id, "update", "conflict", CHANGED, ""];
  return `INSERT INTO ClientSyncConflict (Id, operation, error_type, error_message, override_flag)
    SELECT ${sqlLiteral(conflict)} ${condition}`;
}

/** Whether both sides changed the record and the technician has not decided yet. */
export function isRecordInConflict(recordId: string): Outcome<boolean> {
  const query = "SELECT operation FROM ClientSyncConflict WHERE Id IN (?) AND error_type = 'conflict'";
  const isInConflict = execQuery({ query, queryBinds: [allIdsOf(recordId)] }).then((rows) => rows.length > 0);
  return withFallback(isInConflict, (reason) => {
    logger().error(`The conflicts of ${recordId} cannot be read: ${reason}`);
    return false;
  });
}
