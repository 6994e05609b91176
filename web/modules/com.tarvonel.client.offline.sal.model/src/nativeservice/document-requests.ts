import { declareRequests, plainRequest, type RequestsOf } from "./plain-request.ts";

/** Requests that make documents or carry them between the device and the server. */
const documentRequests = {
  /** "True" when a signature pad is attached. */
  SignatureDeviceCheckRequest: plainRequest<{ async?: boolean } | undefined, { data: string }>("SIGNATUREDEVICECHECK"),
  SignatureCaptureRequest: plainRequest<
    { recordId: string; processId: string; uniqueName: string; async?: boolean },
    { fileLocation: string }
  >("SIGNATURECAPTURE"),
  /** `data` is the path of the PDF file. */
  GeneratePDFRequest: plainRequest<
    { recordId: string; processId: string; sourceRecord: unknown; htmlContent: string },
    { data: string }
  >("GENERATEPDF"),
  /** Fails when there is no report of that process. */
  ReportRequest: plainRequest<{ recId: string; processId: string }, { success: unknown; fileLocation: string }>(
    "REPORT",
  ),
  DownloadRequest: plainRequest<{
    sourceObject: "Attachment" | "Document";
    recordId: string;
    file: string;
    isTroubleshootDocumentDownload?: boolean;
  }>("DOWNLOAD"),
  /** Attaches a file on the device to a record on the server. `data` is the server's answer. */
  UploadRequest: plainRequest<{ parentId: string; file: string; name: string }, { data: unknown }>("UPLOAD"),
};

export interface DocumentRequests extends RequestsOf<typeof documentRequests> {}

declareRequests(documentRequests);
