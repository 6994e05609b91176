import { SyncData as ChangeLog } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { host } from "../host.ts";
import type { Values } from "../requests.ts";

/**
 * The application's change log if the explorer runs in its window. It also knows which ids the server has since given to new
 * records.
 */
export function changeLog(): typeof ChangeLog {
  const utils = host()?.KLOR.Package("com.tarvonel.client.offline.sal.model.utils");
  return (utils?.["SyncData"] as typeof ChangeLog | undefined) ?? ChangeLog;
}

/** The server's id for a record, if it has one. The screen may still show the device's own id. */
export function currentIdOf(recordId: string): string {
  return changeLog().allIdsOf(recordId)[0]!;
}

/** Replaces references to new records with the ids that the server has since given them. */
export function withServerIds(values: Values): Values {
  return Object.fromEntries(Object.entries(values).map(([column, value]) => [column, withServerId(value)]));
}

export function withServerId(value: Values[string]): Values[string] {
  return typeof value === "string" ? (changeLog().getOpenRecordRemoteId(value) ?? value) : value;
}
