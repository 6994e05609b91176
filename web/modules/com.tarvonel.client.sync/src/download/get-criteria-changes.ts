/** Steps that bring other people's changes to the records that the org's criteria choose. */
import { KLOR } from "#lib/utils";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { groupByObject, readRecords } from "../sync-step/described-records.ts";
import { trySql } from "../sync-step/device-requests.ts";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import { readLastSyncTime } from "../sync-step/sync-times.ts";
import { isTableInDatabase } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";
import type { Responder } from "../upload/upload-step.ts";
import { forgetFiles } from "./forget-records.ts";
import { SyncGetAdvDownloadCriteria } from "./get-advanced-criteria.ts";
import { SyncGetDownloadCriteria } from "./get-download-criteria.ts";
import { takeAway } from "./take-deletions.ts";

/**
 * Fetches new records. `syncs.ts` leaves this step out, since the answer to an upload brings them; office modules may use it.
 */
export class SyncGetInsertDownloadCriteria extends SyncGetDownloadCriteria {
  protected override async perform(): Promise<void> {
    await this.__syncGetChosenChanges("INSERT", (requests) =>
      this._commonSyncObjectRecords(requests, "insert.incremental"),
    );
  }
}

export class SyncGetUpdateDownloadCriteria extends SyncGetDownloadCriteria implements Responder {
  protected override async perform(): Promise<void> {
    await this.__syncGetChosenChanges("UPDATE", (requests) => this.responseHandler(requests));
  }

  async responseHandler(content: unknown): Promise<void> {
    await this._commonSyncObjectRecords(content as ObjectRequest[], "update.incremental");
  }
}

/** Deletes the records that the criteria no longer choose. */
export class SyncGetDeleteDownloadCriteria extends SyncStep implements Responder {
  async responseHandler(content: unknown): Promise<void> {
    for (const { value, values } of content as ObjectRequest[]) await takeAway(this, value, values);
  }
}

/** Updates the records that the org's advanced criteria choose, and the names of files among them. */
export class SyncGetAdvDownloadCriteriaIncremental extends SyncGetAdvDownloadCriteria {
  protected override async perform(): Promise<void> {
    await this._syncGetAdvDownloadCriteria({
      lastSyncTime: await readLastSyncTime(this, "UPDATE"),
      insertHandler: (requests) => this._commonSyncObjectRecords(requests, "insert.incremental"),
      updateHandler: (requests) => this.#update(requests),
      deleteHandler: (ids) => this.#delete(ids),
    });
  }

  /**
   * Puts new names and descriptions in the list of files, which screens show. Their date stays until the file itself is
   * downloaded.
   */
  async _updateLocalAttachments(ids: string[]): Promise<void> {
    if (!isTableInDatabase("Attachment")) return; // the technician may not see the server's files
    for (const { Id, Name, Description } of await readRecords<Attachment>(this, "Attachment", ids)) {
      const values = { name: Name, description: Description };
      await trySql(this, { query: update<string>("SFAttachments", values, { Id }) });
    }
  }

  /** For steps of other modules: deletes the files among these records from the device. */
  async _removeLocalAttachments(ids: string[]): Promise<void> {
    const files = (await groupByObject(this, ids)).filter(({ value }) => value === "Attachment");
    await forgetFiles(
      this,
      files.flatMap(({ values }) => values),
    );
  }

  async #update(requests: ObjectRequest[]): Promise<void> {
    const attachments = requests.filter(({ value }) => value === "Attachment").flatMap(({ values }) => values);
    await this._commonSyncObjectRecords(requests, "update.incremental");
    await this._updateLocalAttachments(attachments);
  }

  async #delete(ids: string[]): Promise<void> {
    for (const { value, values } of await groupByObject(this, ids)) await takeAway(this, value, values);
  }
}

interface Attachment {
  Id: string;
  Name: string;
  Description: string;
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncGetAdvDownloadCriteriaIncremental", SyncGetAdvDownloadCriteriaIncremental);
api.Class("SyncGetInsertDownloadCriteria", SyncGetInsertDownloadCriteria);
api.Class("SyncGetUpdateDownloadCriteria", SyncGetUpdateDownloadCriteria);
api.Class("SyncGetDeleteDownloadCriteria", SyncGetDeleteDownloadCriteria);
