import type { SqlRequest } from "../syncevent/device-requests.ts";
import type { SyncEvent } from "../syncevent.ts";

/** Answers nothing, unlike an empty list, when the statement has failed: then nothing may be concluded from it. */
export async function readRows<Row extends object>(
  step: Pick<SyncEvent, "_initSQLServiceRequest">,
  request: SqlRequest,
): Promise<Row[] | undefined> {
  let hasFailed = false;
  const reading = step._initSQLServiceRequest<Row>(request).done((_rows, reason) => {
    hasFailed = Boolean(reason);
  });
  const rows = await reading;
  return hasFailed ? undefined : rows;
}
