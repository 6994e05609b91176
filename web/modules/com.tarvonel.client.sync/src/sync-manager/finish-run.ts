import { ExtensionRunner } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { withFallback } from "#lib/utils";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { translate, translateWords } from "#toolkit/core/texts";
import { SERVER_TIMES } from "../sync-step/sync-times.ts";
import { isDataPurge, isDataSync, storedType } from "../utils/sync-types.ts";
import { checkEncryption } from "./encryption-check.ts";
import { showRecordErrors } from "./record-errors.ts";
import type { Run, SyncService } from "./sync-service.ts";

/** Does what is left when the last step is done, or when the run has failed. */
export async function finishRun(manager: SyncService, run: Run): Promise<void> {
  const { type } = run;
  const bringsConfiguration = type === "INITIAL" || type === "CONFIG";
  const bringsRecords = type === "INITIAL" || isDataPurge(type) || isDataSync(type);
  if (bringsRecords) {
    await storeServerTimes(manager, run);
    void showRecordErrors(manager, type);
  }
  if (bringsRecords || type === "CONFIG") await runExtensions(manager);
  if (!manager.isCurrent(run)) return; // stopped meanwhile

  run.phase = "over";
  const synchronizer = manager.getSyncImpl();
  if (bringsConfiguration) synchronizer?.refreshSyncSettingValues(() => synchronizer.resetScheduledSyncTimes());
  const hasRecordIds = bringsRecords || type === "INSERT_LOCAL_RECORDS";
  try {
    announce(manager, run, hasRecordIds ? { mapRecordIds: manager.getState("MAP_REMOTE_IDS") } : undefined);
  } catch (error) {
    manager.logger.error(`Error in __finalizeSync event handler: ${error}`);
  }
  // the first files replace all others. After a failed first sync the old records are still there, and keep their files
  const keepsFiles = type === "INITIAL" && manager.getState("FAILED");
  if (!keepsFiles) manager.startAttachmentSync({ syncType: type }); // while the run's state is still there
  const user = manager.getState("USER_INFO");
  if (user) manager.setUserInfo(user);
  manager.release(run);
}

/**
 * Stores the times from which the next run asks for changes. After a failed run it asks for the same ones again, and a purge
 * doesn't ask for any.
 */
async function storeServerTimes(manager: SyncService, { type }: Run): Promise<void> {
  if (manager.getState("FAILED") || isDataPurge(type)) return;
  const statements = SERVER_TIMES.flatMap((key) => {
    const time = manager.getState(key);
    return time ? caching(key, time) : [];
  });
  // in one transaction, since a device needs its time to make each of them last
  if (statements.length > 0) await withFallback(runAsOne(statements), (reason) => void manager.logger.error(reason));
}

/** Runs the extensions. Whatever goes wrong in them, the run still comes to its end. */
async function runExtensions(manager: SyncService): Promise<void> {
  try {
    await ExtensionRunner.run(manager, "com.tarvonel.client.sync.extensions");
  } catch (reason) {
    manager.logger.error(reason);
  }
}

function explain(step: string, isRestDone: boolean): string {
  return officeMistake("syncStep", step) + (isRestDone ? ` ${translateWords("Everything else is done.")}` : "");
}

/** Announces how the run has ended, and stores that for the tools screens. */
function announce(manager: SyncService, { type, startedAt }: Run, syncData?: object): void {
  const state = manager.getState();
  const { USAGE_LOGGING_ENABLED: usageLogging, TOOLS_SERVER_URL: toolsServerURL } = state;
  const syncType = storedType(type)!;
  // nobody could work if a first sync failed because of an office's own step
  const ownStep = type === "INITIAL" ? undefined : state.FAILURE_OF_OTHERS;
  const hasFailed = Boolean(state.FAILED || ownStep);
  const duration = Date.now() - startedAt.getTime();
  if (hasFailed) {
    const { ERROR_MESSAGE, HTTP_FAILURES: allFailures = [] } = state;
    const errorMessage = ERROR_MESSAGE ?? (ownStep && explain(ownStep, !state.FAILED));
    manager.logger.info(`Sync failed in ${duration} ms total`);
    manager.dispatchEvent("SYNC_FAILED", { syncType, errorMessage, allFailures, usageLogging, toolsServerURL });
  } else {
    manager.logger.info(`Sync downloaded ${state.RECORD_COUNTS_TOTAL ?? 0} records total`);
    manager.logger.info(`Sync completed in ${duration} ms total`);
    manager.dispatchEvent("SYNC_COMPLETED", { syncType, syncData, usageLogging, toolsServerURL });
  }
  const status = hasFailed ? translate("IPAD018_TAG061", "Failed") : translate("IPAD018_TAG060", "Success");
  manager.setState(`SYNC_STATUS.${syncType}`, status);
  if (manager.isEnableLogging()) manager.failedRuns.finishRun(type, hasFailed);

  const now = DatetimeUtil.getTimestampWithSaveFormat();
  Cache.writeToDBCache(`SYNC_STATUS.${syncType}`, status);
  Cache.writeToDBCache(`LAST_SYNC_TIME.${syncType}`, now);
  if ((type === "INITIAL" || type === "CONFIG") && !hasFailed) {
    Cache.writeToDBCache("LAST_SYNC_TIME.CONFIG_SUCCESS", state.CONFIGURATION_TIME ?? now);
  }
  if (type === "CONFIG" && !hasFailed) void checkEncryption(manager.logger);
  manager.dispatchEvent("SYNC_STOPPED", { syncType: type });
}
