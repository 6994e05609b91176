/** Each request of the explorer with its command. They need nothing but their operations. */
import { KLOR } from "#lib/utils";
import { relayToScreen } from "#modules/com.tarvonel.client.asterwell.offline.model/src/relay-to-screen";
import type {} from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { relay } from "#modules/com.tarvonel.client.mvc/src/api";

const commands = KLOR.Package("com.tarvonel.client.asterwell.commands");
commands.Class("GetMetadata", relayToScreen("ASTERWELL.GET_METADATA", "onGetMetadataComplete"));
commands.Class(
  "FindByIB",
  relayToScreen("ASTERWELL.FIND_BY_IB", "onSearchByIBComplete", { onError: "onSearchByIBError" }),
);
commands.Class("GetTopLevelIBs", relayToScreen("ASTERWELL.GET_TOP_LEVEL_IBS", "onGetTopLevelIBsComplete"));
commands.Class(
  "FetchToplevelAccounts",
  relayToScreen("ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS", "onGetTopLevelAccountsComplete"),
);
commands.Class(
  "FindSelectedIBRecordInLocalDB",
  relayToScreen("FIND_SELECTED_IB_IN_LOCAL_DB", "onSearchBySelectedIBComplete"),
);
commands.Class("FetchCustomFieldName", relayToScreen("ASTERWELL.FETCH_CUSTOM_FIELD"));
commands.Class(
  "UpdateRecordNameTable",
  relayToScreen("ASTERWELL.UPDATE_RECORD_NAME_TABLE", "recordNameUpdateSuccess", {
    say: (answer, { context, params }) => [context, answer, params],
  }),
);
commands.Class("GetPageLayout", relayToScreen("ASTERWELL.GET_PAGELAYOUT", "onGetPageLayoutCompleted"));
commands.Class("GetPageData", relayToScreen("ASTERWELL.GET_PAGEDATA", "onGetPageDataCompleted"));
commands.Class(
  "GetLocAccDetails",
  relayToScreen("ASTERWELL.GET_LOC_ACC_DETAILS", "onGetLocationAndAccountDetailsCompleted"),
);
commands.Class("GetMoreIBs", relayToScreen("ASTERWELL.GET_MORE_IBS", "onGetMoreIBsCompleted"));
commands.Class("FindProducts", relayToScreen("ASTERWELL.FIND_PRODUCTS"));
commands.Class("SearchInstallBase", relayToScreen("ASTERWELL.SEACH_INSTALLBASE"));
commands.Class("FetchValue", relayToScreen("ASTERWELL.FETCH_VALUES"));
commands.Class(
  "GetRecords",
  relayToScreen("ASTERWELL.GET_RECORDS", undefined, {
    say: (records, { parentNodeId }) => [records, records.length > 0, parentNodeId],
  }),
);
commands.Class("GetLocations", relayToScreen("ASTERWELL.GET_LOCATIONS"));
commands.Class("CreateRecords", relayToScreen("ASTERWELL.CREATE_RECORDS"));
commands.Class("DeleteRecords", relayToScreen("ASTERWELL.DELETE_RECORDS"));
commands.Class("UpdateIBHierarchy", relayToScreen("ASTERWELL.UPDATE_IB_HIERARCHY"));
commands.Class("ApplyFieldUpdate", relayToScreen("ASTERWELL.APPLY_FIELD_UPDATE", "onApplyFieldUpdateComplete"));
commands.Class(
  "GetFDTopLevelIBs",
  relayToScreen("ASTERWELL.GET_FD_TOP_LEVEL_IBS", "onGetFDTopLevelIBsComplete", { say: (places = []) => [places] }),
);
commands.Class(
  "GetFDAccountsLocations",
  relayToScreen("ASTERWELL.GET_FD_ACCOUNTS_LOCATIONS", "onGetFDAccountsLocationsComplete", {
    say: (found) => [found?.accountIds ?? [], found?.locationIds ?? []],
  }),
);
commands.Class(
  "GetFDProducts",
  relayToScreen("ASTERWELL.GET_FD_PRODUCTS", "onGetFDProductsComplete", { say: (products = []) => [products] }),
);
commands.Class("SaveMultipleRecords", relayToScreen("ASTERWELL.SAVE_MULTIPLE_RECORDS", "onSaveComplete"));
commands.Class("SaveRecord", relayToScreen("ASTERWELL.SAVE_RECORD"));
commands.Class("CloneRecord", relayToScreen("ASTERWELL.CLONE_RECORD", "onCloneComplete"));
commands.Class("CloneMultipleRecords", relayToScreen("ASTERWELL.CLONE_MULTIPLE_RECORDS", "onCloneComplete"));
commands.Class("SaveState", relay("ASTERWELL.SAVE_STATE"));
commands.Class("GetSyncConflicts", relayToScreen("ASTERWELL.GET_SYNC_CONFLICTS", "onGetSyncConflictsComplete"));
commands.Class(
  "UpdateSyncConflicts",
  relayToScreen("ASTERWELL.UPDATE_SYNC_CONFLICTS", "onUpdateSyncConflictsComplete"),
);
commands.Class("GetAllParentIBs", relayToScreen("ASTERWELL.GET_ALL_PARENT_IBS", "onAllParentIBsComplete"));
commands.Class("SendExternalMessage", relay("ASTERWELL.SEND_EXTERNAL_MSG"));
commands.Class("ExecuteAPI", relay("ASTERWELL.EXECUTE_API"));
commands.Class("GetApplicationFocus", relay("ASTERWELL.GET_APP_FOCUS"));
commands.Class(
  "GetLookupConfig",
  relayToScreen("ASTERWELL.GET_LOOKUPCONFIG", undefined, {
    say: ({ data, displayCols }, { parentNodeId }) => [data, true, parentNodeId, displayCols],
  }),
);
commands.Class("GetAllChildIBs", relayToScreen("ASTERWELL.GET_ALL_CHILD_IBS"));
commands.Class(
  "IBSearchConfig",
  relayToScreen("ASTERWELL.GET_IBSEARCHCONFIG", "onGetMetadataCompleteForAdvanceSearch"),
);
commands.Class(
  "FindTechnicalAttributeTemplateForIB",
  relayToScreen("ASTERWELL.FIND_TA_TEMPLATE_FOR_SELECTD_IB", "__findTemplateComplete"),
);
commands.Class(
  "SaveTechnicalAttributeTemplateInstanceForIB",
  relayToScreen("ASTERWELL.SAVE_TA_TEMPLATE_INSTANCE_FOR_SELECTD_IB", "onSaveComplete"),
);
commands.Class(
  "UpdateTechnicalAttributeTemplateForIB",
  relayToScreen("ASTERWELL.UPDATE_TA_TEMPLATE_FOR_SELECTD_IB", "onUpdateComplete"),
);
