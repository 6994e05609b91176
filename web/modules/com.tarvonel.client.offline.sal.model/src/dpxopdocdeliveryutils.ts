/** Reads and stores output documents: package "com.tarvonel.client.offline.sal.model.dpxopdocdeliveryutils". */

import { BaseObject } from "#lib/api";
import { Answer, KLOR, type Outcome } from "#lib/utils";
import { Sql } from "#lib/utils/sql";
import type {
  CapturedSignature,
  DocumentData,
  DocumentMetadata,
  DocumentTemplate,
  SignaturePlace,
} from "./dpxopdocdeliveryoperations/requests.ts";
import { captureInDialog, captureOnDevice, keepDrawn } from "./dpxopdocdeliveryutils/capture-signature.ts";
import { readDocumentData } from "./dpxopdocdeliveryutils/document-data.ts";
import { findDownloads, findImage } from "./dpxopdocdeliveryutils/document-images.ts";
import { findDocumentProcess } from "./dpxopdocdeliveryutils/document-process.ts";
import { readDocumentMetadata, readTemplate } from "./dpxopdocdeliveryutils/document-template.ts";
import { documentUser } from "./dpxopdocdeliveryutils/document-user.ts";
import { finishDocument } from "./dpxopdocdeliveryutils/finish-document.ts";
import { logger } from "./dpxopdocdeliveryutils/logger.ts";
import { findSignatures, removeOrphanSignatures } from "./dpxopdocdeliveryutils/signatures.ts";
import type { SqlRow } from "./nativeservice.ts";
import { describeObject } from "./utils/meta-data/describes.ts";
import { execQuery } from "./utils/query.ts";
import { Data, type OfflineRecord } from "./utils.ts";

export const NOT_STORED = 'The document "{{name}}" could not be stored';
const NAME = "com.tarvonel.client.offline.sal.model.dpxopdocdeliveryutils";

declare module "#lib/utils" {
  interface Classes {
    "com.tarvonel.client.offline.sal.model.dpxopdocdeliveryutils.Utils": typeof DocumentUtils;
  }
}

/** The utilities as the office has them, which may make its own PDFs. */
export const documentUtils = (): DocumentUtils => KLOR.create(`${NAME}.Utils`);

/** Identifies a document by its record and the unique id of its process. */
interface Asked {
  ProcessId: string;
  RecordId: string;
}

interface Finished extends Asked {
  HTMLContent: string;
  /** Without it, the record is read by its id. */
  SourceRecord?: OfflineRecord | null;
}

type Callback<Answer> = (answer: Answer) => void;

/** Callers can await each method or pass a callback. */
export class DocumentUtils extends BaseObject {
  readonly getUserInfo = documentUser;
  readonly findSignatures = findSignatures;
  readonly onCaptureHtmlSignatureComplete = keepDrawn;
  /** Screens call it before a document opens and after it has closed. */
  readonly clearOrphanSignatures = removeOrphanSignatures;

  getTemplate(
    { ProcessId }: Pick<Asked, "ProcessId">,
    callback?: Callback<DocumentTemplate | false>,
  ): Outcome<DocumentTemplate | false> {
    return Answer.of(readTemplate(ProcessId)).done(callback);
  }

  getDocumentMetaData(
    { ProcessId }: Pick<Asked, "ProcessId">,
    callback?: Callback<DocumentMetadata>,
  ): Outcome<DocumentMetadata> {
    return Answer.of(readDocumentMetadata(ProcessId)).done(callback);
  }

  getDocumentData({ ProcessId, RecordId }: Asked, callback?: Callback<DocumentData>): Outcome<DocumentData> {
    return Answer.of(readDocumentData(ProcessId, RecordId)).done(callback);
  }

  describeObject({ objectName }: { objectName: string }): ReturnType<typeof describeObject> {
    return describeObject({ objectName });
  }

  /** Passes `type` and `columns` on to the callback, with the rows. There are no rows if the query fails. */
  executeQuery<Type, Columns>(
    query: string,
    type: Type,
    columns: Columns,
    callback: (type: Type, rows: SqlRow[], columns: Columns) => void,
    context?: unknown,
  ): void {
    const tell = (rows: SqlRow[]) => callback.call(context, type, rows, columns);
    execQuery({ query: new Sql(query) })
      .done(tell)
      .fail(() => tell([]));
  }

  /** Runs a query that finds a template's picture, and returns the picture's address. */
  submitQuery({ Query }: { Query: string }, callback?: Callback<string | undefined>): Outcome<string | undefined> {
    return Answer.of(findImage(new Sql(Query))).done(callback);
  }

  getDownloadsPath(callback?: Callback<string | null>): Outcome<string | null> {
    return Answer.of(findDownloads()).done(callback);
  }

  captureDeviceSignature(place: SignaturePlace, callback?: Callback<CapturedSignature>): Outcome<CapturedSignature> {
    return Answer.of(captureOnDevice(place)).done(callback);
  }

  captureHtmlSignature(place: SignaturePlace, callback?: Callback<CapturedSignature>): Outcome<CapturedSignature> {
    return Answer.of(captureInDialog(place, (drawn) => this.onCaptureHtmlSignatureComplete(drawn))).done(callback);
  }

  /**
   * Finishes a document whose PDF is created on the device. Calls back with true once it is stored. After a failure it
   * doesn't call back, but rejects its promise.
   */
  async finalizeLocal(document: Finished, callback: Callback<true>, context?: unknown): Promise<void> {
    await this.#finish(document, false, () => callback.call(context, true));
  }

  /** The same for a document whose PDF the server creates after the next sync. */
  async finalizeRemote(document: Finished, callback: Callback<true>, context?: unknown): Promise<void> {
    await this.#finish(document, true, () => callback.call(context, true));
  }

  async #finish(document: Finished, isRemote: boolean, tell: () => void): Promise<void> {
    const { ProcessId: processId, RecordId: recordId, HTMLContent: htmlContent, SourceRecord: sourceRecord } = document;
    // a new configuration may have removed the process while the customer was signing: then it changes no record
    const process = await findDocumentProcess(processId);
    const showResult = await finishDocument(
      { processId, recordId, htmlContent, sourceRecord },
      process?.id ?? "",
      isRemote,
    );
    tell();
    showResult();
  }

  /** Updates the record as configured in the process, without creating a document. */
  async executeTargetObjectUpdate(request: { processId: string; sourceRecord: OfflineRecord }): Promise<void> {
    const { processId, sourceRecord: data } = request;
    try {
      const process = await findDocumentProcess(processId);
      if (process) await Data.executeSourceUpdateMapping({ processId: process.id, data });
    } catch (reason) {
      logger().error(`Failed to write sourceObjectUpdate record ${data["Id"]}: ${reason}`);
    }
  }
}

KLOR.Package(NAME).Class("Utils", DocumentUtils);
