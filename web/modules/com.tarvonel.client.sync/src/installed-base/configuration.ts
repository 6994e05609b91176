import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { runExtension } from "../extensions/run-extension.ts";
import { runSql } from "../sync-step/device-requests.ts";
import { describeLayouts, renewDescribe } from "../sync-step/object-describes.ts";
import { addMetadata, ensureCopy, ensureObjectCopy, hasCopy, isTableInDatabase } from "../sync-step/tables.ts";
import { SyncGrvInitial } from "./sync-grv-initial.ts";

const OBJECTS = ["Account", "Product2"];
const PACKAGE_OBJECTS = ["Site", "Sub_Location", "Installed_Product"];
const ATTRIBUTE_OBJECTS = [
  "SM_IB_Attributes_History",
  "SM_Attributes_Template",
  "SM_Product_Attributes",
  "SM_IB_Attributes_Template_Instance",
];

declare module "../api.ts" {
  interface RunState {
    /** Objects of the installed base that the technician may see. */
    GRV_TABLES_DESCRIBED?: string[];
  }
}

/** Fetches how the explorer is configured for this technician. The explorer's own rows in the same table stay. */
export class GrvUserConfiguration extends SyncGrvInitial {
  protected override async perform(): Promise<void> {
    const reply = await this._initGrvHttpServiceRequest("getUserConfiguration");
    if (!reply) return;
    const isNew = !hasCopy(this, "Configuration");
    const copy = await ensureCopy(this, "Configuration");
    if (isNew && isTableInDatabase("Configuration")) {
      await runSql(this, sql`INSERT INTO ${sqlName(copy)} SELECT * FROM Configuration WHERE Type <> 'user'`);
    }
    await addMetadata(this, "Configuration", [{ Type: "user", Value: JSON.stringify(reply) }]);
  }
}

/** Makes the tables of the installed base. A new configuration leaves their records where they are. */
export class GrvObjectDescribeInitial extends SyncGrvInitial {
  protected override async perform(): Promise<void> {
    if (!this.getGrvSetting()) return this.__logger.error("GRV setting: false, nothing is described");
    const own = [...PACKAGE_OBJECTS, ...(this.getTechAttrSetting() ? ATTRIBUTE_OBJECTS : [])];
    const wanted = [...OBJECTS, ...own.map((name) => KLOR.getCustomObjectName(name))];
    const described = await Promise.all(
      wanted.map((name) => (this._isInitialSync() ? ensureObjectCopy(this, name) : renewDescribe(this, name))),
    );
    const tables = wanted.filter((_, place) => described[place]); // the technician may not see the others
    this._setState("GRV_TABLES_DESCRIBED", tables);
    await runExtension(this, "SFObjectFieldPopulateExtension", { tables, syncEvent: this });
  }
}

/**
 * Asks which list values each record type allows, unless the run has learnt that with the object. It asks only about objects
 * of the installed base: there are many others, and some have no layouts at all.
 */
export class GrvObjectDescribeForDependentPicklistBase extends SyncGrvInitial {
  protected override async perform(): Promise<void> {
    const known = this.getGrvTableName("SFObjectLayoutDescribe");
    const tables = this._getState("GRV_TABLES_DESCRIBED");
    const objects = await runSql<{ name: string }>(
      this,
      sql`SELECT DISTINCT object_api_name AS name FROM SFObjectField WHERE dependent_picklist = 'true'
        AND object_api_name NOT IN (SELECT object_name FROM ${sqlName(known)})
        ${tables ? sql`AND object_api_name IN (${tables})` : sql``}`,
    );
    for (const { name } of objects) await describeLayouts(this, name);
  }
}

export class GrvObjectDescribeForDependentPickListInitial extends GrvObjectDescribeForDependentPicklistBase {
  protected override async perform(): Promise<void> {
    if (this.getGrvSetting()) await super.perform();
  }
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("GrvUserConfiguration", GrvUserConfiguration);
api.Class("GrvObjectDescribeInitial", GrvObjectDescribeInitial);
api.Class("GrvObjectDescribeForDependentPicklistBase", GrvObjectDescribeForDependentPicklistBase);
api.Class("GrvObjectDescribeForDependentPickListInitial", GrvObjectDescribeForDependentPickListInitial);
