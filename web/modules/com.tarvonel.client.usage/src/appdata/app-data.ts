import { BaseObject } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { getConsole, type Synchronizer } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { deleteFrom, insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { RequestState } from "#modules/com.tarvonel.client.sync/src/api";
import { readAppSetting } from "../usagedataapi/usage-data.ts";
import { GetUsageInfo, type UsageRun } from "../usagedataapi/usage-info.ts";
import { failureRecords } from "./failure-records.ts";

const ERRORS_OF = "SYNC_FAILED_ERROR.";
const SYNC_TYPES = [
  "PREINITIAL",
  "INITIAL",
  "INCREMENTAL",
  "INCREMENTAL_AGGRESSIVE",
  "ONECALLSYNC",
  "AGGRESSIVE",
  "CONFIG",
  "PURGE",
  "LOCATION",
  "CONFIG_SYNC_REMINDER",
  "INSERT_LOCAL_RECORDS",
  "DATA",
];

/** Reports syncs, and keeps the errors of the last failed one on the device. */
export class GetAppData extends BaseObject {
  processErrors(run: UsageRun): void {
    this.getSyncUsageErrorData(run);
  }

  /** Starts the report, which nobody has to wait for. */
  getSyncUsageErrorData(run: UsageRun): void {
    new GetUsageInfo(run);
  }

  /** Returns no rows after a failure. */
  __executeQuery(query: Sql) {
    return withFallback(execQuery({ query }), () => []);
  }

  /**
   * Stores a sync's failures in place of those of all earlier syncs. After a sync without failures, only the entry of its own
   * type is emptied.
   */
  async __retrieveWriteErrors(
    { syncType, syncErrors }: { syncType: string; syncErrors?: { allFailures?: RequestState[] } },
    callback?: () => void,
    context: unknown = this,
  ): Promise<void> {
    const failures = syncErrors?.allFailures;
    if (failures) {
      await this.__executeQuery(deleteFrom("ErrorLog", { key: SYNC_TYPES.map((type) => ERRORS_OF + type) }));
    }
    const errors = failures && { errorRecords: failureRecords(failures) };
    await this.__writeErrorLog(ERRORS_OF + syncType, errors, callback, context);
  }

  async __writeErrorLog(key: string, errors?: object, callback?: () => void, context: unknown = this) {
    await this.__executeQuery(deleteFrom("ErrorLog", { key }));
    await this.__executeQuery(insertInto("ErrorLog", { key, value: errors ? JSON.stringify(errors) : "" }));
    callback?.call(context);
  }

  /** A script from the tools server, which people may run themselves. */
  async __getUsageScriptInfo(): Promise<string> {
    const [row] = await this.__executeQuery(sql`SELECT value FROM SFUsageData WHERE key = 'USAGE_SCRIPT_DATA'`);
    return String(row?.["value"] ?? "").replaceAll("&#10;", "\n");
  }

  /** "true" or "false". */
  async __getDataClientSetting(): Promise<string> {
    return (await readAppSetting("EnableUsageTracking")) || "false";
  }

  /** Returns the application's own synchronizer: a second one would start every sync twice. */
  __getSyncImpl(): Synchronizer | undefined {
    const synchronizer = getConsole()?.getSyncImpl?.();
    if (!synchronizer) KLOR.getLoggingService().getLogger("Get-Usage-API").error("Unable to load console synchronizer");
    return synchronizer;
  }
}

KLOR.Package("com.tarvonel.client.usage.appdata").Class("GetAppData", GetAppData);
