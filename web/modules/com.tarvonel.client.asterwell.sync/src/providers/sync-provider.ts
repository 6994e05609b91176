import { BaseObject } from "#lib/api";
import { KLOR, packageName } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { type Failure, RequestFailed } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { explorerSync, type SyncStatus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { isHidden } from "../describes.ts";
import { readServerIds, UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";
import { copyOf, type SyncRun } from "../sync-run.ts";

/** The org refuses a technician's requests if there are too many at the same time. */
const AT_ONCE = 10;
/**
 * The org also refuses addresses of more than 16 KB. Ids take up a third of that, and one portion may happen to get all the
 * long field names.
 */
const LONGEST_NAMES = 8000;

/** The messages that a provider reports while it works. "step" advances the progress bar. */
export type Messages = { [Type in NonNullable<SyncStatus["type"]>]?: string };

/** Most providers' messages differ only in the kind of data. */
export function sayingOf(kind: string, praise = ""): Messages {
  return {
    beforerun: `Before starting ${kind} sync`,
    step: `Starting ${kind} sync`,
    success: `${praise}${kind} sync finished successfully`,
    status: `cleaning up ${kind} sync provider`,
  };
}

/** Downloads one kind of data. Any error is thrown, and ends the run. */
export abstract class SyncProvider extends BaseObject {
  protected abstract readonly messages: Messages;

  constructor(protected readonly sync: SyncRun) {
    super();
  }

  async run(): Promise<void> {
    this.tell("beforerun");
    this.tell("step");
    await this.perform();
    this.tell("success");
  }

  protected abstract perform(): Promise<void>;

  /**
   * Statements that write the downloaded data into the device's tables. They run in one transaction with those of the whole
   * run.
   */
  cleanup(): Sql[] {
    return [];
  }

  tell(type: keyof Messages): void {
    const msg = this.messages[type];
    if (msg) explorerSync().notify({ type, msg });
  }

  /**
   * Stores all of the org's records that meet one of the conditions. Returns their ids, or what `take` makes of each record.
   */
  protected async download<Taken = string>(
    objectName: string,
    conditions: string[],
    take: (record: StoredRecord) => Taken = ({ Id }) => Id as Taken,
  ): Promise<Taken[]> {
    const taken: Taken[] = [];
    const ask = async (condition: string, throws?: Failure): Promise<void> => {
      if (isHidden(this.sync.describe(objectName))) return;
      const [first, ...others] = portionsOf(this.#fieldsOf(objectName));
      const query = `SELECT ${first} FROM ${objectName} WHERE ${condition}`;
      try {
        for await (const page of this.sync.http.pagesOf<StoredRecord>(query, { throws })) {
          const records = await this.#complete(objectName, page, others, throws);
          taken.push(...records.map(take));
          await this.sync.store(objectName, records);
        }
      } catch (error) {
        if (!(error instanceof RequestFailed)) throw error;
        await this.sync.leaveOutMissingFields(objectName);
        await ask(condition);
      }
    };
    for (const batch of batchesOf(conditions, AT_ONCE))
      await Promise.all(batch.map((condition) => ask(condition, "refused")));
    return taken;
  }

  /** Adds the fields that didn't fit into the query that found the records. */
  async #complete(
    objectName: string,
    found: StoredRecord[],
    others: string[][],
    throws?: Failure,
  ): Promise<StoredRecord[]> {
    let records = found;
    for (const names of others) {
      const known = new Map(records.map((record) => [record.Id, record]));
      records = [];
      for (const condition of conditionsFor("Id", [...known.keys()])) {
        const query = `SELECT ${names} FROM ${objectName} WHERE ${condition}`;
        const rest = await this.sync.http.findAll<StoredRecord>(query, { throws });
        records.push(...rest.map((record) => ({ ...known.get(record.Id), ...record })));
      }
    }
    return records;
  }

  /** A purge only has to know which records stay, and which others they refer to. */
  #fieldsOf(objectName: string): string[] {
    const { fields } = this.sync.describe(objectName);
    const isNeeded = ({ type }: DescribedField) => this.sync.type !== "purge" || type === "id" || type === "reference";
    return fields.filter(isNeeded).map(({ name }) => name);
  }

  /**
   * Conditions that find records by a field. Empty if the technician may not see the field, since the org would refuse the
   * query.
   */
  protected conditionsBy(objectName: string, field: string, values: string[]): string[] {
    const isKnown = this.sync.describe(objectName).fields.some(({ name }) => name === field);
    return isKnown ? conditionsFor(field, values) : [];
  }

  protected downloadByIds(objectName: string, ids: Iterable<string>): Promise<string[]> {
    return this.download(objectName, conditionsFor("Id", [...new Set(ids)]));
  }

  /**
   * Downloads the records and everything above them, up to the topmost. With `within`, also downloads everything below these
   * records and below those listed in `within`, level by level.
   */
  protected async downloadAround(objectName: string, ids: Iterable<string>, within?: readonly string[]): Promise<void> {
    const parent = packageName("Parent__c");
    const take = (record: StoredRecord) => ({ id: record.Id, parent: (record[parent] as string) || [] });
    const [seen, asked] = [new Set(within), new Set<string>()];
    let [wanted, wholes] = [[...new Set(ids)], [...seen]];
    while (wanted.length > 0 || wholes.length > 0) {
      for (const id of wanted) asked.add(id);
      const conditions = [...conditionsFor("Id", wanted), ...this.conditionsBy(objectName, parent, wholes)];
      const found = await this.download(objectName, conditions, take);
      const fresh = found.map(({ id }) => id).filter((id) => !seen.has(id));
      for (const id of fresh) seen.add(id);
      wholes = within ? fresh : [];
      const above = new Set(found.flatMap((record) => record.parent));
      wanted = [...above].filter((id) => !seen.has(id) && !asked.has(id));
    }
  }

  /**
   * Downloads those of the device's records that the org has changed since the last sync or, given a field in `by`, changed
   * records that refer to the device's through that field. Returns their ids.
   */
  protected async refresh(objectName: string, { by = "Id" } = {}): Promise<string[]> {
    const { lastDataSyncTime } = this.sync;
    if (!lastDataSyncTime) return [];
    const stored = await this.readStoredIds(objectName);
    const conditions = this.conditionsBy(objectName, by, stored).map(
      (each) => `${each} AND LastModifiedDate > ${lastDataSyncTime}`,
    );
    return this.download(objectName, conditions);
  }

  /** Leaves out new records, which the org doesn't know yet. */
  protected readStoredIds(objectName: string): Promise<string[]> {
    return readServerIds(sql`SELECT Id FROM ${sqlName(objectName)}`);
  }

  /**
   * The ids that a field of the downloaded records refers to. If the run removes other records, those with unsent changes count
   * as well, since they stay.
   */
  protected referencesOf(objectName: string, field: string): Promise<string[]> {
    const column = sqlName(packageName(field));
    const referring = [sqlName(copyOf(objectName))];
    if (this.sync.type === "purge" || this.sync.keepsUnsent)
      referring.push(sql`(SELECT * FROM ${sqlName(objectName)} WHERE Id IN (${UNSENT_IDS_OF_EXPLORER}))`);
    const ids = referring.map((rows) => sql`SELECT ${column} AS Id FROM ${rows} WHERE COALESCE(${column}, '') <> ''`);
    return readServerIds(joined(ids, " UNION "));
  }
}

/** Each portion includes the id, which is needed to put the records back together. */
function portionsOf(names: string[]): string[][] {
  const count = Math.ceil(encodeURIComponent(names.join()).length / LONGEST_NAMES);
  return batchesOf(names, Math.ceil(names.length / count)).map((portion) => [...new Set(["Id", ...portion])]);
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("SyncProvider", SyncProvider);
