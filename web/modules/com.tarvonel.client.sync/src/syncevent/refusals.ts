import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import type { Operation } from "./change-log.ts";
import { StepServerChanges } from "./server-changes.ts";
import { idsIn, partsOf } from "./service-data.ts";

/** What the server refuses of the technician's work. */
export class StepRefusals extends StepServerChanges {
  /** Keeps what the server has refused, by its reasons. Answers whether it has refused anything. */
  async _handleServerErrors(errors: unknown, operation: Operation, isConflict = false): Promise<boolean> {
    const refusals = partsOf(errors).flatMap(Object.entries) as [reason: string, ids: unknown][];
    for (const [error_message, ids] of refusals) {
      const error_type = isConflict ? "conflict" : "error";
      await this._insertUpdateSyncConflict({ Id: idsIn(ids), operation, error_type, error_message });
      if (isInUse(error_message)) await this._askAgain(idsIn(ids));
    }
    return refusals.length > 0;
  }
}
