/*
 * Fills the table of record names from two sources: names asked from the org for referenced
 * records that aren't stored, and names copied from the device's own tables. The ids come from the
 * references that the run has gathered, so perform has to follow the downloads that gather them.
 * The results wait in a field until cleanup turns them into statements. NewFieldsProvider reuses
 * both steps through super.
 */
import { KLOR } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { SQLSchema } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { getNameField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { NAMES } from "../own-tables.ts";
import { copyOf, dataObjects } from "../sync-run.ts";
import { SyncProvider, sayingOf } from "./sync-provider.ts";

type NamedRecord = Record<"Id" | "Name", string>;

/** Downloads the names of records that downloaded ones refer to, but that aren't downloaded themselves. */
export class RecordNameSyncProvider extends SyncProvider {
  protected readonly messages = sayingOf("Record Name");

  /**
   * Filled by perform and read by cleanup. It stays empty on a purge.
   */
  #names: NamedRecord[] = [];

  protected async perform(): Promise<void> {
    if (this.sync.type === "purge") return; // a purge downloads nothing new
    const referenced = Object.entries(this.sync.state.referenced);
    this.#names = (await Promise.all(referenced.map(([objectName, ids]) => this.#namesOf(objectName, ids)))).flat();
  }

  /** Screens look up the names of all references in one table, so it also gets the names of records that the device has. */
  override cleanup(): Sql[] {
    // A purge adds no names here either, as its copies needn't hold any: it fetches only ids and
    // references.
    const stored = this.sync.type === "purge" ? [] : dataObjects();
    return [
      ...stored.map(
        (table) => sql`INSERT OR REPLACE INTO SFRecordName (Id, Name) SELECT Id, Name FROM ${sqlName(table)}`,
      ),
      ...NAMES.flatMap((table) =>
        batchesOf(this.#names).map((rows) => SQLSchema.getInsertReplaceQuery(table, rows, true)),
      ),
    ];
  }

  async #namesOf(objectName: string, ids: string[]): Promise<NamedRecord[]> {
    const missing = await this.#missing(objectName, ids);
    // The field that holds the name can differ between objects, so its value is moved to Name
    // below, and a missing one becomes an empty text.
    const field = getNameField(objectName);
    const pages = conditionsFor("Id", missing).map(async (condition) => {
      const query = `SELECT Id, ${field} FROM ${objectName} WHERE ${condition}`;
      const records = await this.sync.http.findAllowed<Record<string, string>>(query);
      return records.map((record) => ({ Id: record["Id"]!, Name: record[field] ?? "" }));
    });
    return (await Promise.all(pages)).flat();
  }

  async #missing(objectName: string, ids: string[]): Promise<string[]> {
    // Only data objects are looked up on the device. For other objects, the names of all ids are
    // asked for.
    if (!dataObjects().includes(objectName)) return ids;
    // An initial sync removes the records that it doesn't fetch, so a record in the old table
    // doesn't count as stored. With ids a, b and c, where the copy has a and the old table has b,
    // an initial sync asks for b and c, any other sync only for c.
    const tables = this.sync.isInitial ? [copyOf(objectName)] : [copyOf(objectName), objectName];
    const stored = tables.map((table) => sql`SELECT Id FROM ${sqlName(table)} WHERE Id IN (${ids})`);
    const known = new Set((await execQuery<NamedRecord>({ query: joined(stored, " UNION ") })).map(({ Id }) => Id));
    return ids.filter((id) => !known.has(id));
  }
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("RecordNameSyncProvider", RecordNameSyncProvider);
