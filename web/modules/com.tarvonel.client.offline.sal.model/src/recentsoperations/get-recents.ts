/*
 * Builds two lists of recent records for each object from the RecentItems table: one of all
 * records, one of the created ones. The stored rows supply only ids, order and types; names are
 * read afresh from each object's own table, and a record found in none of them is dropped. Ids are
 * translated to their current form on both sides, so that rows and names meet under the same key.
 * The order of the first query carries through to the end, where the lists are cut.
 */
import { KLOR, withFallback } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { readCustomers } from "../dpxeventdeliveryoperations/related-records.ts";
import type { Row } from "../tables.ts";
import { getNameField } from "../utils/meta-data/object-maps.ts";
import { execQuery, logger } from "../utils/query.ts";
import { allIdsOf, currentIdOf } from "../utils/sync-data/open-records.ts";
import { MOST } from "./add-recents.ts";
import type { RecentItem, RecentObject, RecentRecords } from "./requests.ts";

type StoredItem = Row<"RecentItems"> & { label: string | null };

interface NamedItem extends RecentItem {
  ObjectName: string;
  label: string | null;
}

/** Returns the recently opened or created records that are still on the device and that the technician may see. */
export class GetRecents extends Operation<"RECENTS.GET_RECENTS"> {
  protected override async perform(): Promise<RecentRecords> {
    const stored = await execQuery<StoredItem>({
      query: sql`SELECT RecentItems.*, label FROM RecentItems
        JOIN SFObjectDescribe ON object_name = ObjectName ORDER BY LastAccessed DESC, RecentItems.rowid DESC`,
    });
    const names = await readNames(stored);
    // An empty name means that the record exists but has none; only for these are customers read.
    const customers = await readCustomers([...names.keys()].filter((id) => !names.get(id)));
    const items = stored.flatMap((item): NamedItem[] => {
      const RecordId = currentIdOf(item.RecordId);
      const NameField = names.get(RecordId);
      const Type = item.Type as RecentItem["Type"];
      // Compares with undefined, since a record with the name "" must stay.
      return NameField === undefined ? [] : [{ ...item, RecordId, NameField, customer: customers.get(RecordId), Type }];
    });
    // Filters before the cut: a created record older than 25 others of its object is missing from
    // the first list but still appears in the second.
    return { allRecords: byObject(items), createdRecords: byObject(items.filter(({ Type }) => Type === "CREATE")) };
  }

  protected override recover(): RecentRecords {
    return { allRecords: {}, createdRecords: {} };
  }
}

/** Reads the names of the records, by id. Records that are gone have no entry. */
async function readNames(items: StoredItem[]): Promise<Map<string, string>> {
  // other modules may have stored a wrong name field, or none: that must not hide the other records
  const fields = new Map(items.map((item) => [`${item.ObjectName}.${item.NameField}`, item]));
  // One query for each pair of object and name field: three items of "A.Name" and one of "A.Title"
  // take two.
  const found = await Promise.all(
    Array.from(fields.values(), ({ ObjectName, NameField }) => {
      const own = items.filter((item) => item.ObjectName === ObjectName && item.NameField === NameField);
      const ids = own.flatMap(({ RecordId }) => allIdsOf(RecordId));
      return readNamesIn(ObjectName, NameField || getNameField(ObjectName), ids);
    }),
  );
  return new Map(found.flat().map(({ Id, name }) => [currentIdOf(Id), name ?? ""]));
}

/** If the org has removed the object, its records are left out. */
function readNamesIn(objectName: string, nameField: string, ids: string[]) {
  const query = sql`SELECT Id, ${sqlName(nameField)} AS name FROM ${sqlName(objectName)} WHERE Id IN (${ids})`;
  // Caught for each query, because one rejection would make `Promise.all` lose the names of all
  // objects.
  return withFallback(execQuery<{ Id: string; name: string | null }>({ query }), (reason) => {
    logger().warning(`Recent items of ${objectName} are left out: ${reason}`);
    return [];
  });
}

function byObject(items: NamedItem[]): Record<string, RecentObject> {
  const objects: Record<string, RecentObject> = {};
  for (const { ObjectName, label, RecordId, Type, LastAccessed, NameField, customer } of items) {
    objects[ObjectName] ??= { label, data: [] };
    const { data } = objects[ObjectName];
    // Items arrive newest first, so the 26th and later ones of an object are the oldest.
    if (data.length < MOST) data.push({ RecordId, Type, LastAccessed, NameField, customer });
  }
  return objects;
}

KLOR.Package("com.tarvonel.client.offline.sal.model.recents.operations").Class("GetRecents", GetRecents);
