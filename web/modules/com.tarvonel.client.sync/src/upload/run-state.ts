import type { ServerRequestBody, ValueMapEntry } from "../api.ts";
import type { References } from "./local-references.ts";
import type { Waiting } from "./plan.ts";
import type { Turns } from "./turns.ts";
import type { Responder } from "./upload-step.ts";

export interface UploadBody extends ServerRequestBody {
  valueMap: UploadEntry[];
}

export interface UploadEntry extends ValueMapEntry {
  lstInternal_Request?: UploadBody[];
}

/** In the order in which the server takes them. */
export const UPLOAD_PARTS = ["PUT_DELETE", "PUT_INSERT", "PUT_UPDATE"] as const;
export type UploadPart = (typeof UPLOAD_PARTS)[number];

/** What a step has prepared for this pass, and the step itself, which handles the answer. */
export interface PreparedUpload {
  valueMap: UploadEntry[];
  syncEvent: Responder;
}

declare module "../api.ts" {
  interface RunState {
    "ONE_CALL_SYNC.PUT_DELETE"?: PreparedUpload;
    "ONE_CALL_SYNC.PUT_INSERT"?: PreparedUpload;
    "ONE_CALL_SYNC.PUT_UPDATE"?: PreparedUpload;
    UNSYNCABLE_RECORDS?: References;
    /** The records that this pass has held back, and why. */
    WAITING?: Waiting;
    /** How far the records are that have gone up in this run. */
    TURNS?: Turns;
    /** Another pass can send what this one couldn't. */
    RECURSIVE_DATA_SYNC?: boolean;
    PUT_INSERT_TIME?: string;
    /** Orders of which lines may be missing on the device: their sums wait for the next data sync. */
    ORDERS_LACKING_LINES?: string[];
    /** Set when formulas have computed something else from others' changes: the upload runs once more for that, and only once. */
    HAS_COMPUTED_ANEW?: true;
    /** By object the ids of uploaded records, which are downloaded again. */
    "DATA_PURGE.FETCH_IDS"?: Record<string, string[]>;
  }
}
