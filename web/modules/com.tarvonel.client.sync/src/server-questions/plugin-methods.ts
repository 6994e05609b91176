/*
 * Turns the classes that question the server into plain functions and puts them on the sync
 * plugin's package as one object. A call makes a new instance with the caller's callback and
 * returns what its trigger returns, so two calls never share an instance.
 */
import { KLOR, type Outcome } from "#lib/utils";
import type { AnswerCallback } from "../utils/request-base.ts";
import { DownloadDocumentOnDemand, GetProductDocuments, GetProductManual } from "./documents.ts";
import { DownloadOnDemand, type DownloadQuestion } from "./download-record.ts";
import { GetFeedInfo, SaveFeedInfo } from "./feeds.ts";
import { SearchResult } from "./search-result.ts";
import { GetLastConfigModified, GetServerRecords } from "./server-records.ts";

/** The parameters of a question. The callback gets the answer before the returned outcome does. */
export interface Question<Data> {
  data?: Data;
  callback?: AnswerCallback;
}

/**
 * The sync manager's methods for single questions to the server. Each resolves with {isSuccess, data}, or rejects with
 * {isSuccess, error}.
 */
export const pluginMethods = {
  getOnlineSearchResults: methodOf(SearchResult),
  // Written out because its trigger takes a second argument, dodDefer, which methodOf would drop.
  downloadRecordOnDemand: ({ data, callback, dodDefer }: DownloadQuestion = {}) =>
    new DownloadOnDemand(callback).trigger(data ?? { recordId: "", objectName: "" }, dodDefer),
  getFeedInfo: methodOf(GetFeedInfo),
  saveFeedInfo: methodOf(SaveFeedInfo),
  getProductDocuments: methodOf(GetProductDocuments),
  getProductManual: methodOf(GetProductManual),
  downloadDocumentOnDemand: methodOf(DownloadDocumentOnDemand),
  getLastConfigModified: methodOf(GetLastConfigModified),
  // The query lies beside the callback, not within data, so the whole question goes to trigger,
  // which picks it out.
  getServerRecords: (question: { query?: string; callback?: AnswerCallback } = {}) =>
    new GetServerRecords(question.callback).trigger(question),
};

export type PluginMethods = typeof pluginMethods;

interface Plugin<Data, Reply> {
  trigger(data: Data): Reply;
}

function methodOf<Data, Reply extends Outcome>(Type: new (callback?: AnswerCallback) => Plugin<Data, Reply>) {
  // Without data, trigger still gets an object to take apart, so defaults such as recordId = "" in
  // GetFeedInfo apply.
  return ({ data, callback }: Question<Data> = {}): Reply => new Type(callback).trigger(data ?? ({} as Data));
}

Object.assign(KLOR.Package("com.tarvonel.client.sync.syncserviceplugin"), { pluginMethods });
