import { DatetimeUtil } from "#lib/datetimeutils";
import { type Sql, sql } from "#lib/utils/sql";
import { announceChangedFiles } from "../dpxdeliveryoperations/files/announce-changed-files.ts";
import type { FinishedDocument } from "../dpxopdocdeliveryoperations/requests.ts";
import { Facade, File } from "../nativeservice.ts";
import { copyReport } from "../utils/files/copy-report.ts";
import { addFile, timeForId } from "../utils/files/new-files.ts";
import { statementsForAttachment } from "../utils/files/store-attachment.ts";
import { insertInto } from "../utils/statements.ts";
import { currentIdOf } from "../utils/sync-data/open-records.ts";
import { Data } from "../utils.ts";
import { forgettingDrafts } from "./document-drafts.ts";
import { documentFileName } from "./file-names.ts";
import { IS_UNBOUND } from "./signatures.ts";
import { withoutPage, withPicturesAround, wrapDocument } from "./wrap-document.ts";

/** How many milliseconds it may take to create a PDF. */
const PATIENCE = 120_000;

type Finished = Omit<FinishedDocument, "requestClose" | "requestFailed">;

/**
 * Stores a document that the technician has finished, together with the changes that its process makes to the record.
 * If anything goes wrong, neither is stored, and the technician can finish the document again. Returns a function to
 * call when the page has closed. `sfProcessId` is the server's id of the process. `isRemote` means that the server
 * creates the PDF.
 */
export async function finishDocument(document: Finished, sfProcessId: string, isRemote: boolean): Promise<() => void> {
  const data = document.sourceRecord ?? (await Data.getRecord({ Id: document.recordId }));
  // the power may go right afterwards, and the next document must not begin with what was typed into this one
  const store = (statements: () => Sql[]) => {
    const alongside = () => [...statements(), forgettingDrafts(document)];
    return Data.executeSourceUpdateMapping({ processId: sfProcessId, data, alongside });
  };
  return addFile(() => (isRemote ? keepForServer(document, store) : keepPdf(document, store)));
}

/** Changes the record and runs the statements in the same transaction. */
type Store = (statements: () => Sql[]) => PromiseLike<void>;

/** Stores the document's text. The next sync uploads it with its signatures, and the server creates the PDF. */
async function keepForServer({ processId, recordId, htmlContent }: Finished, store: Store): Promise<() => void> {
  const time = DatetimeUtil.getFormattedDatetime(new Date(), "YYYYMMDDHHmmss");
  const name = documentFileName([processId, recordId, time], "html");
  const file = `{UploadDirectory}/${name}`;
  const markup = withoutPage(wrapDocument(htmlContent));
  const write = (data: string) =>
    Facade.createFileRequest().execute({ operation: "WRITE", file, data, isQuillsheet: true });
  try {
    await write(markup);
    const { data: info } = await Facade.createFileRequest().execute({ operation: "INFO", file });
    await write(withPicturesAround(info.FilePath, markup)); // the customer may want to see it before it is uploaded
    const Id = `qvt_local_${timeForId()}`;
    await store(() => [
      // `submitted` stays NULL until the server has the document
      insertInto("QuillsheetHTML", { Id, name, process_id: processId, record_id: currentIdOf(recordId) }),
      sql`UPDATE QuillsheetSignature SET html_name = ${name} WHERE ${IS_UNBOUND}`,
    ]);
  } catch (reason) {
    console.error(`Unable to upload output document at ${name}`);
    await new File(file).deleteFile();
    throw reason;
  }
  announceChangedFiles(currentIdOf(recordId));
  return () => {};
}

/** Has the device create the PDF, which becomes a normal file of the record. The technician sees it at once. */
async function keepPdf(document: Finished, store: Store): Promise<() => void> {
  const { processId, recordId } = document;
  const { file, size } = await copyReport(await makePdf(document));
  const name = documentFileName([processId, recordId, DatetimeUtil.getCurrentDatetimeGMT("YYYYMMDDHHmmss")], "pdf");
  const Id = `local_${timeForId()}`;
  await store(() => statementsForAttachment({ Id, recordId, name, file, size }));
  return () => {
    void new File(file).execute();
    announceChangedFiles(currentIdOf(recordId));
  };
}

/** Has the container create the PDF, and fails if that takes too long. */
function makePdf({ processId, recordId, sourceRecord, htmlContent }: Finished): Promise<string> {
  return new Promise((resolve, reject) => {
    const limit = setTimeout(reject, PATIENCE, new Error("The PDF takes too long"));
    Facade.createPDFRequest()
      .execute({ recordId, processId, sourceRecord, htmlContent: wrapDocument(htmlContent) })
      .always(() => clearTimeout(limit))
      .done(({ data }) => resolve(data))
      .fail(reject);
  });
}
