import { KLOR } from "#lib/utils";
import { IS_LOCAL } from "../purge/pending-work.ts";
import type { Attachment } from "../syncevent/attachment-files.ts";
import { SyncEvent } from "../syncevent.ts";

/** Carries files, and says how far it has come. */
export class SyncAttachments extends SyncEvent {
  #totalCount = 0;
  #currentStep = 0;
  #label = "Attachments";

  protected override async perform(): Promise<void> {
    const describe = await this._describeObjectByName("Attachment");
    this.#label = (describe?.["labelPlural"] as string | undefined) || this.#label;
    await this._afterObjectDescribe();
    await this.getTotalCount();
    await this.start();
  }

  /** What has to happen before the files are counted. */
  protected async _afterObjectDescribe(): Promise<void> {}

  protected async start(): Promise<void> {
    await this._downloadAttachmentsOptimized();
  }

  /** Files and documents that are to be carried. */
  async getTotalCount(callback?: (total: number) => void): Promise<number> {
    if (this.#totalCount === 0) {
      const counts = await Promise.all([
        this.#count(this._getAttachmentCountQuery()),
        this.#count(`SELECT count(1) FROM SFAttachments WHERE Id NOT IN (SELECT Id FROM Attachment)
          AND ${IS_LOCAL} AND parent_id NOT LIKE '%local%'`),
        this.#count("SELECT count(1) FROM QuillsheetHTML"),
      ]);
      this.#totalCount = counts.reduce((sum, count) => sum + count, 0);
    }
    callback?.(this.#totalCount);
    return this.#totalCount;
  }

  protected _getAttachmentCountQuery(): string {
    return "SELECT count(1) FROM Attachment";
  }

  override incrementProgress(): void {
    this.#currentStep++;
    this.__onProgress({ currentStep: this.#currentStep, totalCount: this.#totalCount, description: this.#label });
  }

  async #count(query: string): Promise<number> {
    const [row = {}] = await this._initSQLServiceRequest({ query });
    return Number(Object.values(row)[0]) || 0;
  }
}

/** After a first sync nothing of an earlier technician's files counts, but what waits for upload stays. */
export class SyncAttachmentsInitial extends SyncAttachments {
  protected override async _afterObjectDescribe(): Promise<void> {
    await this._initSQLServiceRequest({
      query: `DELETE FROM SFAttachments WHERE Id NOT IN (SELECT Id FROM ClientSyncLog WHERE record_type = 'attachment')
        AND Id NOT IN (SELECT Id FROM ClientSuccSyncLog WHERE record_type = 'attachment')`,
    });
  }
}

/** Fetches what output documents are made of: their templates, and the pictures in them. */
export class SyncAttachmentsConfig extends SyncAttachments {
  protected override async perform(): Promise<void> {
    const [attachments, templates, documents] = ["Attachment", "SFDocTemplate", "Document"].map((table) =>
      this._tempTableCreated(table) ? this._getTempTableName(table) : table,
    );
    const files = await this._initSQLServiceRequest<Attachment>({
      query: `SELECT * FROM ${attachments} WHERE ParentId IN (SELECT Id FROM ${templates}) ORDER BY LastModifiedDate`,
    });
    const latest = new Map(files.map((file) => [file.ParentId, file]));
    await this._downloadAttachmentsArray([...latest.values()], true);
    await this.#downloadDocuments(documents!);
  }

  async #downloadDocuments(table: string): Promise<void> {
    const documents = await this._initSQLServiceRequest<{ Id: string; DeveloperName: string; Type: string }>({
      query: `SELECT Id, DeveloperName, Type FROM ${table}`,
    });
    for (const { Id, DeveloperName, Type } of documents) {
      const file = `${Id}_${DeveloperName}.${Type}`;
      await this._downloadFile({ sourceObject: "Document", recordId: Id, file }, file);
    }
  }
}

/** Downloads at a tap are the manager's; a group that names this step has nothing to do. */
export class SyncAttachmentDownloadOnDemand extends SyncEvent {}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncAttachments", SyncAttachments);
api.Class("SyncAttachmentsInitial", SyncAttachmentsInitial);
api.Class("SyncAttachmentsConfig", SyncAttachmentsConfig);
api.Class("SyncAttachmentDownloadOnDemand", SyncAttachmentDownloadOnDemand);
