/** The requests that transaction pages make. Unless noted otherwise, each gets one answer, usually even after a failure. */

import type { Outcome } from "#lib/utils";
import type { DPXDeliveryData } from "../impl/delivery-data.ts";
import type { PageDataSet } from "../impl/page-data.ts";
import type { File } from "../nativeservice.ts";
import type { Row } from "../tables.ts";
import type { SavedDraft } from "../utils/draft.ts";
import type { Process } from "../utils/meta-data/processes.ts";
import type { UserInfo } from "../utils.ts";
import type { RecordType, TransactionDescribe } from "./describes/transaction-describe.ts";
import type { LookupAnswer, LookupQuestion } from "./lookup.ts";
import type { EventRecord, LookupDisplayFields, PageLayoutDocument } from "./page-layout.ts";
import type { Origin } from "./saving/origins.ts";
import type { SaveState } from "./saving/save-state.ts";

/** How a transaction was opened. */
export interface LaunchDetails {
  /** "CHECKLIST" for checklists. */
  dpwActionType?: string;
  /** The id of an existing checklist. */
  targetId?: string;
  /** The record that this page has created and saved. Reading the page again doesn't create another one. */
  savedId?: string;
  /** The ids of the lines that the page had when it was saved, by section. */
  savedLines?: Record<string, string[]>;
  /** The records that the page's own were created from. */
  origins?: Origin[];
  status?: string;
  /** The server's id of a checklist's process. Everywhere else, pages identify processes by their unique id. */
  sfProcessId?: string;
  qualify?: boolean;
  /** "VIEW": nothing can be changed. */
  specialProcessType?: "VIEW";
}

export interface PageDataQuestion {
  /** The unique id. */
  processId?: string;
  /** The record to show, or the one that a new record is created from. */
  recordId?: string;
  /** An existing checklist, or the record that the page has already created. */
  targetId?: string;
  /** Who holds the records open: a page, or "SYNC". */
  requesterId?: string;
  /** Set after a quick save, so that the mappings don't run again. */
  refreshData?: boolean;
  /** The ids, by section, of lines that are being edited. The page shows them even if they no longer meet its condition. */
  editedLines?: Record<string, string[]>;
  /** The ids, by section, of the lines that a page has created from others and saved. */
  savedLines?: Record<string, string[]>;
  qualify?: boolean;
  lookupDisplayFieldMap?: LookupDisplayFields;
  layout?: PageLayoutDocument;
  objectNameMap?: Record<string, string>;
}

/** One configured event of a page. */
export interface EventInfo {
  callType: string;
  target: string;
  /** "On Load", "Before Save", "After Save", "Field Change", "After Add Record", "Button Click" */
  eventType: string;
  eventId?: string;
  /** Has the id of the code snippet. */
  eventRawData: EventRecord;
}

export interface EventContext {
  processId?: string;
  dpxProcessId?: string;
  nextStepId?: string;
  eventType?: string;
}

export interface SaveQuestion {
  data: DPXDeliveryData;
  metadata: PageLayoutDocument;
  /** The record that the page was opened for. */
  sourceRecordId?: string;
  additionalInfo: { processId?: string };
  /** Set when a checklist is submitted, which then also changes the record that it is about. */
  doSourceObjectUpdate?: boolean;
  /** Leaves the upload to the next sync. */
  skipAggressiveSync?: boolean;
  /** The stored draft of the page's input, which the save deletes. */
  draft?: SavedDraft;
  /** Saves without telling the technician. */
  isQuiet?: boolean;
}

export interface AddLinesQuestion {
  processId?: string;
  /** The layout id of the line section. */
  alias: string;
  data: DPXDeliveryData;
  objectName: string;
  /** To add several lines at once: the lookup field, and the records chosen in it, in order. */
  multiAddFieldApiName?: string;
  multiAddFieldRecordIds?: string[];
  multiAddFieldRecordValues?: string[];
}

/** The configured values of new lines, by target field. */
export interface MappedInfo {
  /** Words such as "Today" or "KLOR.USERTRUNK", as they are configured. */
  mappedLiterals: MappedValue[];
  /** Ready to be shown. */
  mappedValues: MappedValue[];
}

export interface MappedValue {
  key: string;
  value: string;
}

/** A file of a record, as lists show it. */
export interface AttachmentEntry {
  Id: string;
  name: string | null;
  file: File;
  /** In the technician's time zone. */
  last_modified: string;
  description?: string | null;
  /** "true" if the file is on the device. */
  downloaded: string;
  /** The extension of the file name, or "---". */
  type: string;
  size: number;
  author: string;
}

/** An earlier order for the same customer or machine. */
export interface HistoryRow {
  Id: string;
  name: string;
  productDesc: string;
  createdDate: string;
  /** "true" for orders that were read from the server. */
  online?: "true";
}

export interface OnlineFailure {
  isSuccess: false;
  isConnectivityError: boolean;
  [detail: string]: unknown;
}

interface HistoryQuestion {
  /** The order that is shown, with wrapped values. */
  woRecord: Record<string, unknown>;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXDELIVERY.GET_PAGELAYOUT": {
      ask: { recordId?: string; processId?: string; additionalInfo?: LaunchDetails };
      answer: PageLayoutDocument | { error: unknown };
    };
    "DPXDELIVERY.GET_PAGEDATA": { ask: PageDataQuestion; answer: DPXDeliveryData };
    "DPXDELIVERY.GET_TEMPLATEDATA": {
      ask: PageDataQuestion & { virtualTableName?: string; virtualFiledName?: string };
      answer: DPXDeliveryData;
    };
    "DPXDELIVERY.DESCRIBE_OBJECT": { ask: { objectName: string }; answer: TransactionDescribe };
    "DPXDELIVERY.GET_RECORD_TYPES": { ask: { objectName: string }; answer: RecordType[] };
    "DPXDELIVERY.RETRIEVE_SETTINGS": {
      ask: { moduleId?: string };
      answer: { stringMap: { key: string; value: string }[] };
    };
    "DPXDELIVERY.GET_USERINFO": { ask: object; answer: UserInfo };
    "DPXDELIVERY.GET_LOOKUPCONFIG": { ask: LookupQuestion; answer: LookupAnswer };
    "DPXDELIVERY.GET_BUBBLEDATA": {
      ask: { RecordId: string; ObjectName: string; LookupRecordId?: string | null };
      answer: { bubbleinfo: { key: string; value: unknown }[] };
    };
    "DPXDELIVERY.GET_DETAIL_MAPPEDINFO": { ask: { processId?: string; alias: string }; answer: MappedInfo };
    /** Returns the new lines, or none after a failure. */
    "DPXDELIVERY.ADD_RECORDS": { ask: AddLinesQuestion; answer: PageDataSet[] };
    "DPXDELIVERY.DELETE_RECORDS": {
      ask: { alias: string; data: DPXDeliveryData; records: { rowIndex: number }[] };
      answer: object;
    };
    "DPXDELIVERY.SAVE_TARGETRECORD": { ask: SaveQuestion; answer: SaveState };
    "DPXDELIVERY.INVOKE_EVENT": {
      ask: {
        event: EventInfo;
        data: DPXDeliveryData;
        metadata: PageLayoutDocument;
        additionalInfo?: EventContext | null;
      };
    };
    /** Tells that the page is closed, so that others may edit its records. */
    "DPXDELIVERY.CLOSE_PROCESS": { ask: { requesterId?: string } };
    "DPXDELIVERY.GET_NEXTSTEPINFO": { ask: object };

    "DPXDELIVERY.GET_RECORD_CONFLICTED": { ask: { recordId?: string }; answer: boolean };
    "DPXDELIVERY.GET_RECORD_ALREADY_OPEN": {
      ask: { recordId?: string; additionalInfo?: LaunchDetails };
      answer: boolean;
    };
    "DPXDELIVERY.GET_VIEW_PROCESSES": { ask: { record: { Id?: string } }; answer: Process[] };
    "DPXDELIVERY.CHECK_IF_CONFLICT": { ask: { recordId: string }; answer: Row<"ClientSyncConflict">[] };
    "DPXDELIVERY.IS_DOD_RECORD": { ask: { recordId?: string }; answer: object[] };
    "DPXDELIVERY.DOWNLOAD_RECORD_ON_DEMAND": {
      ask: {
        data: { recordId: string; objectName: string };
        /** Rejecting it cancels the download. */
        dodDefer?: Outcome;
        callback?(outcome: { isSuccess: boolean; data?: unknown; error?: unknown }): void;
      };
      answer: { isSuccess: true; data: unknown };
    };
    "DPXDELIVERY.GET_PRODUCT_HISTORY": { ask: HistoryQuestion; answer: HistoryRow[] };
    "DPXDELIVERY.GET_ONLINE_PRODUCT_HISTORY": { ask: HistoryQuestion; answer: HistoryRow[] | OnlineFailure };
    "DPXDELIVERY.GET_ACCOUNT_HISTORY": { ask: HistoryQuestion; answer: HistoryRow[] };
    "DPXDELIVERY.GET_ONLINE_ACCOUNT_HISTORY": { ask: HistoryQuestion; answer: HistoryRow[] | OnlineFailure };

    "DPXDELIVERY.LIST_ATTACHMENTS": { ask: { recordId: string }; answer: AttachmentEntry[] | undefined };
    "DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS": { ask: { recordId: string }; answer: AttachmentEntry[] | undefined };
    /** Fails with the reason. If the file is too large, the reason also has the limit. */
    "DPXDELIVERY.ATTACH_FILE": { ask: { recordId: string }; answer: false };
    "DPXDELIVERY.EDIT_ATTACHMENT": {
      ask: { data: { Id: string; name: string; description: string } };
      answer: boolean;
    };
    "DPXDELIVERY.DELETE_ATTACHMENTS": {
      ask: { recordId: string; data: { Id: string; file: File }[] };
      answer: boolean;
    };
    /** Answers once the files are handed over, and again when the device is done with them. */
    "DPXDELIVERY.SHARE_ATTACHMENTS": { ask: { attachments: string[] }; answer: true };
    /**
     * Sent by lists of files. The command passes it on as "DPXDELIVERY.OPEN_FILE". Returns whether the device could
     * show the file.
     */
    "DPXDELIVERY.OPEN_ATTACHMENT": { ask: { file: File }; answer: boolean };
    "DPXDELIVERY.OPEN_FILE": { ask: { file: File }; answer: boolean };

    "DPXDELIVERY.OPEN_BROWSER": { ask: { link: string } };
    "DPXDELIVERY.OPEN_TELEPHONE": { ask: { phone: string } };
    "DPXDELIVERY.OPEN_SMS": { ask: { phone: string } };
    "DPXDELIVERY.OPEN_EMAIL": { ask: { address: string } };
    "DPXDELIVERY.GET_URL_AND_PARAMETERS": {
      ask: { processId: string };
      answer: {
        urlData: { customUrl?: string; class_name?: string; method_name?: string };
        customUrlParams: { name: string; value: string; type: string }[];
      };
    };
  }
}
