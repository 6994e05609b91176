import { addedColumns } from "../placement.ts";
import { copyOf, dataObjects } from "../sync-run.ts";
import { RecordNameSyncProvider } from "./record-names.ts";

/** What stands in fields that the office has added, for the records that the device has; and the names of what they refer to. */
export class NewFieldsProvider extends RecordNameSyncProvider {
  protected override readonly messages = {};
  #hasCopies = false;

  protected override async perform(): Promise<void> {
    for (const objectName of dataObjects()) {
      if ((await addedColumns(objectName)).length === 0) continue;
      if (!this.#hasCopies) await this.sync.createCopies();
      this.#hasCopies = true;
      await this.downloadByIds(objectName, await this.readStoredIds(objectName));
    }
    if (this.#hasCopies) await super.perform();
  }

  override cleanup(): string[] {
    return this.#hasCopies ? [...super.cleanup(), ...dataObjects().map((name) => `DROP TABLE ${copyOf(name)}`)] : [];
  }
}
