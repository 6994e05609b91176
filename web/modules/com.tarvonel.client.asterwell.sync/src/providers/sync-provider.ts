import { BaseObject } from "#lib/api";
import { KLOR, packageName } from "#lib/utils";
import type { Sql } from "#lib/utils/sql-literal";
import { type Failure, RequestFailed } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { explorerSync, type SyncStatus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isHidden } from "../describes.ts";
import { readServerIds, UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";
import { copyOf, type SyncRun } from "../sync-run.ts";

/** An org refuses a technician who asks for too much at a time. */
const AT_ONCE = 10;
/** It also refuses addresses of more than 16 KB. Ids take a third of that, and one portion of names may have the long ones. */
const LONGEST_NAMES = 8000;

/** The texts that a provider reports while it works; "step" moves the progress bar on. */
export type Messages = { [Type in NonNullable<SyncStatus["type"]>]?: string };

/** The texts of most providers differ only in the kind of data. */
export function sayingOf(kind: string, praise = ""): Messages {
  return {
    beforerun: `Before starting ${kind} sync`,
    step: `Starting ${kind} sync`,
    success: `${praise}${kind} sync finished successfully`,
    status: `cleaning up ${kind} sync provider`,
  };
}

/** Brings one kind of data. Whatever goes wrong is thrown, and ends the run. */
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
   * Statements that write what was downloaded into the device's tables. They run together with those of the whole run, or
   * not at all.
   */
  cleanup(): Sql[] {
    return [];
  }

  tell(type: keyof Messages): void {
    const msg = this.messages[type];
    if (msg) explorerSync().notify({ type, msg });
  }

  /** Stores all records of the org that meet one of the conditions. Answers their ids, or what `take` makes of each. */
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

  /** Asks for the fields that had no room in the question by which the records were found. */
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

  /** A purge only has to know which records stay, and where they belong. */
  #fieldsOf(objectName: string): string[] {
    const { fields } = this.sync.describe(objectName);
    const isNeeded = ({ type }: DescribedField) => this.sync.type !== "purge" || type === "id" || type === "reference";
    return fields.filter(isNeeded).map(({ name }) => name);
  }

  /**
   * The conditions that find records by a field. None if the technician may not see the field: the org would refuse the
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
   * The records and all above them, up to the topmost. With `within` also all that are part of these, level by level, and
   * of those that it names.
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
   * Of the records that the device has, those that the org has changed since the last sync; or those that refer to them `by`
   * a field. Answers their ids.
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

  /** Without new records, which the org doesn't know yet. */
  protected readStoredIds(objectName: string): Promise<string[]> {
    return readServerIds(`SELECT Id FROM ${sqlName(objectName)}`);
  }

  /** The records to which downloaded ones refer by a field, and unsent work that outlives what a run removes. */
  protected referencesOf(objectName: string, field: string): Promise<string[]> {
    const column = sqlName(packageName(field));
    const referring = [sqlName(copyOf(objectName))];
    if (this.sync.type === "purge" || this.sync.keepsUnsent)
      referring.push(`(SELECT * FROM ${sqlName(objectName)} WHERE Id IN (${UNSENT_IDS_OF_EXPLORER}))`);
    const query = referring.map((rows) => `SELECT ${column} AS Id FROM ${rows} WHERE COALESCE(${column}, '') <> ''`);
    return readServerIds(query.join(" UNION "));
  }
}

/** Each portion has the id, by which the records are put together again. */
function portionsOf(names: string[]): string[][] {
  const count = Math.ceil(encodeURIComponent(names.join()).length / LONGEST_NAMES);
  return batchesOf(names, Math.ceil(names.length / count)).map((portion) => [...new Set(["Id", ...portion])]);
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("SyncProvider", SyncProvider);
