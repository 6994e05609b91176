import type { SyncStep } from "../sync-step.ts";
import type { SqlRequest } from "./device-requests.ts";

/** Answers nothing, unlike an empty list, when the statement has failed: then nothing may be concluded from it. */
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
