import type { ServerRequestBody, ValueMapEntry } from "../api.ts";
import type { ReferenceMap } from "./local-references.ts";
import type { Responder } from "./sync-data-event.ts";

export interface UploadBody extends ServerRequestBody {
  valueMap: UploadEntry[];
}

export interface UploadEntry extends ValueMapEntry {
  lstInternal_Request?: UploadBody[];
}

/** What an upload step would send by itself. */
export interface UploadRequest {
  methodName: "DataSyncRequest";
  data: UploadBody;
}

/** Requests that wait to be sent as one, and the step that handles the answer. */
export interface UploadCollection {
  requestCollection: UploadRequest[];
  syncEvent: Responder;
}

export interface SingleUpload {
  request: UploadRequest;
  syncEvent: Responder;
}

declare module "../api.ts" {
  interface RunState {
    "ONE_CALL_SYNC.PUT_DELETE"?: UploadCollection;
    "ONE_CALL_SYNC.PUT_INSERT"?: UploadCollection;
    "ONE_CALL_SYNC.PUT_UPDATE"?: SingleUpload;
    "ONE_CALL_SYNC.CLIENT_OVERRIDES"?: SingleUpload;
    /** What waits for records that are still to be inserted. */
    UNSYNCABLE_RECORDS?: ReferenceMap;
    /** The explorer's records that lack a value, and those that wait with them. */
    INCOMPLETE_RECORDS?: string[];
    /** Something was held back: the upload runs once more. */
    RECURSIVE_DATA_SYNC?: boolean;
    /** Changed records that the last pass has held back for the sake of their lines. */
    WAITING_HEADERS?: string[];
    /** Records to which the server has objected though nobody has to decide: the upload runs once more for them. */
    SETTLED_RECORDS?: string[];
    /** Those that have gone up once more. Where the server objects again, the technician decides. */
    SENT_AGAIN?: string[];
    /** Records that somebody else was just saving: the upload runs once more for them. */
    IN_USE?: "waits" | "sent again";
    /** Of the last pass. */
    HAS_NO_NEW_IDS?: boolean;
    PUT_INSERT_TIME?: string;
    /** Lines may be missing here that belong to these orders: their sums wait for the next data sync. */
    ORDERS_LACKING_LINES?: string[];
    /** Formulas have found something else in what others have done: the upload runs once more for that, and only once. */
    HAS_COMPUTED_ANEW?: true;
    /** By object: what the server has taken, to be downloaded again. */
    "DATA_PURGE.FETCH_IDS"?: Record<string, string[]>;
  }
}
