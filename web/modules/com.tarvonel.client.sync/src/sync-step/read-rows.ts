import type { SyncStep } from "../sync-step.ts";
import type { SqlRequest } from "./device-requests.ts";

/** Returns undefined if the statement has failed, and not an empty list: nothing may be concluded from a failed read. */
export async function readRows<Row extends object>(
  step: Pick<SyncStep, "_initSQLServiceRequest">,
  request: SqlRequest,
): Promise<Row[] | undefined> {
  let hasFailed = false;
  const reading = step._initSQLServiceRequest<Row>(request).done((_rows, reason) => {
    hasFailed = Boolean(reason);
  });
  const rows = await reading;
  return hasFailed ? undefined : rows;
}
