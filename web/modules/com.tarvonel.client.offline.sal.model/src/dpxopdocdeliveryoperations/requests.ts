import type { UserInfo } from "../utils/colleagues.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";
import type { OfflineRecord } from "../utils/records/record.ts";

/** The signed-in technician, with the words that templates have for days. */
export interface DocumentUser extends UserInfo {
  /** In the form in which the technician reads dates. */
  Today: string;
  Tomorrow: string;
  Yesterday: string;
  Now: string;
  Locale: string;
  amText: string;
  pmText: string;
  DateFormat: string;
  TimeFormat: string;
}

export interface DocumentTemplate {
  /** The whole markup. */
  Template: string;
}

export interface DocumentMetadata {
  AllObjectInfo: TemplateDetail[];
}

/** An alias of the template: with the package's prefix `__Fields__c`, `__Object_Name__c`, `__Alias__c`, `__Type__c`. */
export interface TemplateDetail {
  Id: "";
  [column: string]: string | null;
}

/** What `__Fields__c` of a template's detail holds as JSON. */
export interface TemplateFields {
  Metadata?: TemplateField[] | null;
}

/** A field that the template reads: of the alias's own object, or up to two references away. */
export interface TemplateField {
  OBJ?: string;
  FN?: string;
  TYP?: string;
  /** The member that holds the record to which `FN` refers. */
  RLN?: string;
  ROBJ?: string;
  RFN?: string;
  RTYP?: string;
  /** The member that holds the record to which `RFN` refers. */
  RLN2?: string;
  ROBJ2?: string;
  RFN2?: string;
  RTYP2?: string;
}

export interface DocumentData {
  Status: true;
  Message: "";
  DocumentData: AliasData[];
}

/** The records that a template knows by one name. */
export interface AliasData {
  Key: string;
  Records: DocumentRecord[];
  SpecialFields: SpecialFields[];
  docTemplateDetailId: string;
}

/** A row as it is stored, times in server time; the records that it refers to are members of it. */
export interface DocumentRecord {
  Id: string;
  [member: string]: unknown;
}

/** The dates and times of one record. */
export interface SpecialFields {
  /** The record's id. */
  Key: string;
  Value: SpecialField[];
}

export interface SpecialField {
  /** The field, with the member of the related record before it: "Name" or "Relation.Name". */
  Key: string;
  Info: "date" | "datetime";
  /** By the technician's clock, in the form in which records are stored. */
  Value: unknown;
}

export type DisplayTag =
  "DPX004_TAG003" | "DPX004_TAG006" | "DPX004_TAG009" | "DPX004_TAG010" | "DPX004_TAG011" | "DPX004_TAG012";

/** A document that is being made. */
export interface DocumentKey {
  processId: string;
  recordId: string;
}

/** A place in the document where somebody can sign once. */
export interface SignaturePlace extends DocumentKey {
  uniqueName: string;
  /** As styles write it: "96px". */
  imgHeight: string;
  imgWidth: string;
}

/**
 * A signature that was drawn. Without a path there is none any more: the pad was left empty, or storing it has failed.
 */
export interface CapturedSignature {
  uniqueName: string;
  path?: string;
  width?: string;
  height?: string;
}

/** What the signature dialog is opened with. The dialog hands it back together with the drawing. */
export interface SignatureDialogRequest extends SignaturePlace {
  /** The text behind the drawing. */
  watermark: string;
  callback(signature: CapturedSignature): void;
  handler(drawn: DrawnSignature): void;
}

export interface DrawnSignature extends SignatureDialogRequest {
  /** False when the dialog was dismissed. */
  success: boolean;
  /** The picture as Base64, without the head of a data address; nothing when the pad was left empty. */
  data?: string;
  isBase64Encoded?: boolean;
}

/** Something to call, as screens hand it to their engines. */
export interface Callback<Arguments extends unknown[] = []> {
  handler(...values: Arguments): void;
  context?: unknown;
}

export interface FinishedDocument {
  processId: string;
  recordId: string;
  htmlContent: string;
  /** The record that the document was opened for. */
  sourceRecord: OfflineRecord;
  /** Called when the document is stored: the screen may close. */
  requestClose?: Callback;
  /**
   * Called when the document can't be stored, with the reason for the technician: the screen stays, and Done works
   * again.
   */
  requestFailed?: Callback<[message: string]>;
}

/** An engine that lets the server make a draft, step by step. */
export interface DraftEngine {
  onSubmitDocumentComplete(answer: { DocumentId: string }): void;
  onCreatePDFComplete(pdf: object): void;
  onTargetUpdatesComplete(answer: { PDFAttachmentId: string }): void;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXOPDOCDELIVERY.GET_USERINFO": { ask: { context?: unknown } | undefined; answer: DocumentUser };
    /** False when there is no template, or none that can be read. */
    "DPXOPDOCDELIVERY.GET_TEMPLATE": {
      ask: { context?: unknown; processId: string };
      answer: DocumentTemplate | false;
    };
    "DPXOPDOCDELIVERY.GET_DOCUMENT_METADATA": {
      ask: { context?: unknown; processId: string };
      answer: DocumentMetadata;
    };
    "DPXOPDOCDELIVERY.GET_DOCUMENT_DATA": {
      ask: { context?: unknown; returnUrl?: string; processId: string; recordId: string };
      answer: DocumentData;
    };
    "DPXOPDOCDELIVERY.GET_DISPLAY_TAGS": {
      ask: { context?: unknown } | undefined;
      answer: Record<DisplayTag, string>;
    };
    /** An empty record when the object is not known. */
    "DPXOPDOCDELIVERY.DESCRIBE_OBJECT": { ask: { objectName: string }; answer: Partial<ObjectDescribe> };
    /** There is no answer when the technician closes the pad without a change. */
    "DPXOPDOCDELIVERY.CAPTURE_SIGNATURE": {
      ask: SignaturePlace & { handler?(signature: CapturedSignature): void };
      answer: CapturedSignature;
    };
    "DPXOPDOCDELIVERY.CAPTURE_HTML_SIGNATURE": { ask: SignatureDialogRequest; answer: DrawnSignature };
    /** Removes the signatures that belong to no finished document, nor to the one that is named. */
    "DPXOPDOCDELIVERY.PURGE_ORPHAN_SIGNATURES": {
      ask: { handler?(): void; except?: DocumentKey };
      answer: { handler?(): void };
    };
    /** There is no answer: the request's own callbacks tell when the document is stored. */
    "DPXOPDOCDELIVERY.FINALIZE": { ask: FinishedDocument };
    "DPXOPDOCDELIVERY.NOTIFY_DATA_CHANGE": { ask: { processId: string; recordId: string } };
    "DPXOPDOCDELIVERY.MISSING_TEMPLATE": { ask: { context: unknown } };
    "DPXOPDOCDELIVERY.SUBMIT_DOCUMENT": {
      ask: { context: DraftEngine; document: string };
      answer: { DocumentId: string };
    };
    "DPXOPDOCDELIVERY.CREATE_PDF": {
      ask: { context: DraftEngine; returnUrl?: string; documentId: string; recordId: string; processId: string };
      answer: object;
    };
    "DPXOPDOCDELIVERY.TARGET_UPDATES": {
      ask: { context: DraftEngine; processId: string; recordId: string; pdf: object };
      answer: { PDFAttachmentId: string };
    };
    "DPXOPDOCDELIVERY.VIEW_DOCUMENT": {
      ask: { context: DraftEngine; attachmentId: string; recordId: string };
      answer: unknown;
    };
  }
}
