import type { UserInfo } from "../utils/colleagues.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";
import type { OfflineRecord } from "../utils/records/record.ts";

/** The signed-in technician, with the dates that templates can insert by name. */
export interface DocumentUser extends UserInfo {
  /** In the technician's own date format. */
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

/** An alias of the template. Also has the package's fields `Fields__c`, `Object_Name__c`, `Alias__c` and `Type__c`. */
export interface TemplateDetail {
  Id: "";
  [column: string]: string | null;
}

/** The JSON content of `Fields__c`. */
export interface TemplateFields {
  Metadata?: TemplateField[] | null;
}

/** A field that the template shows: from the alias's own object, or from a record up to two references away. */
export interface TemplateField {
  OBJ?: string;
  FN?: string;
  TYP?: string;
  /** The member with the record that `FN` refers to. */
  RLN?: string;
  ROBJ?: string;
  RFN?: string;
  RTYP?: string;
  /** The member with the record that `RFN` refers to. */
  RLN2?: string;
  ROBJ2?: string;
  RFN2?: string;
  RTYP2?: string;
}

export interface DocumentData {
  Status: true;
  Message: "";
  DocumentData: AliasData[];
  /** The aliases that aren't in `DocumentData` because the office has to change their conditions first. */
  UncheckableLists?: string[];
}

/** The records that a template refers to by one alias. */
export interface AliasData {
  Key: string;
  Records: DocumentRecord[];
  SpecialFields?: SpecialFields[] | null;
  docTemplateDetailId: string;
}

/** A row as it is stored, with times in server time. The records that it refers to are members of it. */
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
  /** "Name" for a field of the record itself, "Relation.Name" for a field of a related record. */
  Key: string;
  Info: "date" | "datetime";
  /** By the technician's clock, but in the format in which records store times. */
  Value: unknown;
}

export type DisplayTag =
  "DPX004_TAG003" | "DPX004_TAG006" | "DPX004_TAG009" | "DPX004_TAG010" | "DPX004_TAG011" | "DPX004_TAG012";

/** Identifies a document that is being filled in. */
export interface DocumentKey {
  processId: string;
  recordId: string;
}

/** A place in the document for one signature. */
export interface SignaturePlace extends DocumentKey {
  uniqueName: string;
  /** What was tapped, if anything. Once it can't be tapped any more, nobody is asked to sign. */
  element?: Element;
  /** As styles write it: "96px". */
  imgHeight: string;
  imgWidth: string;
}

/** The result of signing. Without a path there is no signature: the pad was left empty, or the signature couldn't be stored. */
export interface CapturedSignature {
  uniqueName: string;
  path?: string;
  width?: string;
  height?: string;
}

/** The data for opening the signature dialog, which returns it together with the drawing. */
export interface SignatureDialogRequest extends SignaturePlace {
  /** The text behind the drawing. */
  watermark: string;
  /** Called by the handler of documents, once the signature is stored. */
  callback?(signature: CapturedSignature): void;
  /** Gets the drawing. The screen stays covered until what it returns has settled. */
  handler?(drawn: DrawnSignature): void | Promise<void>;
}

export interface DrawnSignature extends SignatureDialogRequest {
  /** False when the dialog was dismissed. */
  success: boolean;
  /** The picture as Base64, without the "data:" prefix. Missing if the pad was left empty. */
  data?: string;
  isBase64Encoded?: boolean;
}

/** A callback, in the form in which screens pass it to their engines. */
export interface Callback<Arguments extends unknown[] = []> {
  handler(...values: Arguments): void;
  context?: unknown;
}

export interface FinishedDocument {
  processId: string;
  recordId: string;
  htmlContent: string;
  /** The record that the document was opened for. Without it, it is read by its id. */
  sourceRecord?: OfflineRecord | null;
  /** Called when the document is stored, so that the screen can close. */
  requestClose?: Callback;
  /**
   * Called with the reason, in words for the technician, if the document can't be stored. The screen stays open, and
   * "Done" works again.
   */
  requestFailed?: Callback<[message: string]>;
}

/** An engine that has the server create a draft, step by step. */
export interface DraftEngine {
  onSubmitDocumentComplete(answer: { DocumentId: string }): void;
  onCreatePDFComplete(pdf: object): void;
  onTargetUpdatesComplete(answer: { PDFAttachmentId: string }): void;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXOPDOCDELIVERY.GET_USERINFO": { ask: { context?: unknown } | undefined; answer: DocumentUser };
    /** False if there is no readable template. */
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
    /** There is no answer if the technician closes the pad without changing anything. */
    "DPXOPDOCDELIVERY.CAPTURE_SIGNATURE": {
      ask: SignaturePlace & { handler?(signature: CapturedSignature): void };
      answer: CapturedSignature;
    };
    "DPXOPDOCDELIVERY.CAPTURE_HTML_SIGNATURE": { ask: SignatureDialogRequest; answer: DrawnSignature };
    /** Removes the signatures that belong to no finished document, except those of the document `except`. */
    "DPXOPDOCDELIVERY.PURGE_ORPHAN_SIGNATURES": {
      ask: { handler?(answer: object): void; except?: DocumentKey };
      answer: object;
    };
    /** There is no answer: the request's own callbacks tell when the document is stored. */
    "DPXOPDOCDELIVERY.FINALIZE": { ask: FinishedDocument };
    "DPXOPDOCDELIVERY.NOTIFY_DATA_CHANGE": { ask: { processId: string; recordId: string } };
    /** Also for documents that can't be opened for another reason, which is then given in words. */
    "DPXOPDOCDELIVERY.MISSING_TEMPLATE": { ask: { context: unknown; reason?: string } };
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
