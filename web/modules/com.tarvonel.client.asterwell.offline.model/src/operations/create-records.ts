/*
 * Stores a batch of new records in one write and answers with them under their new ids. Before
 * taking its turn to write, it goes from the first record's top-level machine to that machine's
 * template. Within the turn, each record is merged with the values that the template's tree of
 * nodes and its mappings give for the record's product.
 */
import { KLOR, packageName } from "#lib/utils";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { MappedField } from "../configuration/explorer-configuration.ts";
import { valuesOf } from "../configuration/mapped-values.ts";
import { readTemplates } from "../configuration/stored-configuration.ts";
import { newIdFor } from "../edits/new-ids.ts";
import { SyncData } from "../edits/sync-data.ts";
import { SavingOperation } from "../explorer-operation.ts";
import { objectOf, type StoredRecord } from "../records.ts";
import type { ProductTemplate, TemplateNode, Values } from "../requests.ts";
import { refuseDeletedPlace } from "../tree/family.ts";
import { withSite } from "../tree/parts-follow.ts";

type Name = "ASTERWELL.CREATE_RECORDS";

/**
 * Stores new records, or none if only the office may create them. A new part of a machine starts with the values that the
 * machine's template gives for its product.
 */
export class CreateRecords extends SavingOperation<Name> {
  protected override readonly failure = [];

  protected override async perform({ objectName, records }: Ask<Name>): Promise<StoredRecord[]> {
    const describe = await shareDescribe(objectName);
    if (describe["createable"] === false) return [];
    // The first record's machine supplies the template for the whole batch. If reading it fails,
    // the records are still stored, only without its values.
    const template = await templateOf(records[0]?.[packageName("Top_Level__c")]).catch(() => undefined);
    return SyncData.inTurn(async (write) => {
      // Comes before the write, so that a throw for one record leaves none of the batch stored.
      records.forEach(refuseDeletedPlace);
      // Later spreads win: a template value replaces the one asked for, and the new id replaces
      // any Id in the record.
      const created = await Promise.all(
        records.map(async (record) => ({
          ...(objectName === objectOf("IB") ? await withSite(record) : record),
          ...(template && valuesOf(mappedFields(template, record[packageName("Product__c")]), describe)),
          Id: await newIdFor(objectName),
        })),
      );
      await write(created.map((values) => ({ objectName, operation: "insert", values })));
      return created as StoredRecord[];
    });
  }
}

async function templateOf(machineId: Values[string]): Promise<ProductTemplate | undefined> {
  if (!machineId) return undefined;
  const [machine] = await readOrRetry({ query: selectFrom<string>(objectOf("IB"), { Id: machineId }) });
  const Key = machine?.[packageName("GearlensTemplate__c")] as string | null | undefined;
  if (!Key) return undefined;
  return (await readTemplates([Key]))[0];
}

function mappedFields({ template, mappings = [] }: ProductTemplate, productId: Values[string]): MappedField[] {
  const name = template && productId ? findMap(template, productId) : undefined;
  // Without the check for a name, maps that have none would match when no node was found, since
  // undefined equals undefined. Maps that share a name all contribute.
  return mappings.flatMap((map) => (name && map.name === name ? (map.mappingFields ?? []) : []));
}

/** The map named by the first node with the product, from top to bottom, that names one. */
function findMap({ product, children = [] }: TemplateNode, productId: Values[string]): string | undefined {
  // A match ends the search below this node even if it names no map; the loop of the caller then
  // tries the next sibling.
  if (product?.productId === productId) return product?.newProductValueMap;
  for (const child of children) {
    const name = findMap(child, productId);
    if (name) return name;
  }
  return undefined;
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("CreateRecords", CreateRecords);
