/** Each request of the explorer with its command. They need nothing but their operations. */
import { KLOR } from "#lib/utils";
import type {} from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { relay } from "#modules/com.tarvonel.client.mvc/src/api";

const commands = KLOR.Package("com.tarvonel.client.asterwell.commands");
commands.Class("GetMetadata", relay("ASTERWELL.GET_METADATA"));
commands.Class("FindByIB", relay("ASTERWELL.FIND_BY_IB"));
commands.Class("GetTopLevelIBs", relay("ASTERWELL.GET_TOP_LEVEL_IBS"));
commands.Class("FetchToplevelAccounts", relay("ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS"));
commands.Class("FindSelectedIBRecordInLocalDB", relay("FIND_SELECTED_IB_IN_LOCAL_DB"));
commands.Class("FetchCustomFieldName", relay("ASTERWELL.FETCH_CUSTOM_FIELD"));
commands.Class("UpdateRecordNameTable", relay("ASTERWELL.UPDATE_RECORD_NAME_TABLE"));
commands.Class("GetPageLayout", relay("ASTERWELL.GET_PAGELAYOUT"));
commands.Class("GetPageData", relay("ASTERWELL.GET_PAGEDATA"));
commands.Class("GetLocAccDetails", relay("ASTERWELL.GET_LOC_ACC_DETAILS"));
commands.Class("GetMoreIBs", relay("ASTERWELL.GET_MORE_IBS"));
commands.Class("FindProducts", relay("ASTERWELL.FIND_PRODUCTS"));
commands.Class("SearchInstallBase", relay("ASTERWELL.SEACH_INSTALLBASE"));
commands.Class("FetchValue", relay("ASTERWELL.FETCH_VALUES"));
commands.Class("GetRecords", relay("ASTERWELL.GET_RECORDS"));
commands.Class("GetLocations", relay("ASTERWELL.GET_LOCATIONS"));
commands.Class("CreateRecords", relay("ASTERWELL.CREATE_RECORDS"));
commands.Class("DeleteRecords", relay("ASTERWELL.DELETE_RECORDS"));
commands.Class("UpdateIBHierarchy", relay("ASTERWELL.UPDATE_IB_HIERARCHY"));
commands.Class("ApplyFieldUpdate", relay("ASTERWELL.APPLY_FIELD_UPDATE"));
commands.Class("GetFDTopLevelIBs", relay("ASTERWELL.GET_FD_TOP_LEVEL_IBS"));
commands.Class("GetFDAccountsLocations", relay("ASTERWELL.GET_FD_ACCOUNTS_LOCATIONS"));
commands.Class("GetFDProducts", relay("ASTERWELL.GET_FD_PRODUCTS"));
commands.Class("SaveMultipleRecords", relay("ASTERWELL.SAVE_MULTIPLE_RECORDS"));
commands.Class("SaveRecord", relay("ASTERWELL.SAVE_RECORD"));
commands.Class("CloneRecord", relay("ASTERWELL.CLONE_RECORD"));
commands.Class("CloneMultipleRecords", relay("ASTERWELL.CLONE_MULTIPLE_RECORDS"));
commands.Class("SaveState", relay("ASTERWELL.SAVE_STATE"));
commands.Class("GetSyncConflicts", relay("ASTERWELL.GET_SYNC_CONFLICTS"));
commands.Class("UpdateSyncConflicts", relay("ASTERWELL.UPDATE_SYNC_CONFLICTS"));
commands.Class("GetAllParentIBs", relay("ASTERWELL.GET_ALL_PARENT_IBS"));
commands.Class("SendExternalMessage", relay("ASTERWELL.SEND_EXTERNAL_MSG"));
commands.Class("ExecuteAPI", relay("ASTERWELL.EXECUTE_API"));
commands.Class("GetApplicationFocus", relay("ASTERWELL.GET_APP_FOCUS"));
commands.Class("GetLookupConfig", relay("ASTERWELL.GET_LOOKUPCONFIG"));
commands.Class("GetAllChildIBs", relay("ASTERWELL.GET_ALL_CHILD_IBS"));
commands.Class("IBSearchConfig", relay("ASTERWELL.GET_IBSEARCHCONFIG"));
commands.Class("FindTechnicalAttributeTemplateForIB", relay("ASTERWELL.FIND_TA_TEMPLATE_FOR_SELECTD_IB"));
commands.Class(
  "SaveTechnicalAttributeTemplateInstanceForIB",
  relay("ASTERWELL.SAVE_TA_TEMPLATE_INSTANCE_FOR_SELECTD_IB"),
);
commands.Class("UpdateTechnicalAttributeTemplateForIB", relay("ASTERWELL.UPDATE_TA_TEMPLATE_FOR_SELECTD_IB"));
