import type { Feed } from "../sfchatterfeedutils/feeds.ts";
import type { Row } from "../tables.ts";

/** A document or manual of a product, as the device knows it. */
export type ProductDocument = Row<"Product_Troubleshoot_Documents">;

export interface Failure {
  isSuccess: false;
  /** The error from the server or the device, often nested in another failure. */
  error?: unknown;
  /** Whether the device was offline. Only set for documents. */
  isConnectivityError?: boolean;
}

export type Reply<Data = unknown> = { isSuccess: true; data: Data } | Failure;

/** Even a failure may include the last conversation that was read. */
export type FeedReply = Reply<Feed> | (Failure & { data: Feed });

export interface DocumentSearch {
  /** Is searched for in the keywords of documents. */
  productName: string;
  /** The id of the product. */
  parentId: string;
  /** Is searched for in the names of the product's own files. */
  searchText: string;
}

export interface Post {
  /** The record that the conversation is about. */
  recordId: string;
  /** "comment" answers a post. */
  type: "feedItem" | "comment";
  feedItemId?: string;
  text: string;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "TROUBLESHOOTDELIVERY.GET_FEED_INFO": { ask: { recordId: string }; answer: FeedReply };
    "TROUBLESHOOTDELIVERY.SAVE_FEED_INFO": { ask: Post; answer: Reply };
    /** Both requests add the documents that they find to the product's list. */
    "TROUBLESHOOTDELIVERY.GET_PRODUCT_DOCUMENTS": { ask: DocumentSearch; answer: { isSuccess: true } | Failure };
    "TROUBLESHOOTDELIVERY.GET_PRODUCT_MANUAL": { ask: DocumentSearch; answer: { isSuccess: true } | Failure };
    "TROUBLESHOOTDELIVERY.GET_ALL_DOCUMENTS": {
      ask: { parentId: string; productName?: string; offlineRecordsOnly?: boolean };
      answer: ProductDocument[] | Failure;
    };
    "TROUBLESHOOTDELIVERY.DOWNLOAD_DOCUMENT_ON_DEMAND": {
      ask: { Id: string; Name: string; docType: ProductDocument["attType"] };
      answer: Reply;
    };
  }
}
