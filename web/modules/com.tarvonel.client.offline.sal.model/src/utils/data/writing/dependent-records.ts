import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { caching } from "../../cache/table-cache.ts";
import type { DescribedField } from "../../meta-data/describes.ts";
import { getTableForId } from "../../meta-data/object-maps.ts";
import { execQuery } from "../../query.ts";
import { deleteFrom, insertIfNotUpdated, update } from "../../statements.ts";
import { isLocalId } from "../../sync-data/change.ts";
import { type RecordData, storedPart } from "./column-values.ts";

/**
 * Remembers which records refer to a machine, a place or a customer that the explorer has made but not sent yet, so that
 * it has no server id.
 */

const REFERRED_OBJECTS = /Site__c|Installed_Product__c|Sub_Location__c|^Account$/;
const DISCARDED = "DISCARDED_RECORD.";

/** Selects the ids that `notingDiscarded` has written down. */
export const DISCARDED_IDS = sql`SELECT substr(key, ${DISCARDED.length + 1}) FROM ClientCache
  WHERE key LIKE ${`${DISCARDED}%`}`;

export const FORGET_DISCARDED = sql`DELETE FROM ClientCache WHERE key LIKE ${`${DISCARDED}%`}`;

/** No save waits for this, or fails because of it. */
export function updateDependentRecords(fields: readonly DescribedField[], table: string, data: RecordData): void {
  for (const { name, type, referenceTo } of fields) {
    const id = type === "reference" ? String(storedPart(data[name])) : "";
    if (!mayBeForeign(id) || !referenceTo?.some((object) => REFERRED_OBJECTS.test(object))) continue;
    const field = { parent_record_id: data.Id!, parent_field_name: name };
    const reference = { local_id: id, parent_object_name: table };
    execQuery({
      queryArray: [
        update("SyncDependentLog", reference, field),
        insertIfNotUpdated("SyncDependentLog", { ...reference, ...field }),
        ...forgettingIfOwn(id),
      ],
    });
  }
}

/**
 * Whether the object's records are also made by another application on this device: on a laptop, the explorer makes
 * them, too.
 */
export function isAlsoMadeElsewhere(objectName: string): boolean {
  return KLOR.getClient().isLaptop() && REFERRED_OBJECTS.test(objectName);
}

/**
 * The statements that note a deleted new record. Otherwise, records that still refer to it would seem to refer to one
 * that the explorer has made.
 */
export function notingDiscarded(recordId: string): Sql[] {
  const couldBeForeign = isLocalId(recordId) && isAlsoMadeElsewhere(getTableForId(recordId) ?? "");
  return couldBeForeign ? caching(DISCARDED + recordId, "true") : [];
}

/** On a laptop, the ids of the explorer's records look like those of the application's. */
function mayBeForeign(id: string): boolean {
  return id.includes("transient-") || (isLocalId(id) && KLOR.getClient().isLaptop());
}

function forgettingIfOwn(recordId: string): Sql[] {
  const own = getTableForId(recordId);
  if (!own) return [];
  return [deleteFrom("SyncDependentLog", { local_id: recordId }, sql`local_id IN (SELECT Id FROM ${sqlName(own)})`)];
}
