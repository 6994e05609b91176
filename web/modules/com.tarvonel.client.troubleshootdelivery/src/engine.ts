import { KLOR } from "#lib/utils";
import { declareEventBus, SearchTextsEngine } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  DocumentSearch,
  Failure,
  FeedReply,
  Post,
  ProductDocument,
  Reply,
} from "#modules/com.tarvonel.client.offline.sal.model/src/troubleshootdeliveryoperations";

/** Callbacks get the context as `this`, or the engine if there is none. */
interface WithContext {
  context?: unknown;
}

export interface FeedQuestion extends WithContext {
  recordId: string;
  callback?(feed: FeedReply): void;
}

export interface NewPost extends FeedQuestion, Post {
  /** Called if the server has refused the post. */
  fault?(failure: Failure): void;
}

export interface DocumentQuestion extends DocumentSearch, WithContext {
  /** Without a connection, the list contains only the documents on the device. */
  callback?(documents: ProductDocument[] | Failure, offlineRecordsOnly: boolean): void;
}

export interface WantedDocument extends Pick<ProductDocument, "Id" | "Name">, WithContext {
  /** The object that contains the document. */
  docType: ProductDocument["attType"];
  success?(answer: Reply): void;
  fault?(failure: Failure): void;
}

const TroubleshootDeliveryEventBus = declareEventBus(
  "com.tarvonel.client.troubleshootdelivery.impl",
  "TroubleshootDeliveryEventBus",
);

/** The engine behind the help with a product: its documents, and colleagues' posts about it. */
export class DeliveryEngineImpl extends SearchTextsEngine {
  protected override readonly viewName = "TROUBLESHOOTDELIVERY.VIEW";
  protected override readonly busClass = TroubleshootDeliveryEventBus;

  async getFeedInfo(question: FeedQuestion): Promise<void> {
    const feed = await request(this, "TROUBLESHOOTDELIVERY.GET_FEED_INFO", question);
    question.callback?.call(question.context ?? this, feed);
  }

  /** The callback gets the conversation as it is afterwards, whether it contains the post or not. */
  async saveFeedInfo(post: NewPost): Promise<void> {
    const answer = await request(this, "TROUBLESHOOTDELIVERY.SAVE_FEED_INFO", post);
    if (!answer.isSuccess) post.fault?.call(post.context ?? this, answer);
    await this.getFeedInfo(post);
  }

  /** Updates the list first, if the server can be reached. */
  async getTroubleshootDocuments(question: DocumentQuestion): Promise<void> {
    const [, manual] = await Promise.all([
      request(this, "TROUBLESHOOTDELIVERY.GET_PRODUCT_DOCUMENTS", question),
      request(this, "TROUBLESHOOTDELIVERY.GET_PRODUCT_MANUAL", question),
    ]);
    const offlineRecordsOnly = !manual.isSuccess && manual.isConnectivityError === true;
    const { parentId, productName } = question;
    const wanted = { parentId, productName, offlineRecordsOnly };
    const documents = await request(this, "TROUBLESHOOTDELIVERY.GET_ALL_DOCUMENTS", wanted);
    question.callback?.call(question.context ?? this, documents, offlineRecordsOnly);
  }

  async downloadDocumentOnDemand(wanted: WantedDocument): Promise<void> {
    const answer = await request(this, "TROUBLESHOOTDELIVERY.DOWNLOAD_DOCUMENT_ON_DEMAND", wanted);
    if (answer.isSuccess) wanted.success?.call(wanted.context ?? this, answer);
    else wanted.fault?.call(wanted.context ?? this, answer);
  }
}

KLOR.Package("com.tarvonel.client.troubleshootdelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
