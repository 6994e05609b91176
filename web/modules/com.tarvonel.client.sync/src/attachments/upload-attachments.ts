import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { announceChangedFiles } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/announce-changed-files";
import {
  Facade,
  hasConnection,
  type ServiceRequestError,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { addFile } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/new-files";
import { storedFileName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/stored-file-name";
import { isRefusal } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import {
  deleteFrom,
  insertIfNotUpdated,
  selectFrom,
  update,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { standingOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/conflicts";
import { isNotice } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { translate, translateWords } from "#toolkit/core/texts";
import { FILES_AT_ONCE, type LocalFile, MISSING_FILES } from "../sync-step/attachment-files.ts";
import { takeCallbacks } from "../sync-step/callbacks.ts";
import { readConflicts, storeConflict } from "../sync-step/change-log.ts";
import { askDevice, deleteFile, runSql } from "../sync-step/device-requests.ts";
import { waitForConnection } from "../sync-step/server-requests.ts";
import { isTableInDatabase } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";
import { askAgainAfterFiles, learnFromRefusedFile } from "../upload/awaited-files.ts";
import { OutputDocuments } from "./output-documents.ts";
import { deletedOnTheirWay, notingAsTaken, ServerCopies } from "./server-copies.ts";
import { SyncAttachments } from "./sync-attachments.ts";

/** How often a file is tried while there is a connection: answers may get lost all the same. */
const ATTEMPTS = 3;

/** If several files of a record change within this time, screens are told only once. */
const NOTICE_DELAY = 500;

/** Sends the device's files, finished documents among them, and then fetches the server's. */
export class SyncAttachmentsIncremental extends SyncAttachments {
  readonly #documents = new OutputDocuments(this);
  /** The ids that the server has given to files of this run. */
  readonly #uploadedIds = new Set<string>();

  protected override async start(): Promise<void> {
    await this._uploadQuillsheets();
    await this._uploadAttachments();
    await this._submitUploadedQuillsheets();
    await super.start();
  }

  /** Makes the files of finished documents go up with the others. */
  async _uploadQuillsheets(): Promise<void> {
    return this.#documents.register();
  }

  async _submitUploadedQuillsheets(): Promise<void> {
    return this.#documents.submit();
  }

  protected override _getAttachmentCountQuery(): Sql {
    return sql`SELECT count(1) FROM ${MISSING_FILES} OR ifnull(f.last_modified_date, '') <> a.LastModifiedDate`;
  }

  /** Uploads files. Those of records that the server doesn't know yet wait for another run. */
  async _uploadAttachments(): Promise<void> {
    const onTheirWay = this._getState("UPLOADS") ?? new Set();
    await Promise.allSettled(onTheirWay); // they may be sending the same files
    const files = await runSql<LocalFile>(
      this,
      sql`SELECT f.* FROM SFAttachments f JOIN ClientSyncLog l ON l.Id = f.Id
        WHERE l.record_type = 'attachment' AND f.parent_id <> '' AND f.parent_id NOT LIKE '%local%'`,
    );
    await this.__track(
      KLOR.executeUntilDone({
        data: [...(await deletedOnTheirWay(this)), ...files],
        inParallelProcessCount: FILES_AT_ONCE,
        process: (file) => {
          const upload = this.__processUploadAttachmentRecord(file);
          onTheirWay.add(upload);
          return KLOR.Deferred.of(upload).always(() => onTheirWay.delete(upload));
        },
        onError: (error) => this.__logger.error(error),
      }),
    );
  }

  /**
   * Uploads a file, after waiting for a connection if there is none. If the server refuses the file, it stays here, and the
   * technician is told.
   */
  async __processUploadAttachmentRecord(file: LocalFile): Promise<void> {
    if (this.__stopped) return;
    this.incrementProgress();
    const copies = new ServerCopies(file, this.#uploadedIds);
    let id: string | undefined;
    let attempts = 0;
    while (!this.__stopped) {
      this.__onInfo(`(HTTP) Uploading attachment: ${file.file_path} (${file.parent_id})`);
      try {
        id ??= await copies.findUploaded();
        if (!id && (await this.#isDeleted(file))) return copies.forget();
        id ??= await this.#upload(file);
        this.#uploadedIds.add(id);
        await addFile(() => this.#takeOver(file, id!));
        copies.forget();
        return;
      } catch (error) {
        if (error instanceof Refusal) {
          await learnFromRefusedFile(this, String(file.parent_id));
          if (!(await this.#isAskedAbout(file))) await this.#report(file, refused(), waits());
          return;
        }
        if (!(await hasConnection())) await waitForConnection(this);
        else if (++attempts === ATTEMPTS) {
          if (isMissing(error) && !(await this.#isDeleted(file))) return this.#report(file, missing());
          throw error; // tried again in the next run
        }
      }
    }
  }

  /** Whether the technician has deleted the file while it waited. Its path may hold another file by now. */
  async #isDeleted({ Id }: LocalFile): Promise<boolean> {
    return (await runSql(this, selectFrom("SFAttachments", { Id }), { canFail: true })).length === 0;
  }

  /**
   * Whether the technician is being asked about the record, perhaps because somebody has deleted it. Their answer covers its
   * files, too.
   */
  async #isAskedAbout({ parent_id }: LocalFile): Promise<boolean> {
    const conflict = (await readConflicts(this, "update"))[String(parent_id)];
    return conflict?.error_type === "conflict";
  }

  async #upload({ parent_id, file_path, name }: LocalFile): Promise<string> {
    const asked = { parentId: String(parent_id), file: String(file_path), name: String(name) };
    try {
      const { data } = await this.__track(Facade.createUploadRequest().execute(asked));
      const answer = KLOR.toObject<{ id?: string; Id?: string } | string>(data);
      if (typeof answer === "string") throw new Error("A foreign network has answered");
      const { id, Id = id } = answer ?? {};
      if (!Id) throw new Refusal();
      return Id;
    } catch (error) {
      throw isRefusal((error as ServiceRequestError).response?.data) ? new Refusal() : error;
    }
  }

  /**
   * Gives the file its new id, and the path that a download would have. If there is no room for the copy, it stays where it is.
   */
  async #takeOver({ Id: localId, parent_id, file_path, name }: LocalFile, Id: string): Promise<void> {
    const ofDocument = this.#documents.rekey(localId, Id);
    const targetFile = storedFileName(Id, String(name));
    const isMoved =
      !ofDocument &&
      (await askDevice(this, "File", {
        operation: "COPY",
        file: String(file_path),
        targetPath: "{DownloadDirectory}",
        targetFile,
      })) !== null;
    const target = `{DownloadDirectory}/${targetFile}`;
    SyncData.addOpenRecordRemoteId(localId, Id); // screens still list it under its old id
    const isShown = isTableInDatabase("Attachment"); // a technician who can't see files may still add them
    const noted = await runSql(
      this,
      [
        deleteFrom("SFAttachments", { Id }), // the last data sync may have brought a row for it
        deleteFrom("ClientSyncLog", { Id, operation: "delete" }),
        update("SFAttachments", { Id, ...(isMoved && { file_path: target, downloaded: "true" }) }, { Id: localId }),
        insertIfNotUpdated("ClientSyncLog", deletionOf(Id)), // in case it was deleted here while it was on its way
        ...(isShown ? [sql`DELETE FROM Attachment WHERE Id = ${Id} AND Id NOT IN (SELECT Id FROM SFAttachments)`] : []),
        notingAsTaken(Id),
        deleteFrom("ClientSyncLog", { Id: localId }),
        deleteFrom("ClientSyncConflict", { Id: localId }),
        ...(ofDocument ?? []),
        sql`SELECT Id FROM SFAttachments WHERE Id = ${Id}`,
      ],
      { canFail: true }, // tried again
    );
    // whatever goes wrong from here on, the file is up: if it were taken over once more, it would look deleted
    await this.#letTryAgain(String(parent_id)).catch((error: unknown) => this.__logger.error(error));
    if (ofDocument) return;
    // if the technician has deleted the file meanwhile, its old path may hold another one
    if (isMoved) await deleteFile(this, noted.length > 0 ? String(file_path) : target);
    announceChange(String(parent_id));
  }

  /** Sends a refused change of the record again: perhaps the server was only missing this file. */
  async #letTryAgain(recordId: string): Promise<void> {
    const refusal = (await readConflicts(this, "update"))[recordId];
    if (!refusal || standingOf(refusal) !== "refused" || isNotice(refusal.error_message)) return;
    await askAgainAfterFiles(this, [recordId]);
  }

  async #report({ Id, parent_id, name }: LocalFile, reason: string, advice = ""): Promise<void> {
    const sentences = [`${reason} (${name})`, advice, this.#documents.isSignature(Id) ? partOfReport() : ""];
    await storeConflict(this, {
      Id,
      parent_id,
      operation: "insert",
      error_type: "error",
      error_message: sentences.filter(Boolean).join(" "),
    });
  }
}

/** Has the server make the PDFs of reports. Runs beside the sync of files, which doesn't wait for it. */
export class SyncDocumentPdfs extends SyncStep {
  protected override perform(): Promise<void> {
    return new OutputDocuments(this).makePdfs();
  }
}

/** Thrown when the server has answered, but doesn't want the file. */
class Refusal extends Error {}

function refused(): string {
  return translate("IPAD024_TAG021", "Unauthorized Access. You do not have permission to perform this action");
}

/**
 * Advice about a refused file. It doesn't suggest deleting the file: perhaps the technician has only lost access to a
 * completed record.
 */
function waits(): string {
  return translateWords("The file stays on this device, and goes up as soon as the office lets you add it.");
}

/** The log entry that has the server delete a file which is gone from the device. */
function deletionOf(Id: string): Partial<Row<"ClientSyncLog">> {
  const modified_at = DatetimeUtil.getCurrentDatetimeGMT();
  return { Id, operation: "delete", record_type: "master", parent_id: "", modified_at };
}

/**
 * Whether the file is no longer on the device: somebody has deleted it, or moved the data to a new device without the files.
 */
function isMissing(error: unknown): boolean {
  return error instanceof Error && error.message.startsWith("File Not Found");
}

function missing(): string {
  return translateWords("This file is no longer on the device. Please add it again.");
}

function partOfReport(): string {
  return translateWords("A signed report waits for this signature. Deleting it deletes the whole report.");
}

/** Tells the screens that show a record's files. */
function announceChange(recordId: string): void {
  KLOR.timer.job(`ATTACHMENTS_CHANGED_SYNC${recordId}`, NOTICE_DELAY, undefined, () => announceChangedFiles(recordId));
}

takeCallbacks(SyncAttachmentsIncremental, ["_uploadQuillsheets", "_uploadAttachments", "_submitUploadedQuillsheets"]);

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncAttachmentsIncremental", SyncAttachmentsIncremental);
api.Class("SyncDocumentPdfs", SyncDocumentPdfs);
