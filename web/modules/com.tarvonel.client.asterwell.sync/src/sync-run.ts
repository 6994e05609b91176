import { KLOR, packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { type Failure, Http, RequestFailed } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { ProductTemplate } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type {
  SyncOrder,
  SyncState,
  SyncType,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { SQLSchema, toStoredValues } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import type { UnsentReasons } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/awaited-records";
import { askDescribe, withHiddenFields } from "./describes.ts";
import { useOwnSchemas } from "./own-tables.ts";
import type { GivenUp } from "./upload/given-up.ts";

interface ServerUser {
  UserId?: string;
  UserSessionId?: string;
  /** Whether the org remembers the device's ids of new records. Not every org does. */
  RemembersLocalIds?: boolean;
}

/** The objects whose records the explorer stores. */
export function dataObjects(): string[] {
  return [...["Installed_Product__c", "Site__c", "Sub_Location__c"].map(packageName), "Account", "Product2"];
}

/** The table that a run fills with an object's records, before they are moved into the real one. */
export function copyOf(objectName: string): string {
  return `TEMP__${objectName}`;
}

/**
 * One run of the sync: its order, and its results so far. Records are downloaded into copies of the tables, so the technician's
 * records stay as they are until the end of the run.
 */
export class SyncRun {
  readonly type: SyncType;
  /** For all that the run asks of the org: it knows whether anybody is there to decide if the org doesn't answer. */
  readonly http: Http;
  readonly startedAt = new Date().toISOString();
  readonly describes = new Map<string, ObjectDescribe>();
  readonly state: SyncState = { inserted: {}, updated: {}, referenced: {}, conflicted: [], insertRecordsMap: [] };

  /** The machines to fetch, each with all of its parts. */
  IBs: string[];
  /** The new records to send. */
  readonly recordIds: readonly string[];
  /** New records that Ferrodesk can't send now, with the reasons. */
  readonly awaited: UnsentReasons;
  /** The customers of Ferrodesk's work orders. */
  fdaccounts: string[] = [];
  /** The templates of all machines. */
  templates: ProductTemplate[] = [];
  /** Changes for which the technician prefers the org's version. */
  readonly givenUp: GivenUp[] = [];
  /** Changes that the technician has taken back. Their records get the org's version unless they are edited once more. */
  readonly takenBack: { Id: string; objectName: string; changedAt: string }[] = [];
  /** Fetch only what has changed in the org since this time. Without it, everything is fetched. */
  lastDataSyncTime?: string;
  /** Whether an initial sync keeps the technician's unsent changes. */
  keepsUnsent = false;
  /** Whether the run has ended. Later answers are ignored. */
  isOver = false;
  #serverUser?: Promise<ServerUser>;
  /** New records that the org has refused in this run. */
  readonly refused = new Set<string>();
  /** Records that were refused because somebody else was just saving them. */
  readonly #inUse = new Set<string>();

  constructor({ type, IBs, recordIds, awaited = {}, isAutomatic }: SyncOrder) {
    useOwnSchemas();
    this.type = type;
    const isForFerrodesk = type === "insert_local_records"; // whoever waits for it is in another window
    this.http = new Http(!isAutomatic && !isForFerrodesk);
    this.IBs = [...(IBs ?? [])];
    this.recordIds = recordIds ?? [];
    this.awaited = awaited;
  }

  /** Whether the record was refused only because it was in use. It is then sent again in this run; a second refusal counts. */
  wasInUse(recordId: string, reason?: string): boolean {
    if (!isInUse(reason) || this.#inUse.has(recordId)) return false;
    this.#inUse.add(recordId);
    return true;
  }

  /** An initial sync replaces all data on the device. */
  get isInitial(): boolean {
    return this.type === "initial" || this.type === "reset";
  }

  get bringsConfiguration(): boolean {
    return this.isInitial || this.type === "config";
  }

  describe(objectName: string): ObjectDescribe {
    const describe = this.describes.get(objectName);
    if (!describe) throw new Error(`The device has no describe of ${objectName}`);
    return describe;
  }

  /** Creates empty tables for the run's records, and drops those that an earlier run left behind. */
  async createCopies(): Promise<void> {
    await this.readDescribes();
    const objects = dataObjects();
    await runAsOne([
      ...objects.map((name) => sql`DROP TABLE IF EXISTS ${sqlName(copyOf(name))}`),
      ...objects.map((name) => SQLSchema.getCreateQuery(name, copyOf(name))),
    ]);
  }

  /** The technician's data from the org. */
  getServerUser(): Promise<ServerUser> {
    const service = `/services/apexrest/${KLOR.OrgNamespace}/klor/MobServiceIntf`;
    this.#serverUser ??= this.http.post<ServerUser>(`${service}/getUserInfo`);
    return this.#serverUser;
  }

  /** Calls a method of the explorer's service in the org. */
  askService<Answer>(name: string, data: object = {}, options?: Parameters<Http["post"]>[2]): Promise<Answer> {
    const path = `/services/apexrest/${KLOR.OrgNamespace}/klor/rest/GearlensServiceIntf/${name}/9.0/`;
    return this.http.post<Answer>(path, data, options);
  }

  /**
   * Like `askService`, but returns the org's reason if it refuses the data or stops halfway; nothing is stored then. If
   * `throws` names a temporary failure, such failures are thrown instead of being retried.
   */
  async offer<Answer>(
    name: string,
    data: object,
    throws: Failure = "broken off",
  ): Promise<{ answer?: Answer; refusal?: string }> {
    try {
      return { answer: await this.askService<Answer>(name, data, { throws }) };
    } catch (error) {
      if (!(error instanceof RequestFailed && error.isAtLeast("broken off"))) throw error;
      return { refusal: error.message };
    }
  }

  async store(objectName: string, records: StoredRecord[]): Promise<void> {
    for (const batch of batchesOf(records)) {
      if (this.isOver) throw new Error("The sync is over");
      const rows = toStoredValues(objectName, batch);
      await execQuery({ query: SQLSchema.getInsertReplaceQuery(objectName, rows, true, copyOf(objectName)) });
    }
    if (this.isOver) throw new Error("The sync is over");
    noteStored(this.state, { objectInfo: this.describe(objectName), records, isInserted: true });
  }

  /** Reads the describes of the last configuration sync, unless this run has already downloaded new ones. */
  async readDescribes(): Promise<void> {
    if (this.describes.size > 0) return;
    const rows = await execQuery<{ DescribeResult: string }>({ query: sql`SELECT DescribeResult FROM ObjectDescribe` });
    for (const { DescribeResult } of rows) {
      this.learn(KLOR.toObject<ObjectDescribe>(DescribeResult));
    }
  }

  /** Since the last configuration sync, the office may have removed fields, made them read-only, or hidden the whole object. */
  async leaveOutMissingFields(objectName: string): Promise<void> {
    const { fields, queryable } = await askDescribe(this.http, objectName);
    const now = new Map(fields.map((field) => [field.name, field]));
    const describe = this.describe(objectName);
    const left = describe.fields.filter(({ name }) => now.has(name));
    const known = left.map((field) => ({ ...field, updateable: now.get(field.name)!.updateable }));
    this.learn({ ...describe, queryable, fields: known });
  }

  /** Uses this describe for the object's records from here on. */
  learn(describe: ObjectDescribe): void {
    this.describes.set(describe.name, describe);
    SQLSchema.addSObjectSchema(withHiddenFields(describe));
  }
}

/** Records that a run has stored. */
export interface StoredRecords {
  objectInfo: Pick<ObjectDescribe, "name" | "fields">;
  records?: StoredRecord[];
  isInserted?: boolean;
}

/** Notes the ids of stored records, and those of the records that they refer to, whose names are fetched at the end. */
export function noteStored(
  { inserted, referenced }: SyncState,
  { objectInfo: { name: objectName, fields }, records = [], isInserted }: StoredRecords,
): void {
  if (isInserted) inserted[objectName] = [...(inserted[objectName] ?? []), ...records.map(({ Id }) => Id)];
  for (const { name, referenceTo } of fields) {
    const target = referenceTo?.at(-1);
    if (!target) continue;
    const ids = records.flatMap((record) => (record[name] as string | null) || []);
    referenced[target] = [...new Set([...(referenced[target] ?? []), ...ids])];
  }
}
