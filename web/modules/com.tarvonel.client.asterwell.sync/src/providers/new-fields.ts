import type { Sql } from "#lib/utils/sql-literal";
import { fieldsLookedAt } from "#modules/com.tarvonel.client.asterwell.offline.model/src/tree/hidden-fields";
import { notingAllDue } from "../all-due.ts";
import { newFields } from "../placement.ts";
import { copyOf, dataObjects } from "../sync-run.ts";
import { RecordNameSyncProvider } from "./record-names.ts";

/**
 * Fetches the fields that the office has added or shows from now on, for all records of the device, and the names of what
 * they refer to.
 */
export class NewFieldsProvider extends RecordNameSyncProvider {
  protected override readonly messages = {};
  #hasCopies = false;
  /** Nobody has fetched the places, customers or products that the technician could not see, or to which nothing led. */
  #isMuchMissing = false;

  protected override async perform(): Promise<void> {
    for (const objectName of dataObjects()) {
      const news = await newFields(this.sync, objectName);
      if (news.length === 0) continue;
      this.#isMuchMissing ||= fieldsLookedAt(objectName).some(({ name }) => news.includes(name));
      if (!this.#hasCopies) await this.sync.createCopies();
      this.#hasCopies = true;
      await this.downloadByIds(objectName, await this.readStoredIds(objectName));
    }
    if (this.#hasCopies) await super.perform();
  }

  override cleanup(): Sql[] {
    if (!this.#hasCopies) return [];
    const copies = dataObjects().map((name) => `DROP TABLE IF EXISTS ${copyOf(name)}`);
    return [...super.cleanup(), ...copies, ...(this.#isMuchMissing ? [notingAllDue] : [])];
  }
}
