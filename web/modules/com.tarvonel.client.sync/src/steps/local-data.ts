import { KLOR } from "#lib/utils";
import { SQLSchema } from "../sqlschema.ts";
import { SyncEvent } from "../syncevent.ts";
import { fieldRows } from "./object-fields.ts";

/** Makes the device's tables agree with what the server now says of its objects: a new field becomes a new column. */
export class SyncLocalData extends SyncEvent {
  protected override readonly __description = ["IPAD012_TAG046", "Downloading records"] as const;

  protected override async perform(): Promise<void> {
    if (!this._tempTableCreated("SFObjectDescribe")) return; // the run has described nothing
    const objectNames: string[] = [];
    await this._forEachSFObjectDescribe(async (name) => {
      objectNames.push(name);
    }, true);
    await this._ensureTempTableExists("SFObjectLayoutDescribe"); // also where no object has layouts any more
    await this._ensureTempTableIsEmpty("SFObjectField");
    let count = 0;
    for (const objectName of objectNames) {
      await this.#prepareTable(objectName);
      const describe = await this._ensureSObjectDescribeExists(objectName); // known from earlier in this run
      const rows = fieldRows(objectName, describe, count + 1);
      await this._insertMetadata("SFObjectField", rows);
      count += rows.length;
    }
  }

  async #prepareTable(objectName: string): Promise<void> {
    if (this._tempTableCreated(objectName)) return;
    if (this._isInitialSync()) {
      await this._ensureSObjectTempTableExists(objectName);
      return;
    }
    const columns = new Set(await this._getColumns(objectName));
    const { fields } = SQLSchema.getTableSchema(objectName);
    if (Object.keys(fields).some((field) => !columns.has(field))) await this._upgradeSchemaTable(objectName);
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncLocalData", SyncLocalData);
