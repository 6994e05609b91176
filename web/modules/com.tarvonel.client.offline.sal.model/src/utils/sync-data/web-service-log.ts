/** Calls of web services that belong to saves. The next data sync makes them, since the device may be offline now. */

import type { AbstractOperation, Responds } from "#lib/api";
import { Answer, Deferred, KLOR, type Outcome } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { EventContext } from "../../dpxdeliveryoperations/requests.ts";
import type { DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { Row } from "../../tables.ts";
import type { SaveRequest } from "../../targetrecord/save-request.ts";
import { DPXTargetRecord, type PageLayout } from "../../targetrecord/target-record.ts";
import { execQuery, logger } from "../query.ts";
import { update } from "../statements.ts";

type Action = Row<"DpxWebServiceActionsLog">;

export interface WebServiceInfo {
  /** The header. */
  recordId: string;
  processId: string;
  processType: string;
  /** Milliseconds since 1970. */
  actionTime: number;
  actions: { eventType: Action["event_type"]; methodName: string; callType: Action["call_type"] }[];
}

export interface WebServiceRequest extends EventContext {
  recordId: string;
  processId: string;
  requesterId: string;
  /** Records whose present version the server doesn't have. */
  excludeIds?: string[];
}

export interface WebServiceData {
  /** False when one of the transaction's records is excluded. */
  triggerable: boolean;
  targetRecord: SaveRequest | null;
}

const OPERATIONS = "com.tarvonel.client.offline.sal.model.dpxdelivery.operations";

/** Logs which services to call. */
export function writeSyncWebServiceRecords(request: {
  wsInfo?: WebServiceInfo | null;
  isSuccessive?: boolean;
  callback?(): void;
}): Outcome<void> {
  const { wsInfo, isSuccessive, callback } = request;
  const written = wsInfo?.actions.length
    ? execQuery({ queryArray: webServiceStatements(wsInfo, isSuccessive) }).then(() => {})
    : Promise.resolve();
  return Answer.of(Promise.resolve(written).catch((reason) => logger().error(reason))).done(callback);
}

/**
 * The statements for that, for callers that run them together with others. If the same call already waits for this
 * record, process and event, it isn't logged twice. Its new time tells a sync that is just making the call that the
 * record has changed since.
 */
export function webServiceStatements(info: WebServiceInfo, isSuccessive?: boolean): Sql[] {
  const { recordId, processId, processType, actionTime } = info;
  const event_type = info.actions.map(({ eventType }) => eventType!);
  const called = info.actions.map(({ eventType, methodName, callType }) => [eventType, methodName, callType]);
  const inserted = sql`INSERT INTO DpxWebServiceActionsLog
      (event_type, method_name, call_type, Id, record_type, dpx_process_id, process_type, action_time, sync_type)
    SELECT *, ${recordId}, 'master', ${[processId, processType, String(actionTime)]}, ${isSuccessive ? "successive" : ""}
    FROM (VALUES ${called.map((action) => sql`(${action})`)}) AS action
    WHERE (action.column1, action.column2) NOT IN
      (SELECT event_type, method_name FROM DpxWebServiceActionsLog WHERE Id = ${recordId} AND dpx_process_id = ${processId})`;
  return [
    update(
      "DpxWebServiceActionsLog",
      { action_time: String(actionTime) },
      { Id: recordId, dpx_process_id: processId, event_type },
    ),
    inserted,
  ];
}

/** The data that a service gets: the transaction's records as they are now. */
export async function getSyncWebServiceData(request: WebServiceRequest): Promise<WebServiceData> {
  const [layout, data] = await Promise.all([
    perform<PageLayout & { error?: unknown }>("GetPageLayout", request),
    perform<DPXDeliveryData>("GetPageData", request),
  ]);
  const error = layout?.error ?? data?.getError();
  if (error || !layout?.page || !data) {
    throw new Error(`The transaction ${request.processId} of ${request.recordId} can't be read: ${KLOR.toJSON(error)}`);
  }

  const { excludeIds, processId, recordId } = request;
  const header = data.getRawData().dpxData!;
  const lines = Object.values(header.details ?? {}).flatMap((section) => section.lines);
  const isExcluded = [header, ...lines].some(({ Id }) => Id && excludeIds?.includes(Id));
  if (isExcluded) return { triggerable: false, targetRecord: null };
  const targetRecord = new DPXTargetRecord(data, layout, request).getRequest();
  targetRecord.stringMap = [
    { key: "KLOR_processId", value: processId },
    { key: "KLOR_recordId", value: recordId },
  ];
  return { triggerable: true, targetRecord };
}

/** The operations of transactions are built on the data layer, which knows them by name only. */
function perform<Answer>(operation: string, request: WebServiceRequest): Outcome<Answer> {
  const outcome = new Deferred<Answer>();
  const responder: Responds<Answer> = {
    result: (data) => void outcome.resolve(data),
    fault: (reason) => void outcome.reject(reason),
  };
  KLOR.create<AbstractOperation>(`${OPERATIONS}.${operation}`).performAsync(request, responder);
  return outcome.promise();
}
