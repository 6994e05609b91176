import { cleanUp } from "#org/service/events/clean-up";
import { downloadCriteria } from "#org/service/events/download-criteria";
import { dpxMetadata } from "#org/service/events/dpx-metadata";
import { eventSync } from "#org/service/events/event-sync";
import { getUpdate } from "#org/service/events/get-update";
import { masterSyncLog } from "#org/service/events/master-sync-log";
import { oneCallSync } from "#org/service/events/one-call-sync";
import { syncConfigLmd } from "#org/service/events/sync-config-lmd";
import { syncTimeLog } from "#org/service/events/sync-time-log";
import { txFetch } from "#org/service/events/tx-fetch";
import { userTrunk } from "#org/service/events/user-trunk";
import { validateProfile } from "#org/service/events/validate-profile";
import type { SyncEvent } from "#org/service/sync-event";

/** Every event of the sync service, by the name that clients send. A new one is a file of its own and a line here. */
export const events: Record<string, SyncEvent> = {
  VALIDATE_PROFILE: validateProfile,
  SYNC_CONFIG_LMD: syncConfigLmd,
  DPX_METADATA: dpxMetadata,

  MASTER_SYNC_LOG: masterSyncLog,
  USER_TRUNK: userTrunk,
  CLEAN_UP_SELECT: cleanUp,
  CLEAN_UP: cleanUp,
  SYNC_TIME_LOG: syncTimeLog,
  EVENT_SYNC: eventSync,
  GET_UPDATE: getUpdate,
  DOWNLOAD_CREITERIA_SYNC: downloadCriteria,
  TX_FETCH: txFetch,
  ONE_CALL_SYNC: oneCallSync,
};
