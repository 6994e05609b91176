import { KLOR } from "#lib/utils";
import type { Operation } from "../syncevent/change-log.ts";
import { forgetFiles, settle } from "./forget-records.ts";
import { type Responder, SyncDataEvent } from "./sync-data-event.ts";

/** What the server says of each object, and its refusals: by their text the ids that they concern. */
type Answer = Record<string, { Sucess?: string | string[] }> & { ERROR?: unknown };

/** Tells the server what the technician has deleted. */
export class SyncPutDelete extends SyncDataEvent implements Responder {
  readonly #objects = new Set<string>();

  protected override async perform(): Promise<void> {
    await this.#restoreUnwanted();
    await this._getSyncRecordsByObjectOrder("delete" satisfies Operation, async (objectName, records) => {
      if (!objectName) return;
      const fields = { key: "Fields", valueMap: Object.keys(records).map((value) => ({ value })) };
      const valueMap = [{ key: "Object_Name", value: objectName, valueMap: [fields] }];
      this.#objects.add(objectName);
      this.setStateForSyncRequest("PUT_DELETE", this._uploadRequest("PUT_DELETE", valueMap), this);
    });
  }

  async responseHandler(content: unknown): Promise<void> {
    if (this.#objects.size === 0) return;
    const answer = this._serviceDataToObject(content) as Answer;
    for (const objectName of this.#objects) {
      const ids = [answer[objectName]?.Sucess ?? []].flat();
      if (ids.length === 0) continue;
      await this._deleteRecord(objectName, ids);
      if (objectName === "Attachment") await forgetFiles(this, ids);
      else await this._deleteRecentItems(ids);
      await settle(this, ids, true);
    }
    await this._handleServerErrors(answer.ERROR, "delete");
  }

  /** Where the server has refused a deletion, the technician may have decided that the record shall stay. */
  async #restoreUnwanted(): Promise<void> {
    const conflicts = Object.values(await this._getSyncConflicts("delete"));
    const unwanted = conflicts.filter(({ override_flag }) => override_flag === "SERVER_OVERRIDE").map(({ Id }) => Id);
    await this._takeServerVersions(unwanted);
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncPutDelete", SyncPutDelete);
