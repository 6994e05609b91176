import type { ServerRequestBody, ValueMapEntry } from "../api.ts";
import type { References } from "./local-references.ts";
import type { Waiting } from "./plan.ts";
import type { RequestsOfOthers } from "./requests-of-others.ts";
import type { Turns } from "./turns.ts";
import type { Responder } from "./upload-step.ts";

export interface UploadBody extends ServerRequestBody {
  valueMap: UploadEntry[];
}

export interface UploadEntry extends ValueMapEntry {
  lstInternal_Request?: UploadBody[];
}

/** The parts of an upload, in the order in which the server handles them. */
export const UPLOAD_PARTS = ["PUT_DELETE", "PUT_INSERT", "PUT_UPDATE"] as const;
export type UploadPart = (typeof UPLOAD_PARTS)[number];

/** What the technician has done, as a step has prepared it for this pass. The step also handles the answer. */
export interface PreparedUpload {
  valueMap: UploadEntry[];
  syncEvent: Responder;
}

declare module "../api.ts" {
  interface RunState {
    /** Apart from what other modules send, so that neither can replace the other. */
    PREPARED_UPLOADS?: Partial<Record<UploadPart, PreparedUpload>>;
    "ONE_CALL_SYNC.PUT_DELETE"?: RequestsOfOthers;
    "ONE_CALL_SYNC.PUT_INSERT"?: RequestsOfOthers;
    "ONE_CALL_SYNC.PUT_UPDATE"?: RequestsOfOthers;
    "ONE_CALL_SYNC.CLIENT_OVERRIDES"?: RequestsOfOthers;
    UNSYNCABLE_RECORDS?: References;
    /** The records that this pass has held back, and why. */
    WAITING?: Waiting;
    /** The turn of each record that has gone up in this run. */
    TURNS?: Turns;
    /** Whether another pass can send what this one couldn't. */
    RECURSIVE_DATA_SYNC?: boolean;
    PUT_INSERT_TIME?: string;
    /** Orders that may lack lines on the device: their sums wait for the next data sync. */
    ORDERS_LACKING_LINES?: string[];
    /**
     * Set when formulas have come to other results because of others' changes: the upload runs once more for that, and only
     * once.
     */
    HAS_COMPUTED_ANEW?: true;
    /** The ids of uploaded records that are downloaded again, by object. */
    "DATA_PURGE.FETCH_IDS"?: Record<string, string[]>;
  }
}
