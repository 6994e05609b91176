import type { ExtensionParameters } from "#lib/api";
import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { refillMetadataCaches } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/metadata-caches";
import { execQuery, logger } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { PENDING_IDS } from "../purge/pending-work.ts";
import type { SyncEvent } from "../syncevent.ts";
import { AbstractExtension } from "./abstract-extension.ts";

/** Deletes what was measured and planned on installed products that are gone. */
export class PurgeIBRelatedRecords extends AbstractExtension {
  override async perform(_caller: unknown, parameters?: ExtensionParameters): Promise<void> {
    const { ibRecordIds, context } = parameters as unknown as { ibRecordIds: string[]; context: SyncEvent };
    const product = sqlName(KLOR.getCustomObjectName("SM_Installed_Product_Id"));
    const deleteFrom = async (name: string) => {
      const table = KLOR.getCustomObjectName(name);
      const where = `${product} IN (${sqlLiteral(ibRecordIds)}) AND Id NOT IN (${PENDING_IDS})`;
      await context._deleteRecord(table, await selectIds(`SELECT Id FROM ${sqlName(table)} WHERE ${where}`));
    };
    await Promise.all(
      ["SM_IB_Attributes_History", "SM_IB_Attributes_Template_Instance"].map((name) =>
        deleteFrom(name).catch((reason) =>
          logger().error(`Failed to get IB attribute template ids to purge: ${reason}`),
        ),
      ),
    );
    await refillMetadataCaches(this);
  }
}

/** Deletes the attributes of products that are gone, and the templates that only those have used. */
export class PurgeGrvTechnicalAttributeRelatedRecords extends AbstractExtension {
  override async perform(_caller: unknown, parameters?: ExtensionParameters): Promise<void> {
    const { syncEvent } = parameters as unknown as { syncEvent: SyncEvent };
    try {
      await this._purgeProductAttributesAndTemplateRecords(syncEvent);
    } catch (reason) {
      logger().error(`Purge Product attributes and Attribute template failed: ${reason}`);
    }
    await refillMetadataCaches(this);
  }

  async _purgeProductAttributesAndTemplateRecords(step: SyncEvent): Promise<void> {
    const attributes = KLOR.getCustomObjectName("SM_Product_Attributes");
    const [product, template, line, family] = [
      "SM_Product",
      "SM_Attribute_Template_Id",
      "SM_Product_Line",
      "SM_Product_Family",
    ].map((name) => sqlName(KLOR.getCustomObjectName(name)));
    const isOrphan = `(IFNULL(${product}, '') <> '' AND ${product} NOT IN (SELECT Id FROM Product2)
      AND Id NOT IN (${PENDING_IDS}))`;
    const templatesWhere = (condition: string) =>
      `SELECT ${template} FROM ${sqlName(attributes)} WHERE IFNULL(${template}, '') <> '' AND ${condition}`;
    const isForNoGroup = `IFNULL(${line}, '') = '' AND IFNULL(${family}, '') = ''`;

    const attributeIds = await selectIds(`SELECT Id FROM ${sqlName(attributes)} WHERE ${isOrphan}`);
    const templateIds = await selectIds(
      `SELECT DISTINCT ${template} AS Id FROM (${templatesWhere(isOrphan)})
        WHERE ${template} NOT IN (${templatesWhere(`NOT ${isOrphan}`)})
        AND ${template} IN (${templatesWhere(isForNoGroup)})`,
    );
    await Promise.all([
      step._deleteRecord(KLOR.getCustomObjectName("SM_Attributes_Template"), templateIds),
      step._deleteRecord(attributes, attributeIds),
    ]);
    logger().info(`Purged ${attributeIds.length} product attributes and ${templateIds.length} attribute templates`);
  }
}

async function selectIds(query: string): Promise<string[]> {
  return (await execQuery<{ Id: string }>({ query })).map(({ Id }) => Id);
}

const extensions = KLOR.Package("com.tarvonel.client.offline.sal.model.sync.extensions");
extensions.Class("PurgeIBRelatedRecords", PurgeIBRelatedRecords);
extensions.Class("PurgeGrvTechnicalAttributeRelatedRecords", PurgeGrvTechnicalAttributeRelatedRecords);
