/** The command for each request of transaction pages. Most commands only run an operation. */
import { KLOR } from "#lib/utils";
import { type RequestName, relay } from "#modules/com.tarvonel.client.mvc/src/api";
import "./commands/get-page-layout.ts";
import "./commands/invoke-events.ts";
import "./commands/notices.ts";
import "./commands/save-checklist.ts";
import "./commands/save-target-record.ts";

/**
 * Adds two requests to the known ones. Without this, their names would not be a RequestName, and
 * the table below would not compile.
 */
declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXDELIVERY.LOOKUP_ITEM_SELECTED": { ask: object };
    "DPXDELIVERY.SAVE_TARGETRECORD_WARNING": { ask: { message: string; original: object } };
  }
}

/**
 * Each key becomes the name of a command class, and each value is the request it stands for. With
 * satisfies, a value that is no known request fails to compile, while the table keeps its exact
 * names for the loop at the end.
 */
const relayed = {
  GetPageData: "DPXDELIVERY.GET_PAGEDATA",
  GetTemplateData: "DPXDELIVERY.GET_TEMPLATEDATA",
  CloseProcess: "DPXDELIVERY.CLOSE_PROCESS",
  GetNextStepInfo: "DPXDELIVERY.GET_NEXTSTEPINFO",
  DescribeObject: "DPXDELIVERY.DESCRIBE_OBJECT",
  GetRecordTypes: "DPXDELIVERY.GET_RECORD_TYPES",
  RetrieveSettings: "DPXDELIVERY.RETRIEVE_SETTINGS",
  GetUserInfo: "DPXDELIVERY.GET_USERINFO",
  GetLookupConfig: "DPXDELIVERY.GET_LOOKUPCONFIG",
  GetBubbleData: "DPXDELIVERY.GET_BUBBLEDATA",
  AddRecords: "DPXDELIVERY.ADD_RECORDS",
  DeleteRecords: "DPXDELIVERY.DELETE_RECORDS",
  GetDetailMappedInfo: "DPXDELIVERY.GET_DETAIL_MAPPEDINFO",
  GetRecordConflicted: "DPXDELIVERY.GET_RECORD_CONFLICTED",
  GetRecordAlreadyOpen: "DPXDELIVERY.GET_RECORD_ALREADY_OPEN",
  GetViewProcesses: "DPXDELIVERY.GET_VIEW_PROCESSES",
  CheckIfConflict: "DPXDELIVERY.CHECK_IF_CONFLICT",
  IsDodRecord: "DPXDELIVERY.IS_DOD_RECORD",
  DownloadRecordOnDemand: "DPXDELIVERY.DOWNLOAD_RECORD_ON_DEMAND",
  GetProductHistory: "DPXDELIVERY.GET_PRODUCT_HISTORY",
  GetOnlineProductHistory: "DPXDELIVERY.GET_ONLINE_PRODUCT_HISTORY",
  GetAccountHistory: "DPXDELIVERY.GET_ACCOUNT_HISTORY",
  GetOnlineAccountHistory: "DPXDELIVERY.GET_ONLINE_ACCOUNT_HISTORY",
  ListAttachments: "DPXDELIVERY.LIST_ATTACHMENTS",
  ListOutputDocAttachments: "DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS",
  EditAttachment: "DPXDELIVERY.EDIT_ATTACHMENT",
  DeleteAttachments: "DPXDELIVERY.DELETE_ATTACHMENTS",
  AttachFile: "DPXDELIVERY.ATTACH_FILE",
  OpenAttachment: "DPXDELIVERY.OPEN_FILE",
  ShareAttachments: "DPXDELIVERY.SHARE_ATTACHMENTS",
  OpenBrowser: "DPXDELIVERY.OPEN_BROWSER",
  OpenTelephone: "DPXDELIVERY.OPEN_TELEPHONE",
  OpenSMS: "DPXDELIVERY.OPEN_SMS",
  OpenEmail: "DPXDELIVERY.OPEN_EMAIL",
  GetUrlAndParameters: "DPXDELIVERY.GET_URL_AND_PARAMETERS",
  // for operations that other modules add
  LookupItemSelected: "DPXDELIVERY.LOOKUP_ITEM_SELECTED",
  SaveTargetRecordWarning: "DPXDELIVERY.SAVE_TARGETRECORD_WARNING",
} satisfies Record<string, RequestName>;

/**
 * Other code can find a command by this package and its name, so renaming a key in the table
 * changes the name of the class.
 */
const commands = KLOR.Package("com.tarvonel.client.dpxdelivery.commands");
// The entry GetPageData, for example, becomes the class of that name in this package, made by
// relay from "DPXDELIVERY.GET_PAGEDATA". A further request that needs no work of its own takes
// just another entry, provided its name is declared. Commands such as saving a record, which are
// not in the table, have their own files among the imports.
for (const [name, operationId] of Object.entries(relayed)) commands.Class(name, relay(operationId));
