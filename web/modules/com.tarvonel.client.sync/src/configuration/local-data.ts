import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { UNSENT_IDS_OF_APPLICATION } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/unsent-work";
import { fieldRows, SQLSchema } from "../sqlschema.ts";
import { tellOfClosedFields } from "../sync-step/closed-fields.ts";
import { readIds } from "../sync-step/described-records.ts";
import { runSql } from "../sync-step/device-requests.ts";
import { HIDDEN, readDescribe, renewDescribe } from "../sync-step/object-describes.ts";
import {
  addMetadata,
  columnsOf,
  copyOf,
  describedObjects,
  ensureCopy,
  ensureEmptyCopy,
  ensureObjectCopy,
  hasCopy,
  renewColumns,
} from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";

/** Makes the device's tables agree with what the server now says of its objects: a new field becomes a new column. */
export class SyncLocalData extends SyncStep {
  protected override readonly __description = ["IPAD012_TAG046", "Downloading records"] as const;

  protected override async perform(): Promise<void> {
    if (!hasCopy(this, "SFObjectDescribe")) return; // the run has described nothing
    const objectNames = await describedObjects(this, true);
    const hidden = this._isInitialSync() ? [] : await this.#keepNeededDescribes();
    await ensureCopy(this, "SFObjectLayoutDescribe"); // even if no object has layouts any more
    await ensureEmptyCopy(this, "SFObjectField");
    let count = 0;
    for (const objectName of [...objectNames, ...hidden]) {
      if (this.__stopped) return; // the temporary tables may already belong to the next run
      const before = await readDescribe(this, objectName);
      const isHidden = hidden.includes(objectName);
      if (!isHidden) await this.#prepareTable(objectName, before);
      // this run has already fetched it
      const describe = isHidden ? before : await renewDescribe(this, objectName);
      if (before?.fields && describe) await tellOfClosedFields(this, before, describe);
      const rows = fieldRows(objectName, describe, count + 1);
      await addMetadata(this, "SFObjectField", rows);
      count += rows.length;
    }
  }

  /**
   * Keeps the describes of objects that the office has hidden if work on their records still waits for upload. Without them
   * that work would neither go up nor be refused, and nobody would hear of it. Returns the names of these objects.
   */
  async #keepNeededDescribes(): Promise<string[]> {
    const copy = copyOf("SFObjectDescribe");
    const columns = sql`object_name, key_prefix, label, object_describe`;
    const statements = [
      sql`INSERT INTO ${sqlName(copy)} (${columns})
        SELECT object_name, key_prefix, label, json_set(object_describe, ${`$.${HIDDEN}`}, 1)
        FROM SFObjectDescribe WHERE object_name NOT IN (SELECT object_name FROM ${sqlName(copy)}) AND key_prefix COLLATE BINARY IN
        (SELECT substr(Id, 1, 3) FROM (${UNSENT_IDS_OF_APPLICATION} UNION SELECT Id FROM ClientSyncConflict))`,
      sql`SELECT object_name FROM ${sqlName(copy)} WHERE object_describe ->> ${HIDDEN}`,
    ];
    const rows = await runSql<{ object_name: string }>(this, statements);
    return rows.map(({ object_name }) => object_name);
  }

  async #prepareTable(objectName: string, before: ObjectDescribe | null): Promise<void> {
    if (hasCopy(this, objectName)) return;
    if (this._isInitialSync()) {
      await ensureObjectCopy(this, objectName);
      return;
    }
    const seen = before?.fields && new Map(before.fields.map(({ name, type }) => [name, type]));
    const columns = await columnsOf(this, objectName);
    const { fields } = SQLSchema.getTableSchema(objectName);
    // a field that was hidden for a while still has its column, but lacks the values that arrived meanwhile. A field whose type
    // has changed holds values of the old type: a column of numbers has turned "0012" into 12
    const isCurrent = (field: string) =>
      columns[field] === fields[field]!.type && (!seen || field === "Id" || seen.get(field) === fields[field]!.sftype);
    const outdated = Object.keys(fields).filter((field) => !isCurrent(field));
    if (outdated.length === 0) return;
    await renewColumns(this, objectName, outdated);
    if (Object.keys(columns).length > 0) await this.#fetchNewFields(objectName);
  }

  /** An upload may send whole records: a field that is empty only here would then be emptied on the server. */
  async #fetchNewFields(objectName: string): Promise<void> {
    const ids = await readIds(this, sql`SELECT Id FROM ${sqlName(objectName)}`);
    const values = ids.filter((id) => !isLocalId(id));
    await this._commonSyncObjectRecords([{ value: objectName, values }], "update");
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncLocalData", SyncLocalData);
