import { SyncData as ChangeLog } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { host } from "../host.ts";

/** The application's, where the explorer stands in its window. It knows which ids the server has given meanwhile, too. */
export function changeLog(): typeof ChangeLog {
  const utils = host()?.KLOR.Package("com.tarvonel.client.offline.sal.model.utils");
  return (utils?.["SyncData"] as typeof ChangeLog | undefined) ?? ChangeLog;
}

/** The id by which the server knows a record, where it does: what is on the screen may still show the device's own. */
export function currentIdOf(recordId: string): string {
  return changeLog().allIdsOf(recordId)[0]!;
}
