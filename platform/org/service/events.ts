import { advancedCriteria } from "#org/service/events/advanced-criteria";
import { checklistData } from "#org/service/events/checklist-data";
import { cleanUp } from "#org/service/events/clean-up";
import { dataOnDemand } from "#org/service/events/data-on-demand";
import { changedByCriteria, downloadCriteria, newByCriteria } from "#org/service/events/download-criteria";
import { dpxMetadata } from "#org/service/events/dpx-metadata";
import { eventSync } from "#org/service/events/event-sync";
import { installedAttributes, productAttributes } from "#org/service/events/explorer-attributes";
import { deletedExplorerData, explorerData } from "#org/service/events/explorer-data";
import { generatePdf } from "#org/service/events/generate-pdf";
import { getDelete } from "#org/service/events/get-delete";
import { getInsert } from "#org/service/events/get-insert";
import { getUpdate } from "#org/service/events/get-update";
import { masterSyncLog } from "#org/service/events/master-sync-log";
import { oneCallSync } from "#org/service/events/one-call-sync";
import { priceData } from "#org/service/events/price-data";
import { search } from "#org/service/events/search";
import { submitDocument } from "#org/service/events/submit-document";
import { syncConfigLmd } from "#org/service/events/sync-config-lmd";
import { syncTimeLog } from "#org/service/events/sync-time-log";
import { positionHistory, technicianPosition } from "#org/service/events/technician-position";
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
  DOWNLOAD_CREITERIA_SYNC: downloadCriteria,
  ADV_DOWNLOAD_CRITERIA: advancedCriteria,
  PRICE_CALC_DATA: priceData,
  SYNC_CHECKLIST_DATA: checklistData,
  TX_FETCH: txFetch,

  ONE_CALL_SYNC: oneCallSync,
  GET_DELETE: getDelete,
  GET_INSERT: getInsert,
  GET_UPDATE: getUpdate,
  GET_INSERT_DOWNLOAD_CRITERIA: newByCriteria,
  GET_UPDATE_DOWNLOAD_CRITERIA: changedByCriteria,

  SYNC_GEARLENS_DATA: explorerData,
  GET_DELETE_GEARLENS_DATA: deletedExplorerData,
  SYNC_GEARLENS_PRODUCT_ATTR: productAttributes,
  SYNC_GEARLENS_IB_ATTR: installedAttributes,

  DATA_ON_DEMAND: dataOnDemand,
  DPX_SEARCH: search,
  TECH_LOCATION_UPDATE: technicianPosition,
  LOCATION_HISTORY: positionHistory,
  SUBMIT_DOCUMENT: submitDocument,
  GENERATE_PDF: generatePdf,
};
