import { SyncData as ChangeLog } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { host } from "../host.ts";
import type { Values } from "../requests.ts";

/** The application's, where the explorer stands in its window. It knows which ids the server has given meanwhile, too. */
export function changeLog(): typeof ChangeLog {
  const utils = host()?.KLOR.Package("com.tarvonel.client.offline.sal.model.utils");
  return (utils?.["SyncData"] as typeof ChangeLog | undefined) ?? ChangeLog;
}

/** The id by which the server knows a record, where it does: what is on the screen may still show the device's own. */
export function currentIdOf(recordId: string): string {
  return changeLog().allIdsOf(recordId)[0]!;
}

/** References to new records by the ids that the server has given these meanwhile. */
export function withServerIds(values: Values): Values {
  return Object.fromEntries(Object.entries(values).map(([column, value]) => [column, withServerId(value)]));
}

export function withServerId(value: Values[string]): Values[string] {
  return typeof value === "string" ? (changeLog().getOpenRecordRemoteId(value) ?? value) : value;
}
