import { KLOR, withFallback } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { purgeFiles } from "../purge/files.ts";
import { type Attachment, downloadFile, downloadFiles, downloadMissingFiles } from "../sync-step/attachment-files.ts";
import { describeOf } from "../sync-step/described-records.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { writeLastingCache } from "../sync-step/sync-times.ts";
import { columnsOf, copyOf, hasCopy } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";
import { IS_LOCAL } from "../utils/pending-work.ts";

/** The cache key of the ids of pictures that the configuration sync could not fetch. */
const MISSING_PICTURES = "MISSING_PICTURES";

interface Picture {
  Id: string;
  DeveloperName: string;
  Type: string;
  BodyLength: string;
}

/** Transfers files, and reports its progress. */
export class SyncAttachments extends SyncStep {
  #totalCount = 0;
  #currentStep = 0;
  #label = "Attachments";

  protected override async perform(): Promise<void> {
    const describe = await describeOf(this, "Attachment");
    this.#label = (describe?.["labelPlural"] as string | undefined) || this.#label;
    await this._afterObjectDescribe();
    await this.getTotalCount();
    await this.start();
  }

  /** Subclasses do here what has to happen before the files are counted. */
  protected async _afterObjectDescribe(): Promise<void> {}

  protected async start(): Promise<void> {
    await downloadMissingFiles(this);
    const missing = await Cache.readObjectFromDBCache<string[] | null>(MISSING_PICTURES);
    if (missing?.length) await this.__downloadPictures("Document", sql`Id IN (${missing})`);
  }

  /** Downloads the pictures of documents. Those that fail are asked for again with the next files. */
  protected async __downloadPictures(table: string, where = sql`true`): Promise<void> {
    const isVisible = (await columnsOf(this, table))["Id"];
    const query = sql`SELECT * FROM ${sqlName(table)} WHERE ${where}`;
    const pictures = isVisible ? await runSql<Picture>(this, query) : [];
    if (this._getState("FAILED")) return; // the device keeps its old documents, and the same pictures are still missing
    const missing: string[] = [];
    for (const { Id, DeveloperName, Type, BodyLength } of pictures) {
      const file = `${Id}_${DeveloperName}.${Type}`;
      const asked = { sourceObject: "Document", recordId: Id, file } as const;
      const isThere = !this.__stopped && (await downloadFile(this, asked, file, BodyLength));
      if (!isThere) missing.push(Id);
    }
    await writeLastingCache(this, MISSING_PICTURES, JSON.stringify(missing));
  }

  /** The number of files and documents to transfer. */
  async getTotalCount(callback?: (total: number) => void): Promise<number> {
    if (this.#totalCount === 0) {
      const counts = await Promise.all([
        this.#count(this._getAttachmentCountQuery(), 0), // the technician may not see the server's files
        this.#count(sql`SELECT count(1) FROM SFAttachments WHERE ${IS_LOCAL} AND parent_id NOT LIKE '%local%'`),
        this.#count(sql`SELECT count(1) FROM QuillsheetHTML`),
        this.#count(sql`SELECT json_array_length(value) FROM ClientCache WHERE key = ${MISSING_PICTURES}`),
      ]);
      this.#totalCount = counts.reduce((sum, count) => sum + count, 0);
    }
    callback?.(this.#totalCount);
    return this.#totalCount;
  }

  protected _getAttachmentCountQuery(): Sql {
    return sql`SELECT count(1) FROM Attachment`;
  }

  override incrementProgress(): void {
    this.#currentStep++;
    this.__onProgress({ currentStep: this.#currentStep, totalCount: this.#totalCount, description: this.#label });
  }

  /** If what waits for upload can't be counted, there may be something. */
  async #count(query: Sql, ifUnknown = 1): Promise<number> {
    const [row = {}] = await withFallback(runSql(this, query, { canFail: true }), () => [{ count: ifUnknown }]);
    return Number(Object.values(row)[0]) || 0;
  }
}

/**
 * Replaces all files after a first sync: the device may have belonged to somebody else. Files that wait for upload stay, and
 * so do the templates that the sync has just brought, since documents need them while the other files come.
 */
export class SyncAttachmentsInitial extends SyncAttachments {
  protected override async _afterObjectDescribe(): Promise<void> {
    await trySql(this, {
      query: sql`DELETE FROM SFAttachments WHERE Id NOT IN (SELECT Id FROM ClientSyncLog WHERE record_type = 'attachment')
        AND Id NOT IN (SELECT Id FROM ClientSuccSyncLog WHERE record_type = 'attachment')
        AND parent_id NOT IN (SELECT Id FROM SFDocTemplate)`,
    });
    // a reset promises to delete everything, and signatures are stored as pictures. If something can't be read, all files stay
    await purgeFiles(this).catch((error: unknown) => this.__logger.warning(error));
  }
}

/** Fetches what output documents are made of: their templates, and the pictures in them. */
export class SyncAttachmentsConfig extends SyncAttachments {
  protected override async perform(): Promise<void> {
    const tableOf = (name: string) => (hasCopy(this, name) ? copyOf(name) : name);
    if ((await columnsOf(this, tableOf("Attachment")))["ParentId"]) {
      await this.#fetchTemplates(sqlName(tableOf("Attachment")), sqlName(tableOf("SFDocTemplate")));
    }
    await this.__downloadPictures(tableOf("Document"));
  }

  async #fetchTemplates(attachments: Sql, templates: Sql): Promise<void> {
    const files = await runSql<Attachment>(
      this,
      sql`SELECT * FROM ${attachments} WHERE ParentId IN (SELECT Id FROM ${templates}) ORDER BY LastModifiedDate`,
    );
    const latest = new Map(files.map((file) => [file.ParentId, file]));
    await downloadFiles(this, [...latest.values()], true);
    // a replaced template is deleted only once the new one has arrived
    await trySql(this, {
      query: sql`DELETE FROM SFAttachments WHERE parent_id IN (SELECT Id FROM ${templates})
        AND Id NOT IN (SELECT Id FROM ${attachments})
        AND parent_id NOT IN (SELECT parent_id FROM SFAttachments WHERE ifnull(downloaded, '') <> 'true'
          AND Id IN (SELECT Id FROM ${attachments}))`,
    });
  }
}

/** Does nothing. Groups may name this step, but the sync manager itself downloads a file when the technician taps it. */
export class SyncAttachmentDownloadOnDemand extends SyncStep {}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncAttachments", SyncAttachments);
api.Class("SyncAttachmentsInitial", SyncAttachmentsInitial);
api.Class("SyncAttachmentsConfig", SyncAttachmentsConfig);
api.Class("SyncAttachmentDownloadOnDemand", SyncAttachmentDownloadOnDemand);
