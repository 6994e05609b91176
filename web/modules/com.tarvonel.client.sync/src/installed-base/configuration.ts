import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { runSql } from "../sync-step/device-requests.ts";
import { describeLayouts } from "../sync-step/object-describes.ts";
import { addMetadata, ensureCopy, hasCopy, isTableInDatabase } from "../sync-step/tables.ts";
import { SyncGrvInitial } from "./sync-grv-initial.ts";

const OBJECTS = ["Account", "Product2"];
const PACKAGE_OBJECTS = ["Site", "Sub_Location", "Installed_Product"];
const ATTRIBUTE_OBJECTS = [
  "SM_IB_Attributes_History",
  "SM_Attributes_Template",
  "SM_Product_Attributes",
  "SM_IB_Attributes_Template_Instance",
];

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

/** Makes the tables of the installed base. */
export class GrvObjectDescribeInitial extends SyncGrvInitial {
  protected override async perform(): Promise<void> {
    if (!this.getGrvSetting()) return this.__logger.error("GRV setting: false, nothing is described");
    const own = [...PACKAGE_OBJECTS, ...(this.getTechAttrSetting() ? ATTRIBUTE_OBJECTS : [])];
    await this.__describeObjects([...OBJECTS, ...own.map((name) => KLOR.getCustomObjectName(name))]);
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
