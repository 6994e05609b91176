/**
 * Reports that were finished on the device. The server makes a PDF of each, but until that has arrived, the device shows
 * its own page: as long as `QuillsheetHTML` has a row for that page, it is shown in place of all the report's files.
 */

import { DatetimeUtil } from "#lib/datetimeutils";
import { sql } from "#lib/utils/sql";
import { isLocalId } from "../sync-data/change.ts";

/** The files that are uploaded for reports: the pages, and the signatures in them. */
export const PARTS_OF_REPORTS = sql`SELECT Id FROM QuillsheetHTML UNION SELECT Id FROM QuillsheetSignature`;

/** The server names a PDF after its page. */
export function pdfNameOf(page: string): string {
  return page.replace(".html", ".pdf");
}

/** The PDFs whose pages are still on the device, found by the same name. */
export const PDFS_OF_REPORTS = sql`QuillsheetHTML AS report JOIN SFAttachments AS pdf
  ON pdf.parent_id = report.record_id AND pdf.name = replace(report.name, '.html', '.pdf')`;

/** Ids of reports end with the time, until the server gives them others. */
export function finishedAt(reportId: string): string {
  if (!isLocalId(reportId)) return "";
  const milliseconds = Number(reportId.slice("qvt_local_".length));
  return DatetimeUtil.getFormattedUTCDatetime(new Date(milliseconds), DatetimeUtil.getSaveFormat());
}
