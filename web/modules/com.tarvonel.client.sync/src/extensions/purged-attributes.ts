/*
 * Two extensions clear out attribute records that have lost their product. One is given the ids of
 * the products; the other finds the orphans itself by looking for products missing from Product2,
 * and also removes templates that are no longer used. Both select ids first, leaving out attribute
 * records in PENDING_IDS, and then hand them to deleteRecords with the caller's step. A failed
 * purge doesn't keep either from refilling the metadata caches.
 */
import type { ExtensionParameters } from "#lib/api";
import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { refillMetadataCaches } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/metadata-caches";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteRecords } from "../sync-step/record-writes.ts";
import type { SyncStep } from "../sync-step.ts";
import { PENDING_IDS } from "../utils/pending-work.ts";
import { AbstractExtension } from "./abstract-extension.ts";

/** Deletes the attributes of installed products that are gone, and what was measured there. */
export class PurgeIBRelatedRecords extends AbstractExtension {
  override async perform(_caller: unknown, parameters?: ExtensionParameters): Promise<void> {
    const { ibRecordIds, context } = parameters as unknown as { ibRecordIds: string[]; context: SyncStep };
    logger().info(
      "deleting IB related records from SM_IB_Attributes_History Table and SM_IB_Attributes_Template_Instance Table",
    );
    const product = sqlName(KLOR.getCustomObjectName("SM_Installed_Product_Id"));
    const deleteFrom = async (name: string) => {
      const table = KLOR.getCustomObjectName(name);
      const query = sql`SELECT Id FROM ${sqlName(table)}
        WHERE ${product} IN (${ibRecordIds}) AND Id NOT IN (${PENDING_IDS})`;
      await deleteRecords(context, table, await selectIds(query, "Failed to get IB attribute template ids to purge"));
    };
    await Promise.all(
      ["SM_IB_Attributes_History", "SM_IB_Attributes_Template_Instance"].map(
        (name) => deleteFrom(name).catch(() => undefined), // the failure is in the log; the other table is still purged
      ),
    );
    logger().info("finished deleting");
    await refillMetadataCaches(this);
  }
}

/** Deletes the attributes of products that are gone, and the templates that only those have used. */
export class PurgeGrvTechnicalAttributeRelatedRecords extends AbstractExtension {
  override async perform(_caller: unknown, parameters?: ExtensionParameters): Promise<void> {
    const { syncEvent } = parameters as unknown as { syncEvent: SyncStep };
    logger().info("Start Product attribute and Attribute template Purge");
    try {
      await this._purgeProductAttributesAndTemplateRecords(syncEvent);
      logger().info("Purge Product attributes and Attribute template successfully");
    } catch (reason) {
      logger().error(`Purge Product attributes and Attribute template failed: ${reason}`);
    }
    await refillMetadataCaches(this);
  }

  async _purgeProductAttributesAndTemplateRecords(step: SyncStep): Promise<void> {
    const attributes = KLOR.getCustomObjectName("SM_Product_Attributes");
    const columnOf = (name: string) => sqlName(KLOR.getCustomObjectName(name));
    const [product, template] = [columnOf("SM_Product"), columnOf("SM_Attribute_Template_Id")];
    const [line, family] = [columnOf("SM_Product_Line"), columnOf("SM_Product_Family")];
    // IFNULL makes this false, not NULL, for a record without a product. That matters where the
    // condition is negated below: such a record then counts as one that still uses its template,
    // and so does a pending one. The outer parentheses let NOT apply to the whole condition.
    const isOrphan = sql`(IFNULL(${product}, '') <> '' AND ${product} NOT IN (SELECT Id FROM Product2)
      AND Id NOT IN (${PENDING_IDS}))`;
    // Empty templates must stay out, because a single NULL in the list of a NOT IN would keep any
    // template from being found.
    const templatesWhere = (condition: Sql) =>
      sql`SELECT ${template} FROM ${sqlName(attributes)} WHERE IFNULL(${template}, '') <> '' AND ${condition}`;
    const isForNoGroup = sql`IFNULL(${line}, '') = '' AND IFNULL(${family}, '') = ''`;

    // Both lists are read before anything is deleted, since the templates can be found only
    // through the attribute records that are about to go.
    const attributeIds = await selectIds(
      sql`SELECT Id FROM ${sqlName(attributes)} WHERE ${isOrphan}`,
      "Failed to get product attribute ids and attribute templates",
    );
    // A template goes if only orphans use it and at least one of them has neither product line nor
    // family. If an orphan and a record of a present product share template A, A stays. If two
    // orphans share template B and one has no line or family, B goes; if both have a line, it
    // stays.
    const templateIds = await selectIds(
      sql`SELECT DISTINCT ${template} AS Id FROM (${templatesWhere(isOrphan)})
        WHERE ${template} NOT IN (${templatesWhere(sql`NOT ${isOrphan}`)})
        AND ${template} IN (${templatesWhere(isForNoGroup)})`,
      "Failed to get attribute template ids to purge",
    );
    logger().info(`${templateIds.length} records to be deleted from Attribute template table`);
    logger().info(`${attributeIds.length} records to be deleted from Product attribute table`);
    const purge = async (name: string, ids: string[]) => {
      await deleteRecords(step, KLOR.getCustomObjectName(name), ids);
      logger().info(`${ids.length} Records deleted successfully from ${name} table`);
    };
    await Promise.all([purge("SM_Attributes_Template", templateIds), purge("SM_Product_Attributes", attributeIds)]);
    logger().info("finished deleting");
  }
}

async function selectIds(query: Sql, failure: string): Promise<string[]> {
  try {
    return (await execQuery<{ Id: string }>({ query })).map(({ Id }) => Id);
  } catch (reason) {
    logger().error(`${failure}: ${reason}`);
    // Thrown again so that the caller doesn't go on to delete with an incomplete list.
    throw reason;
  }
}

function logger() {
  return KLOR.getLoggingService().getLogger("KLORProcess-Checklist-EXT");
}

const extensions = KLOR.Package("com.tarvonel.client.offline.sal.model.sync.extensions");
extensions.Class("PurgeIBRelatedRecords", PurgeIBRelatedRecords);
extensions.Class("PurgeGrvTechnicalAttributeRelatedRecords", PurgeGrvTechnicalAttributeRelatedRecords);
