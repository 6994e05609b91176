/*
 * Reads the two lists of files on a record's page and brings them into the same shape. Both look
 * under every id that the record has had, since rows may still carry the one from before a sync,
 * and both convert times to the user's time zone. A report appears only in the second list; the
 * first leaves out its parts and its PDF.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { File } from "../../nativeservice.ts";
import type { Row } from "../../tables.ts";
import { getUserInfo } from "../../utils/colleagues.ts";
import { finishedAt, PARTS_OF_REPORTS, PDFS_OF_REPORTS } from "../../utils/files/signed-reports.ts";
import { allIdsOf } from "../../utils/sync-data/open-records.ts";
import { readOrRetry } from "../query.ts";
import type { AttachmentEntry } from "../requests.ts";

/**
 * Lists a record's files, latest first, without those that belong to a report in the other list. If this fails, the
 * screen keeps what it shows.
 */
export class ListAttachments extends Operation<"DPXDELIVERY.LIST_ATTACHMENTS"> {
  protected override async perform({ recordId }: Ask<"DPXDELIVERY.LIST_ATTACHMENTS">): Promise<AttachmentEntry[]> {
    // The left join keeps files whose author has no entry in SFRecordName.
    const files = await readOrRetry<Row<"SFAttachments"> & { author: string | null }>({
      query: sql`SELECT SFAttachments.*, SFRecordName.Name AS author FROM SFAttachments
        LEFT JOIN SFRecordName ON SFRecordName.Id = created_by_id
        WHERE parent_id IN (${allIdsOf(recordId)})
          AND SFAttachments.Id NOT IN (${PARTS_OF_REPORTS} UNION SELECT pdf.Id FROM ${PDFS_OF_REPORTS})
        ORDER BY last_modified_date DESC`,
    });
    const { UserId, UserName } = getUserInfo();
    // The author is the name found by the join, else the user's own name if the user made the
    // file, else empty. A missing date is passed on as empty text.
    return files.map((file) => ({
      Id: file.Id,
      name: file.name,
      file: new File(file.file_path),
      last_modified: DatetimeUtil.convertToTimezone(file.last_modified_date ?? ""),
      description: file.description,
      downloaded: file.downloaded,
      type: typeOf(file.name ?? ""),
      size: Number(file.content_length),
      author: file.author || (file.created_by_id === UserId && UserName) || "",
    }));
  }

  protected override recover(): undefined {}
}

/** Lists a record's finished reports whose PDFs aren't on the device yet, latest first. */
export class ListOutputDocAttachments extends Operation<"DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS"> {
  protected override async perform({
    recordId,
  }: Ask<"DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS">): Promise<AttachmentEntry[]> {
    // Both joins may find nothing: without a process the report has no name, and without an
    // SFAttachments row it has no date of its own.
    const documents = await readOrRetry<{ Id: string; file: string; name: string | null; date: string | null }>({
      query: sql`SELECT html.Id, html.name AS file, process_name AS name, last_modified_date AS date
        FROM QuillsheetHTML AS html
        LEFT JOIN SFProcess ON process_unique_id = html.process_id
        LEFT JOIN SFAttachments ON SFAttachments.Id = html.Id
        WHERE record_id IN (${allIdsOf(recordId)})`,
    });
    const { UserName = "" } = getUserInfo();
    // The time comes from the id if that holds one, and otherwise from the joined row.
    const entries = documents.map(({ Id, file, name, date }) => ({
      Id,
      name,
      file: new File(`{UploadDirectory}/${file}`),
      last_modified: DatetimeUtil.convertToTimezone(finishedAt(Id) || date || ""),
      downloaded: "true",
      type: "html",
      size: 0,
      author: UserName,
    }));
    // Sorted here and not in the query, because the time may come from the id. Times like
    // "2026-01-03 02:00:00" sort correctly as text.
    return entries.sort((a, b) => b.last_modified.localeCompare(a.last_modified));
  }

  protected override recover(): undefined {}
}

/**
 * "a.b.pdf" gives "pdf", and "plan", which has no dot, gives "---".
 */
function typeOf(name: string): string {
  return name.includes(".") ? name.slice(name.lastIndexOf(".") + 1) : "---";
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations");
operations.Class("ListAttachments", ListAttachments);
operations.Class("ListOutputDocAttachments", ListOutputDocAttachments);
