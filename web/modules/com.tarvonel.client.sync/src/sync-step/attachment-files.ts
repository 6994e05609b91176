import { KLOR, withFallback } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { PARTS_OF_REPORTS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/signed-reports";
import {
  storedFileName,
  storedFileNameSql,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/stored-file-name";
import { selectFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { deleteFile } from "../purge/files.ts";
import { SQLSchema } from "../sqlschema.ts";
import type { SyncStep } from "./sync-step.ts";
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

/** How many files are transferred at the same time. */
export const FILES_AT_ONCE = 3;
const ATTEMPTS = 3;

const STAYS = "An error occurred processing attachments that required download. Proceeding with upsert anyways.";

/** Files that arrive within this time are noted together: noting one takes longer than storing a small file. */
const NOTE_DELAY = 250;

/** Joins the server's records with what the device knows of them. */
const JOINED = sql`Attachment a LEFT JOIN SFAttachments f ON f.Id = a.Id`;

/**
 * Whether a file has changed at the server. Files that the device itself has uploaded are older than their records, but those
 * haven't changed since they were created.
 */
const HAS_CHANGED = sql`(f.last_modified_date < a.LastModifiedDate AND a.CreatedDate < a.LastModifiedDate)`;

const IS_MISSING = sql`ifnull(f.downloaded, '') <> 'true' OR ${HAS_CHANGED}`;

/** Selects from files that are missing or outdated. */
export const MISSING_FILES = sql`${JOINED} WHERE ${IS_MISSING}`;

/** Brings the files of records to the device, and keeps track of which are there. */
export class StepAttachmentFiles extends StepUserInfo {
  /** Files that have arrived, but aren't noted yet. */
  readonly #arrived: Attachment[] = [];

  /** Counts a file that is about to be transferred, in steps that report this. */
  incrementProgress(): void {}

  /**
   * Notes all files of the server, and downloads those that are missing or outdated. Some devices download files only at a tap.
   * They still get the templates of documents, and new versions of files that they already have, since these may be needed
   * where there is no signal.
   */
  async _downloadAttachmentsOptimized(this: SyncStep): Promise<void> {
    if (!(await this._getColumns("Attachment"))["ParentId"]) return; // the technician may not see the server's files
    await this._downloadAttachmentsUpsert();
    const wanted = isDownloadedOnDemand()
      ? sql`(f.downloaded <> '' OR a.ParentId IN (SELECT Id FROM SFDocTemplate))`
      : sql`true`;
    const missing = await this._query<Attachment>(
      sql`SELECT a.* FROM ${JOINED} WHERE (${IS_MISSING}) AND ${wanted} AND a.Id NOT IN (${PARTS_OF_REPORTS})`,
    );
    await inLanes(this, missing, async (attachment) => {
      await this.#fetch(attachment);
      if (this.#arrived.push(attachment) === 1) setTimeout(() => void this.#note(this.#arrived.splice(0)), NOTE_DELAY);
    });
    await this.#note(this.#arrived.splice(0));
  }

  /**
   * Notes all files of the server. A file that the device has stays where it is, even if its name has changed. If it has
   * changed at the server, its row keeps the old date until the new version has arrived: without a signal the old one is better
   * than none.
   */
  async _downloadAttachmentsUpsert(this: SyncStep): Promise<void> {
    await this._initSQLServiceRequest({
      query: sql`INSERT OR REPLACE INTO SFAttachments (Id, parent_id, created_by_id, name, description, content_type,
          content_length, last_modified_date, file_path, downloaded)
        SELECT a.Id, a.ParentId, a.CreatedById, a.Name, a.Description, a.ContentType, a.BodyLength,
          CASE WHEN f.downloaded = 'true' AND ${HAS_CHANGED} THEN f.last_modified_date ELSE a.LastModifiedDate END,
          CASE WHEN f.downloaded = 'true' THEN f.file_path
            ELSE '{DownloadDirectory}/' || ${storedFileNameSql(sql`a.Id`, sql`a.Name`)} END,
          ifnull(f.downloaded, '')
        FROM ${JOINED}`,
    });
  }

  /**
   * Downloads the given files. With `isForced`, it also downloads those that are already there, even if the device fetches
   * files only at a tap.
   */
  async _downloadAttachmentsArray(this: SyncStep, attachments: readonly Attachment[], isForced = false): Promise<void> {
    await inLanes(this, attachments, (attachment) => this._processDownloadAttachment(attachment, isForced));
  }

  async _downloadAttachments(this: SyncStep, isTemp = false): Promise<void> {
    const table = isTemp ? this._getTempTableName("Attachment") : "Attachment";
    await this._downloadAttachmentsArray(await this._getRecords<Attachment>(table));
  }

  /** Downloads one file, whether or not the device already has it. Fails with the file's id. */
  async _downloadAttachment(this: SyncStep, id: string, isTemp = false): Promise<string> {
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

  async _processDownloadAttachment(this: SyncStep, attachment: Attachment, isForced = false): Promise<void> {
    const { Id, LastModifiedDate } = attachment;
    if (!Id) return;
    const before = await this._insertUpdateAttachmentMetadata(rowOf(attachment));
    const isThere = before?.downloaded === "true" && !isOlder(before, LastModifiedDate);
    if (this.__stopped || (!isForced && (isThere || isDownloadedOnDemand()))) return;
    await this._processDownloadAttachmentFile(attachment);
  }

  /** Returns the row as it was before, or null. A file that has changed on the server has to be fetched again. */
  async _insertUpdateAttachmentMetadata(row: Partial<LocalFile> & { Id: string }): Promise<LocalFile | null> {
    const { Id, ...values } = row;
    const before = (await this._getRecord<LocalFile>("SFAttachments", Id)) ?? null;
    if (before && isOlder(before, values.last_modified_date)) values.downloaded ??= "false";
    const queryArray = [
      update("SFAttachments", values, { Id }),
      SQLSchema.getInsertUnlessQuery("SFAttachments", [row], sql`SELECT Id FROM SFAttachments`),
    ];
    await this._initSQLServiceRequest({ queryArray, doRollBack: true });
    return before;
  }

  async _processDownloadAttachmentFile(this: SyncStep, attachment: Attachment): Promise<void> {
    await this.#fetch(attachment);
    await this.#note([attachment]);
  }

  /** Notes that files have arrived, and removes those that were deleted on the device meanwhile. */
  async #note(this: SyncStep, arrived: readonly Attachment[]): Promise<void> {
    if (arrived.length === 0) return;
    const ids = { Id: arrived.map(({ Id }) => Id) };
    const notes = arrived.map((attachment) => {
      const { Id, last_modified_date, file_path } = rowOf(attachment);
      return update("SFAttachments", { last_modified_date, file_path, downloaded: "true" }, { Id });
    });
    const statements = [...notes, selectFrom("SFAttachments", ids)];
    const rows = await withFallback(this._query<LocalFile>(statements, { canFail: true }), () => undefined);
    if (!rows) return; // the next run fetches them once more
    const kept = new Set(rows.map(({ Id }) => Id));
    for (const { Id, Name } of arrived) {
      if (!kept.has(Id)) await deleteFile(this, `{DownloadDirectory}/${storedFileName(Id, Name)}`);
    }
  }

  async #fetch(this: SyncStep, { Id, ParentId, Name, BodyLength }: Attachment): Promise<void> {
    this.incrementProgress();
    const file = { sourceObject: "Attachment", recordId: Id, file: storedFileName(Id, Name) } as const;
    const isThere = await this._downloadFile(file, `${Name} (${ParentId})`, BodyLength);
    if (!isThere) throw new Error(`Attachment ${Id} of ${ParentId} could not be downloaded`);
  }

  /** Returns whether the file has arrived. Without a connection it waits for one; with a connection it tries three times. */
  async _downloadFile(this: SyncStep, file: ServerFile, label: string, length: string | number): Promise<boolean> {
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      this.__onInfo(`(HTTP) Downloading attachment: ${label} Download Attempts: ${attempt}`);
      const isStored = (await this._initNativeServiceRequest("Download", file)) !== null;
      if (isStored) return isWhole(file, Number(length));
      if (this.__stopped) return false;
      if (await this._checkConnectivity()) continue;
      await this._waitForConnection();
      attempt--;
    }
    return false;
  }
}

/**
 * A file of another length is the log-in page of a foreign network, or newer than its record. The next sync fetches it again.
 */
async function isWhole({ file }: ServerFile, length: number): Promise<boolean> {
  return !length || (await lengthOf(`{DownloadDirectory}/${file}`).catch(() => undefined)) === length;
}

/** The length of a file on the device, in bytes. */
export async function lengthOf(file: string): Promise<number | undefined> {
  const { data } = await Facade.createFileRequest().execute({ operation: "INFO", file });
  return KLOR.toObject<{ FileSizeInBytes?: number } | undefined>(data)?.FileSizeInBytes;
}

/** Downloads a few files at a time. It begins no more once the step is stopped, or once another run is waiting. */
async function inLanes(
  step: SyncStep,
  attachments: readonly Attachment[],
  download: (attachment: Attachment) => Promise<void>,
): Promise<void> {
  const process = async (attachment: Attachment) => {
    if (!step.__stopped && !step._getState("MAKES_WAY")) await download(attachment);
  };
  await step._track(
    KLOR.executeUntilDone({
      data: attachments,
      inParallelProcessCount: FILES_AT_ONCE,
      process: (attachment) => KLOR.Deferred.of(process(attachment)),
      onError: (error) => step.__logger.warning(`${STAYS} ${error}`),
    }),
  );
}

interface ServerFile {
  sourceObject: "Attachment" | "Document";
  recordId: string;
  /** Its name on the device. */
  file: string;
}

function isOlder({ last_modified_date: date }: LocalFile, than: unknown): boolean {
  return Boolean(date) && String(date) < String(than ?? "");
}

/** To save space, some devices download a file only when somebody wants to see it. */
function isDownloadedOnDemand(): boolean {
  return String(KLOR.getClient().getApplicationParameter("klor-mobile")) === "true";
}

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
