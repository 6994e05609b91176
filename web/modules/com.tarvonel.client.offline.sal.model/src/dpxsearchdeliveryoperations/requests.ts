import type { Outcome } from "#lib/utils";
import type { SearchDefinition } from "../dpxsearchutils/definition-format.ts";
import type { UserInfo } from "../utils/colleagues.ts";

export type MatchOperator = "Contains" | "Starts With" | "Ends With" | "Exact Match";

/** A search in one of its objects. The device and the server get the same question. */
export interface SearchQuestion {
  /** The search's `processObjectId`. `ProcessName` is its `processId`. */
  ProcessId: string;
  ProcessName?: string;
  /** Identifies the searched object: its `detailObjectId`. */
  ObjectId: string;
  KeyWord?: string;
  Operator?: MatchOperator;
  /** If missing, all records are returned. */
  RecordLimit?: number;
  /** How the technician has sorted the device's records. If missing, they are sorted as the search is configured. */
  order?: ResultOrder;
  /** The fields to show, and the names under which the server has to return them. */
  searchDetail: SearchDetail;
}

/** One object of a configured search. */
export interface SearchDetail {
  fields: SearchField[];
  detailObjectId: string;
  targetObjectName?: string;
}

export interface SearchField {
  fieldName: string;
  displayType?: string;
  /** Set for a field of another record: the lookup that leads to that record, and its object. */
  parentReferenceName?: string;
  parentName?: string;
}

/** The field by which records are sorted, by its full name. */
export interface ResultOrder {
  property: string;
  direction?: "ASC" | "DESC";
}

/** The records found in one searched object. */
export interface SearchResultSet {
  MapStringMap: SearchResult[];
  /** One entry, "SEARCH_OBJECT_ID": the searched object's `detailObjectId`. */
  stringMap: { key: string; value: string }[];
  /** How many records match, including those beyond the limit. */
  totalCount: number;
  order?: ResultOrder;
  /** Why the device couldn't be searched, in words for the technician. */
  error?: string;
}

export interface SearchResult {
  /** The id of a record on the device. */
  id?: string;
  /** The id of a record that only the server has. */
  Id?: string;
  /** "Id", the shown fields by their full names, and then "isRecordInConflict", or "online" for the server's records. */
  valueMap: ResultValue[];
}

export interface ResultValue {
  key: string;
  value?: unknown;
  /** The id of the record whose name the value is. */
  value1?: string;
  /** In capitals, such as "DATETIME". */
  type?: string | null;
}

export interface SearchLimits {
  /** The org's own limit, if it has set one. */
  maxLimit: string | null;
  defaultLimit: number;
}

/** A record to download. */
export interface RecordDownload {
  data: { recordId: string; objectName: string };
  /** Reject it at any time to cancel the download. No answer follows. */
  dodDefer?: Outcome;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    /** All searches, with the fields that they show. */
    "DPXSEARCHDELIVERY.GET_SEARCH_INFO": { ask: object | undefined; answer: SearchDefinition };
    "DPXSEARCHDELIVERY.GET_USERINFO": { ask: object | undefined; answer: UserInfo };
    "DPXSEARCHDELIVERY.GET_SEARCH_RESULT_LIMIT_SETTINGS": { ask: object | undefined; answer: SearchLimits };
    /** Searches the device. */
    "DPXSEARCHDELIVERY.GET_SEARCH_RESULTS": { ask: SearchQuestion; answer: SearchResultSet };
    /** Searches the server. The answer is undefined if that fails, and empty if nothing was found. */
    "DPXSEARCHDELIVERY.GET_ONLINE_RESULTS": { ask: SearchQuestion; answer: Partial<SearchResultSet> | undefined };
    /** Fails with {`isSuccess`: false, `error`}. */
    "DPXSEARCHDELIVERY.DOWNLOAD_RECORD_ON_DEMAND": {
      ask: RecordDownload;
      answer: { isSuccess: true; data: unknown };
    };
  }
}
