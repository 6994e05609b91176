/*
 * Supplies a record's two file lists: attachments, and finished documents that still wait for the
 * server. The lists depend on each other, since the first leaves out the files that belong to
 * waiting reports. Both look under all ids of the record, so that files stored under an earlier id
 * are found too. Times are converted to the user's zone for display.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { File } from "../nativeservice.ts";
import type { Row } from "../tables.ts";
import { getUserInfo } from "../utils/colleagues.ts";
import { isLocalId } from "../utils/sync-data/change.ts";
import { allIdsOf } from "../utils/sync-data/open-records.ts";
import { readOrRetry } from "./query.ts";
import type { AttachmentEntry } from "./requests.ts";

/** Files that go up for a report, which the other list shows until the server has them all. */
const PARTS_OF_REPORTS =
  "SELECT Id FROM QuillsheetHTML WHERE submitted IS NULL UNION SELECT Id FROM QuillsheetSignature";

/** Lists a record's files, the latest first. Without an answer the screen keeps what it shows. */
export class ListAttachments extends Operation<"DPXDELIVERY.LIST_ATTACHMENTS"> {
  protected override async perform({ recordId }: Ask<"DPXDELIVERY.LIST_ATTACHMENTS">): Promise<AttachmentEntry[]> {
    // The left join keeps files whose author has no stored name. The ids in the inner query must
    // not be null: in SQL, a single null there would make NOT IN reject every file.
    const files = await readOrRetry<Row<"SFAttachments"> & { author: string | null }>({
      query: `SELECT SFAttachments.*, SFRecordName.Name AS author FROM SFAttachments
        LEFT JOIN SFRecordName ON SFRecordName.Id = created_by_id
        WHERE parent_id IN (?) AND SFAttachments.Id NOT IN (${PARTS_OF_REPORTS}) ORDER BY last_modified_date DESC`,
      queryBinds: [allIdsOf(recordId)],
    });
    const { UserId, UserName } = getUserInfo();
    // The author is the stored name, else the signed-in user's own name if the file is theirs,
    // else empty.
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

/** Lists the documents that were finished for a record and are not with the server yet, the latest first. */
export class ListOutputDocAttachments extends Operation<"DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS"> {
  protected override async perform({
    recordId,
  }: Ask<"DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS">): Promise<AttachmentEntry[]> {
    // A document stays in the list even if its process is not on the device; its name is null
    // then. The query can't sort by time, because the time is part of the id.
    const documents = await readOrRetry<{ Id: string; file: string; name: string | null }>({
      query: `SELECT html.Id, html.name AS file, process_name AS name FROM QuillsheetHTML AS html
        LEFT JOIN SFProcess ON process_unique_id = html.process_id
        WHERE submitted IS NULL AND record_id IN (?)`,
      queryBinds: [allIdsOf(recordId)],
    });
    const { UserName = "" } = getUserInfo();
    const entries = documents.map(({ Id, file, name }) => ({
      Id,
      name,
      file: new File(`{UploadDirectory}/${file}`),
      last_modified: DatetimeUtil.convertToTimezone(finishedAt(Id)),
      downloaded: "true",
      type: "html",
      size: 0,
      author: UserName,
    }));
    // Compares the converted times as text, with b before a for the latest first.
    return entries.sort((a, b) => b.last_modified.localeCompare(a.last_modified));
  }

  protected override recover(): undefined {}
}

/**
 * Takes what follows the last dot: "plan.tar.gz" gives "gz", and "README" gives "---". A name that
 * ends with a dot gives an empty type.
 */
function typeOf(name: string): string {
  return name.includes(".") ? name.slice(name.lastIndexOf(".") + 1) : "---";
}

/** Ids of finished documents end with the time, until the server gives them others. */
function finishedAt(documentId: string): string {
  if (!isLocalId(documentId)) return "";
  // Nothing but digits may follow the prefix, or the result is not a number.
  // "qvt_local_1700000000000" gives 14 November 2023, 22:13:20 in GMT, which the caller then
  // converts to the user's zone.
  const milliseconds = Number(documentId.slice("qvt_local_".length));
  return DatetimeUtil.getFormattedUTCDatetime(new Date(milliseconds), DatetimeUtil.getSaveFormat());
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations");
operations.Class("ListAttachments", ListAttachments);
operations.Class("ListOutputDocAttachments", ListOutputDocAttachments);
