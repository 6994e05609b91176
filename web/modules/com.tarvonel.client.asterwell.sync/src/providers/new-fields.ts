import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { fieldsLookedAt } from "#modules/com.tarvonel.client.asterwell.offline.model/src/tree/hidden-fields";
import { notingAllDue } from "../all-due.ts";
import { newFields } from "../placement.ts";
import { copyOf, dataObjects } from "../sync-run.ts";
import { RecordNameSyncProvider } from "./record-names.ts";

/**
 * Downloads fields that the office has added or has just made visible, for all records on the device, and the names of the
 * records that they refer to.
 */
export class NewFieldsProvider extends RecordNameSyncProvider {
  protected override readonly messages = {};
  #hasCopies = false;
  /**
   * Whether whole records may be missing as well: places, customers or products that were hidden from the technician, or that
   * no visible field referred to.
   */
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
    const copies = dataObjects().map((name) => sql`DROP TABLE IF EXISTS ${sqlName(copyOf(name))}`);
    return [...super.cleanup(), ...copies, ...(this.#isMuchMissing ? [notingAllDue] : [])];
  }
}
