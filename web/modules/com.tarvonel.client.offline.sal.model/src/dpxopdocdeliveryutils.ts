/** Reads and stores output documents: package "com.tarvonel.client.offline.sal.model.dpxopdocdeliveryutils". */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { captureSignature, keepDrawn } from "./dpxopdocdeliveryutils/capture-signature.ts";
import { readDocumentData } from "./dpxopdocdeliveryutils/document-data.ts";
import { findImage } from "./dpxopdocdeliveryutils/document-images.ts";
import { readDocumentMetadata, readTemplate } from "./dpxopdocdeliveryutils/document-template.ts";
import { documentUser } from "./dpxopdocdeliveryutils/document-user.ts";
import { finishDocument } from "./dpxopdocdeliveryutils/finish-document.ts";
import { findSignatures, removeOrphanSignatures } from "./dpxopdocdeliveryutils/signatures.ts";

export const NOT_STORED = 'The document "{{name}}" could not be stored';

export class DocumentUtils extends BaseObject {
  readonly getUserInfo = documentUser;
  readonly getTemplate = readTemplate;
  readonly getDocumentMetaData = readDocumentMetadata;
  readonly getDocumentData = readDocumentData;
  readonly submitQuery = findImage;
  readonly captureSignature = captureSignature;
  readonly onCaptureHtmlSignatureComplete = keepDrawn;
  readonly findSignatures = findSignatures;
  /** Screens ask for it before a document opens and after it has closed. */
  readonly clearOrphanSignatures = removeOrphanSignatures;
  readonly finalize = finishDocument;
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxopdocdeliveryutils").Class("Utils", DocumentUtils);
