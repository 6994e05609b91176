import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { insertIfNotUpdated, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import {
  storedFileName,
  storedFileNameSql,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/stored-file-name";
import type { SyncEvent } from "./sync-event.ts";
import { StepUserInfo } from "./user-info.ts";

/** The server's record of a file. */
export interface Attachment {
  Id: string;
  ParentId: string;
  CreatedById: string;
  Name: string;
  Description: string;
  ContentType: string;
  BodyLength: string;
  LastModifiedDate: string;
}

/** What the device knows of a file. */
export type LocalFile = Row<"SFAttachments">;

/** Files that are on their way at the same time. */
export const FILES_AT_ONCE = 3;
const ATTEMPTS = 3;

/** Joins the server's records with what the device knows of them. */
const JOINED = "Attachment a LEFT JOIN SFAttachments f ON f.Id = a.Id";
const HAS_CHANGED = "ifnull(f.last_modified_date, '') < ifnull(a.LastModifiedDate, '')";

/** Brings the files of records to the device, and keeps account of which are there. */
export class StepAttachmentFiles extends StepUserInfo {
  /** Counts a file that is about to be carried, in steps that report it. */
  incrementProgress(): void {}

  /** Downloads all files that are missing or old, where the device takes them by itself, and then notes what there is. */
  async _downloadAttachmentsOptimized(this: SyncEvent): Promise<void> {
    if (!isDownloadedOnDemand()) {
      const pending = await this._initSQLServiceRequest<Attachment>({
        query: `SELECT a.* FROM ${JOINED} WHERE ifnull(f.downloaded, '') <> 'true' OR ${HAS_CHANGED}`,
      });
      await this._downloadAttachmentsArray(pending);
    }
    await this._downloadAttachmentsUpsert();
  }

  /** Notes all files of the server. A file that has changed there since its download is no longer there as it should be. */
  async _downloadAttachmentsUpsert(this: SyncEvent): Promise<void> {
    await this._initSQLServiceRequest({
      query: `INSERT OR REPLACE INTO SFAttachments (Id, parent_id, created_by_id, name, description, content_type,
          content_length, last_modified_date, file_path, downloaded)
        SELECT a.Id, a.ParentId, a.CreatedById, a.Name, a.Description, a.ContentType, a.BodyLength, a.LastModifiedDate,
          '{DownloadDirectory}/' || ${storedFileNameSql("a.Id", "a.Name")},
          CASE WHEN f.downloaded = 'true' AND ${HAS_CHANGED} THEN 'false' ELSE ifnull(f.downloaded, '') END
        FROM ${JOINED}`,
    });
  }

  /** Downloads the given files, with `isForced` also those that are there and on devices that take them at a tap only. */
  async _downloadAttachmentsArray(
    this: SyncEvent,
    attachments: readonly Attachment[],
    isForced = false,
  ): Promise<void> {
    await this._track(
      KLOR.executeUntilDone({
        data: attachments,
        inParallelProcessCount: FILES_AT_ONCE,
        process: (attachment) => KLOR.Deferred.of(this._processDownloadAttachment(attachment, isForced)),
        onError: () => {
          this.__logger.warning(
            "An error occurred processing attachments that required download. Proceeding with upsert anyways.",
          );
        },
      }),
    );
  }

  async _downloadAttachments(this: SyncEvent, isTemp = false): Promise<void> {
    const table = isTemp ? this._getTempTableName("Attachment") : "Attachment";
    await this._downloadAttachmentsArray(await this._getRecords<Attachment>(table));
  }

  /** Downloads one file, whatever the device has of it. Fails with its id. */
  async _downloadAttachment(this: SyncEvent, id: string, isTemp = false): Promise<string> {
    const table = isTemp ? this._getTempTableName("Attachment") : "Attachment";
    const attachment = await this._getRecord<Attachment>(table, id);
    if (!attachment) throw id;
    try {
      await this._processDownloadAttachment(attachment, true);
    } catch {
      throw id;
    }
    return id;
  }

  async _processDownloadAttachment(this: SyncEvent, attachment: Attachment, isForced = false): Promise<void> {
    const { Id, LastModifiedDate } = attachment;
    if (!Id) return;
    const before = await this._insertUpdateAttachmentMetadata(rowOf(attachment));
    const isThere = before?.downloaded === "true" && String(before.last_modified_date) >= String(LastModifiedDate);
    if (this.__stopped || (!isForced && (isThere || isDownloadedOnDemand()))) return;
    await this._processDownloadAttachmentFile(attachment);
  }

  /** Answers the row as it was before, or null. A file that has changed on the server has to be fetched again. */
  async _insertUpdateAttachmentMetadata(row: Partial<LocalFile> & { Id: string }): Promise<LocalFile | null> {
    const { Id, ...values } = row;
    const [before = null] = await this._initSQLServiceRequest<LocalFile>({
      query: `SELECT * FROM SFAttachments WHERE Id = ${sqlLiteral(Id)}`,
    });
    const isOld = before && String(before.last_modified_date ?? "") < String(values.last_modified_date ?? "");
    if (isOld) values.downloaded ??= "false";
    const queryArray = [
      update("SFAttachments", values, { Id }),
      insertIfNotUpdated("SFAttachments", { ...EMPTY, ...row }),
    ];
    await this._initSQLServiceRequest({ queryArray, doRollBack: true });
    return before;
  }

  async _processDownloadAttachmentFile(this: SyncEvent, { Id, ParentId, Name }: Attachment): Promise<void> {
    this.incrementProgress();
    const file = { sourceObject: "Attachment", recordId: Id, file: storedFileName(Id, Name) } as const;
    if (!(await this._downloadFile(file, `${Name} (${ParentId})`))) throw new Error(`${Name} could not be downloaded`);
    await this._insertUpdateAttachmentMetadata({ Id, downloaded: "true" });
  }

  /** Answers whether the file is there. Without a connection it waits; what fails with one is tried three times. */
  async _downloadFile(this: SyncEvent, file: ServerFile, label: string): Promise<boolean> {
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      this.__onInfo(`(HTTP) Downloading attachment: ${label} Download Attempts: ${attempt}`);
      if (await this._initNativeServiceRequest("Download", file)) return true;
      if (this.__stopped) return false;
      if (await this._checkConnectivity()) continue;
      await this._waitForConnection();
      attempt--;
    }
    return false;
  }
}

interface ServerFile {
  sourceObject: "Attachment" | "Document";
  recordId: string;
  /** Its name here. */
  file: string;
}

/** Some devices take files only when somebody wants to see them, to save space. */
function isDownloadedOnDemand(): boolean {
  return String(KLOR.getClient().getApplicationParameter("klor-mobile")) === "true";
}

const EMPTY = {
  parent_id: "",
  created_by_id: "",
  name: "",
  description: "",
  content_type: "",
  content_length: "",
  last_modified_date: "",
  file_path: "",
  downloaded: "",
} as const;

function rowOf(attachment: Attachment): Omit<LocalFile, "downloaded"> {
  const { Id, Name } = attachment;
  return {
    Id,
    parent_id: attachment.ParentId,
    created_by_id: attachment.CreatedById,
    name: Name,
    description: attachment.Description,
    content_type: attachment.ContentType,
    content_length: attachment.BodyLength,
    last_modified_date: attachment.LastModifiedDate,
    file_path: `{DownloadDirectory}/${storedFileName(Id, Name)}`,
  };
}
