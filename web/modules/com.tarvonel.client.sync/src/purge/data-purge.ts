import { sql } from "#lib/utils/sql";
import { FORGET_DISCARDED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/dependent-records";
import { DRAFT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { declareSteps } from "../sync-step/declare-steps.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { SyncStep } from "../sync-step.ts";
import { inWork } from "../utils/pending-work.ts";
import { purgeAttachments, purgeUploadedFiles } from "./attachments.ts";
import { purgeChecklists, purgeInstalledBase, purgeProductAttributes } from "./dependent-records.ts";
import { purgeFiles, purgeProductDocuments } from "./files.ts";
import { purgeOldRecords } from "./old-records.ts";

const CENTURY = 36_525;
/** In days: longer than any holiday. */
const INPUT_STAYS = 60;

const PARTS: ((step: SyncStep, days: number) => Promise<void>)[] = [
  purgeOldRecords,
  purgeAttachments,
  purgeUploadedFiles,
  purgeFiles,
  purgeProductDocuments,
  purgeChecklists,
  purgeProductAttributes,
  purgeInstalledBase,
];

/**
 * Keeps the device small. It deletes a record if all of this holds (see `old-records.ts`):
 *
 * - The record hasn't changed for as many days as the office has set.
 * - The server no longer lists it for the technician. The steps before this one have asked (`ask-what-stays.ts`).
 * - The technician has no unfinished work on it, such as unsent changes, unsaved input or an open page (`utils/pending-work.ts`).
 * - No record that stays needs it, such as the order of an appointment, or the contract that covers an order.
 *
 * Files, checklists and measurements go with the records that they belong to.
 */
export class DataPurge extends SyncStep {
  protected override readonly __description = ["", "Purging Data"] as const;

  /** It then deletes less. */
  override __canMissRows = true;

  protected override async perform(): Promise<void> {
    if (this._getState("FAILED")) return; // nobody knows what the server still lists
    const days = await this.#readWindow();
    if (!(days > 0)) return;
    for (const purge of PARTS) {
      // what a part can't read, it doesn't delete. The technician may not see all objects, so that some tables don't exist
      await purge(this, days).catch((error: unknown) => this.__logger.warning(error));
    }
    await this.#purgeOldInput();
    // unfinished work may still name what was deleted
    await trySql(this, { query: sql`${FORGET_DISCARDED} AND NOT EXISTS (${inWork()})` });
  }

  /** Deletes unsaved input of pages that nobody has opened again. */
  async #purgeOldInput(): Promise<void> {
    const isOld = sql`datetime(json_extract(value, '$.writtenAt')) < datetime('now', ${`-${INPUT_STAYS} days`})`;
    await trySql(this, {
      query: sql`DELETE FROM ClientCache WHERE key LIKE ${`${DRAFT}%`} AND ${isOld}`,
    });
  }

  /** In whole days; without a usable setting nothing is purged. */
  async #readWindow(): Promise<number> {
    const query = sql`SELECT value FROM MobileDeviceSettings WHERE setting_id = 'PURGE_REC_OLDER_THAN'`;
    const [setting] = await runSql<{ value: string }>(this, query, { canFail: false });
    return Math.min(Math.trunc(Number(setting?.value || 0)), CENTURY); // 999999999 days ago would be beyond all dates
  }
}

declareSteps("syncdatapurgeapi", { DataPurge });
