import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import type { ServerReply } from "../api.ts";
import type { Operation } from "./change-log.ts";
import { StepServerChanges } from "./server-changes.ts";
import { idsIn, partsOf } from "./service-data.ts";

/** What the server refuses of the technician's work. */
export class StepRefusals extends StepServerChanges {
  /** Keeps what the server has refused, by its reasons. Answers whether it has refused anything. */
  async _handleServerErrors(errors: unknown, operation: Operation, isConflict = false): Promise<boolean> {
    const refusals = this._refusalsIn(errors);
    for (const [error_message, ids] of refusals) {
      const error_type = isConflict ? "conflict" : "error";
      await this._insertUpdateSyncConflict({ Id: idsIn(ids), operation, error_type, error_message });
      if (isInUse(error_message)) await this._askAgain(idsIn(ids));
    }
    return refusals.length > 0;
  }

  /** By their reasons. What was only in use goes up once more in this run, and counts as refused if it still is. */
  _refusalsIn(errors: unknown): [reason: string, ids: unknown][] {
    const reasons = partsOf(errors).flatMap(Object.entries) as [string, unknown][];
    if (this._getState("IN_USE") === "sent again") return reasons;
    const refusals = reasons.filter(([reason]) => !isInUse(reason));
    if (refusals.length < reasons.length) this._setState("IN_USE", "waits");
    return refusals;
  }
}

/** The records that the server's objections are about, whatever their reasons. */
export function disputedIn(objections: unknown): string[] {
  return partsOf(objections).flatMap(Object.values).flatMap(idsIn);
}

/**
 * What the server objects to in its answer to uploaded records, by its reasons. One that names none of these is about all that
 * the answer leaves out: otherwise they would wait for ever, and nobody would hear of it.
 */
export function objectionsIn(
  { success, message }: Pick<ServerReply, "success" | "message">,
  objections: unknown,
  { sent, answered }: { sent: readonly string[]; answered: readonly string[] },
): Record<string, string[]>[] {
  const reasons = partsOf(objections).flatMap(Object.entries) as [string, unknown][];
  if (success === false) reasons.push([message || "Unexpected Error", []]);
  const named = reasons.map(([reason, ids]) => ({ reason, ids: idsIn(ids).filter((id) => sent.includes(id)) }));
  const mentioned = new Set([...answered, ...named.flatMap(({ ids }) => ids)]);
  const leftOut = sent.filter((id) => !mentioned.has(id));
  return named.map(({ reason, ids }) => ({ [reason]: ids.length > 0 ? ids : leftOut }));
}
