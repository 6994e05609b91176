/**
 * The commands for the explorer's requests, by class name. Each only passes its request on to the operation. If the request
 * comes from another module's screen, the member named here gets the answer.
 */
import { KLOR } from "#lib/utils";
import { relayToScreen } from "#modules/com.tarvonel.client.asterwell.offline.model/src/relay-to-screen";
import type {} from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { relay } from "#modules/com.tarvonel.client.mvc/src/api";

/**
 * Each key is the class name under which a command is registered, and each string is the name of
 * the event that carries the request, so both have to stay letter for letter as their users write
 * them. Commands made with relay name no member for the answer. Some members serve several
 * commands: both clone commands answer to onCloneComplete, so the member's name alone doesn't tell
 * which request has ended. FindByIB names a second member for failures. Root.refresh and the code
 * that follows syncs ask for GET_METADATA and GET_SYNC_CONFLICTS over the event bus and don't need
 * these classes.
 */
const COMMANDS = {
  GetMetadata: relayToScreen("ASTERWELL.GET_METADATA", "onGetMetadataComplete"),
  FindByIB: relayToScreen("ASTERWELL.FIND_BY_IB", "onSearchByIBComplete", { onError: "onSearchByIBError" }),
  GetTopLevelIBs: relayToScreen("ASTERWELL.GET_TOP_LEVEL_IBS", "onGetTopLevelIBsComplete"),
  FetchToplevelAccounts: relayToScreen("ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS", "onGetTopLevelAccountsComplete"),
  FindSelectedIBRecordInLocalDB: relayToScreen("FIND_SELECTED_IB_IN_LOCAL_DB", "onSearchBySelectedIBComplete"),
  FetchCustomFieldName: relayToScreen("ASTERWELL.FETCH_CUSTOM_FIELD"),
  UpdateRecordNameTable: relayToScreen("ASTERWELL.UPDATE_RECORD_NAME_TABLE", "recordNameUpdateSuccess", {
    // The answer goes between the request's own context and params, so the screen gets back what
    // it sent along and can match the answer to the record. The order is what onlookers of
    // recordNameUpdateSuccess rely on.
    say: ({ context, params }, answer) => [context, answer, params],
  }),
  GetPageLayout: relayToScreen("ASTERWELL.GET_PAGELAYOUT", "onGetPageLayoutCompleted"),
  GetPageData: relayToScreen("ASTERWELL.GET_PAGEDATA", "onGetPageDataCompleted"),
  GetLocAccDetails: relayToScreen("ASTERWELL.GET_LOC_ACC_DETAILS", "onGetLocationAndAccountDetailsCompleted"),
  GetMoreIBs: relayToScreen("ASTERWELL.GET_MORE_IBS", "onGetMoreIBsCompleted"),
  FindProducts: relayToScreen("ASTERWELL.FIND_PRODUCTS"),
  SearchInstallBase: relayToScreen("ASTERWELL.SEACH_INSTALLBASE"),
  FetchValue: relayToScreen("ASTERWELL.FETCH_VALUES"),
  GetRecords: relayToScreen("ASTERWELL.GET_RECORDS"),
  GetLocations: relayToScreen("ASTERWELL.GET_LOCATIONS"),
  CreateRecords: relayToScreen("ASTERWELL.CREATE_RECORDS"),
  DeleteRecords: relayToScreen("ASTERWELL.DELETE_RECORDS"),
  UpdateIBHierarchy: relayToScreen("ASTERWELL.UPDATE_IB_HIERARCHY"),
  ApplyFieldUpdate: relayToScreen("ASTERWELL.APPLY_FIELD_UPDATE", "onApplyFieldUpdateComplete"),
  GetFDTopLevelIBs: relayToScreen("ASTERWELL.GET_FD_TOP_LEVEL_IBS", "onGetFDTopLevelIBsComplete"),
  GetFDAccountsLocations: relayToScreen("ASTERWELL.GET_FD_ACCOUNTS_LOCATIONS", "onGetFDAccountsLocationsComplete"),
  GetFDProducts: relayToScreen("ASTERWELL.GET_FD_PRODUCTS", "onGetFDProductsComplete"),
  SaveMultipleRecords: relayToScreen("ASTERWELL.SAVE_MULTIPLE_RECORDS", "onSaveComplete"),
  SaveRecord: relay("ASTERWELL.SAVE_RECORD"),
  CloneRecord: relayToScreen("ASTERWELL.CLONE_RECORD", "onCloneComplete"),
  CloneMultipleRecords: relayToScreen("ASTERWELL.CLONE_MULTIPLE_RECORDS", "onCloneComplete"),
  SaveState: relay("ASTERWELL.SAVE_STATE"),
  GetSyncConflicts: relayToScreen("ASTERWELL.GET_SYNC_CONFLICTS", "onGetSyncConflictsComplete"),
  UpdateSyncConflicts: relayToScreen("ASTERWELL.UPDATE_SYNC_CONFLICTS", "onUpdateSyncConflictsComplete"),
  GetAllParentIBs: relayToScreen("ASTERWELL.GET_ALL_PARENT_IBS", "onAllParentIBsComplete"),
  SendExternalMessage: relay("ASTERWELL.SEND_EXTERNAL_MSG"),
  ExecuteAPI: relay("ASTERWELL.EXECUTE_API"),
  GetApplicationFocus: relay("ASTERWELL.GET_APP_FOCUS"),
  GetLookupConfig: relayToScreen("ASTERWELL.GET_LOOKUPCONFIG", undefined, {
    // No member is named here, and the answer is spread over four positions. If nothing was found,
    // the positions stay the same: for the parentNodeId "n1" the list is [undefined, true, "n1",
    // undefined], so the screen still learns which node had asked.
    say: ({ parentNodeId }, found) => [found?.data, true, parentNodeId, found?.displayCols],
  }),
  GetAllChildIBs: relayToScreen("ASTERWELL.GET_ALL_CHILD_IBS"),
  IBSearchConfig: relayToScreen("ASTERWELL.GET_IBSEARCHCONFIG", "onGetMetadataCompleteForAdvanceSearch"),
  FindTechnicalAttributeTemplateForIB: relayToScreen(
    "ASTERWELL.FIND_TA_TEMPLATE_FOR_SELECTD_IB",
    "__findTemplateComplete",
  ),
  SaveTechnicalAttributeTemplateInstanceForIB: relayToScreen(
    "ASTERWELL.SAVE_TA_TEMPLATE_INSTANCE_FOR_SELECTD_IB",
    "onSaveComplete",
  ),
  UpdateTechnicalAttributeTemplateForIB: relayToScreen(
    "ASTERWELL.UPDATE_TA_TEMPLATE_FOR_SELECTD_IB",
    "onUpdateComplete",
  ),
};

const commands = KLOR.Package("com.tarvonel.client.asterwell.commands");
// Runs once when the module is imported, which is why module.ts imports it without taking a name
// from it. A new entry in COMMANDS needs no other registration, and a renamed key is a renamed
// class.
for (const [name, command] of Object.entries(COMMANDS)) commands.Class(name, command);
