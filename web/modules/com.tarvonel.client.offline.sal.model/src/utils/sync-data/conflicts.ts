import type { Outcome } from "#lib/utils";
import { withFallback } from "#lib/utils";
import { execQuery, logger } from "../query.ts";
import { allIdsOf } from "./open-records.ts";

/** Whether both sides changed the record and the technician has not decided yet. */
export function isRecordInConflict(recordId: string): Outcome<boolean> {
  const query = "SELECT operation FROM ClientSyncConflict WHERE Id IN (?) AND error_type = 'conflict'";
  const isInConflict = execQuery({ query, queryBinds: [allIdsOf(recordId)] }).then((rows) => rows.length > 0);
  return withFallback(isInConflict, (reason) => {
    logger().error(`The conflicts of ${recordId} cannot be read: ${reason}`);
    return false;
  });
}
