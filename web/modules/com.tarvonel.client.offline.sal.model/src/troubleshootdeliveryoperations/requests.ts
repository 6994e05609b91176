import type { Feed } from "../sfchatterfeedutils/feeds.ts";
import type { Row } from "../tables.ts";

/** A document or manual of a product, as the device knows it. */
export type ProductDocument = Row<"Product_Troubleshoot_Documents">;

export interface Failure {
  isSuccess: false;
  /** What the server or the device has said, often inside another failure. */
  error?: unknown;
  /** The device was offline. Only documents tell. */
  isConnectivityError?: boolean;
}

export type Reply<Data = unknown> = { isSuccess: true; data: Data } | Failure;

/** A failure may still come with what was read last. */
export type FeedReply = Reply<Feed> | (Failure & { data: Feed });

export interface DocumentSearch {
  /** Found in the keywords of documents. */
  productName: string;
  /** The product. */
  parentId: string;
  /** Found in the names of the product's own files. */
  searchText: string;
}

export interface Post {
  /** The record that it is about. */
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
    /** Both write what they find into the list of the product's documents. */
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
