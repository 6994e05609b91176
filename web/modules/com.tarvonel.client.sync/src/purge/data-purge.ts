import { KLOR } from "#lib/utils";
import { SyncEvent } from "../syncevent.ts";
import { purgeAttachments } from "./attachments.ts";
import { purgeChecklists, purgeInstalledBase, purgeProductAttributes } from "./dependent-records.ts";
import { purgeFiles, purgeProductDocuments } from "./files.ts";
import { purgeOldRecords } from "./old-records.ts";

/**
 * Keeps the device small: what is old and no longer wanted goes, and after it what belonged to it. Work that the server
 * hasn't got stays whatever its age.
 */
export class DataPurge extends SyncEvent {
  protected override readonly __description = ["", "Purging Data"] as const;

  protected override async perform(): Promise<void> {
    if (this._getState("FAILED")) return; // nobody knows what the server still lists
    const days = await this.#readWindow();
    if (!(days > 0)) return;
    await purgeOldRecords(this, days);
    await purgeAttachments(this, days);
    await purgeFiles(this);
    await purgeProductDocuments(this);
    await purgeChecklists(this);
    purgeProductAttributes(this);
    await purgeInstalledBase(this);
  }

  /** In whole days; without a usable setting nothing is purged. */
  async #readWindow(): Promise<number> {
    const query = "SELECT value FROM MobileDeviceSettings WHERE setting_id = 'PURGE_REC_OLDER_THAN'";
    const [setting] = await this._initSQLServiceRequest<{ value: string }>({ query });
    return Math.trunc(Number(setting?.value || 0));
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("DataPurge", DataPurge);
