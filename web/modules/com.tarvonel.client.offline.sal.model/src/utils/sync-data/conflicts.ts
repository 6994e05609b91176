import type { Outcome } from "#lib/utils";
import { execQuery, logger } from "../query.ts";

/** Whether both sides changed the record and the technician has not decided yet. */
export function isRecordInConflict(recordId: string): Outcome<boolean> {
  const query = "SELECT operation FROM ClientSyncConflict WHERE Id = ? AND error_type = 'conflict'";
  return execQuery({ query, queryBinds: [recordId] }).then(
    (rows) => rows.length > 0,
    (reason: unknown) => {
      logger().error(`The conflicts of ${recordId} cannot be read: ${reason}`);
      return false;
    },
  );
}
