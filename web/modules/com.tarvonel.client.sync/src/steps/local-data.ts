import { KLOR } from "#lib/utils";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { fieldRows, SQLSchema } from "../sqlschema.ts";
import { SyncEvent } from "../syncevent.ts";
import { tellOfClosedFields } from "./closed-fields.ts";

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
      if (this.__stopped) return; // the copies are those of the next run by now
      const before = await this._getObjectDescribe(objectName);
      await this.#prepareTable(objectName, before);
      const describe = await this._ensureSObjectDescribeExists(objectName); // known from earlier in this run
      if (before?.fields && describe) await tellOfClosedFields(this, before, describe);
      const rows = fieldRows(objectName, describe, count + 1);
      await this._insertMetadata("SFObjectField", rows);
      count += rows.length;
    }
  }

  async #prepareTable(objectName: string, before: ObjectDescribe | null): Promise<void> {
    if (this._tempTableCreated(objectName)) return;
    if (this._isInitialSync()) {
      await this._ensureSObjectTempTableExists(objectName);
      return;
    }
    const seen = before?.fields && new Map(before.fields.map(({ name, type }) => [name, type]));
    const columns = (await this._getColumns(objectName)) ?? {};
    const { fields } = SQLSchema.getTableSchema(objectName);
    // a field that was hidden for a while has its column still, but lacks what has come meanwhile; one of another type holds
    // what it no longer means; and a column of numbers has made 12 of "0012"
    const isCurrent = (field: string) =>
      columns[field] === fields[field]!.type && (!seen || field === "Id" || seen.get(field) === fields[field]!.sftype);
    const outdated = Object.keys(fields).filter((field) => !isCurrent(field));
    if (outdated.length === 0) return;
    await this._upgradeSchemaTable(objectName, outdated);
    if (Object.keys(columns).length > 0) await this.#fetchNewFields(objectName);
  }

  /** An upload may send whole records: a field that was empty here alone would then be emptied on the server. */
  async #fetchNewFields(objectName: string): Promise<void> {
    const rows = await this._initSQLServiceRequest<{ Id: string }>({ query: `SELECT Id FROM ${sqlName(objectName)}` });
    const values = rows.map(({ Id }) => Id).filter((id) => !isLocalId(id));
    await this._commonSyncObjectRecords([{ value: objectName, values }], "update");
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncLocalData", SyncLocalData);
