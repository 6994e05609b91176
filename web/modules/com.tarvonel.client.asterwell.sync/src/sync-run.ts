import { KLOR, packageName } from "#lib/utils";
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

interface ServerUser {
  UserId?: string;
  UserSessionId?: string;
  /** Not every org does. */
  RemembersLocalIds?: boolean;
}

/** The objects whose records the explorer keeps. */
export function dataObjects(): string[] {
  return [...["Installed_Product__c", "Site__c", "Sub_Location__c"].map(packageName), "Account", "Product2"];
}

/** The table that a run fills before its records take their place. */
export function copyOf(objectName: string): string {
  return `TEMP__${objectName}`;
}

/**
 * One run of the sync: what it is about, and what it has found so far. Records are downloaded into copies of the tables.
 * Until the end of the run the technician's own stay as they are.
 */
export class SyncRun {
  readonly type: SyncType;
  readonly http = new Http();
  readonly startedAt = new Date().toISOString();
  readonly describes = new Map<string, ObjectDescribe>();
  readonly state: SyncState = { inserted: {}, updated: {}, referenced: {}, conflicted: [], insertRecordsMap: [] };

  /** The machines to fetch, each with all its parts. */
  IBs: string[];
  /** The new records to send. */
  readonly recordIds: readonly string[];
  /** New records of Ferrodesk that it can't send now, with the reasons. */
  readonly awaited: UnsentReasons;
  /** The customers of Ferrodesk's work orders. */
  fdaccounts: string[] = [];
  /** The plans of all machines. */
  templates: ProductTemplate[] = [];
  /** Changed records of which the technician prefers the org's version. */
  readonly givenUp: string[] = [];
  /** From then on the org's changes are fetched; without it whole records are. */
  lastDataSyncTime?: string;
  /** Whether a first sync leaves what the technician has changed and not sent yet. */
  keepsUnsent = false;
  /** Answers that still come in are of no use any more. */
  isOver = false;
  #serverUser?: Promise<ServerUser>;
  /** New records that the org has refused in this run. */
  readonly refused = new Set<string>();
  /** Records that somebody else was just saving. */
  readonly #inUse = new Set<string>();

  constructor({ type, IBs = [], recordIds = [], awaited = {} }: SyncOrder) {
    useOwnSchemas();
    this.type = type;
    this.IBs = [...IBs];
    this.recordIds = recordIds;
    this.awaited = awaited;
  }

  /** Whether a refused record has only been in use. It is sent again in this run, and counts as refused the second time. */
  wasInUse(recordId: string, reason?: string): boolean {
    if (!isInUse(reason) || this.#inUse.has(recordId)) return false;
    this.#inUse.add(recordId);
    return true;
  }

  /** A first sync replaces all that the device has. */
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

  /** Makes room for the records of a run; what an earlier run has left there is of no use. */
  async createCopies(): Promise<void> {
    await this.readDescribes();
    const objects = dataObjects();
    await runAsOne([
      ...objects.map((name) => `DROP TABLE IF EXISTS ${copyOf(name)}`),
      ...objects.map((name) => SQLSchema.getCreateQuery(name, copyOf(name))),
    ]);
  }

  /** The technician as the org knows him. */
  getServerUser(): Promise<ServerUser> {
    const service = `/services/apexrest/${KLOR.OrgNamespace}/klor/MobServiceIntf`;
    this.#serverUser ??= this.http.post<ServerUser>(`${service}/getUserInfo`);
    return this.#serverUser;
  }

  /** Asks a method of the explorer's service at the org. */
  askService<Answer>(name: string, data: object = {}, options?: Parameters<Http["post"]>[2]): Promise<Answer> {
    const path = `/services/apexrest/${KLOR.OrgNamespace}/klor/rest/GearlensServiceIntf/${name}/9.0/`;
    return this.http.post<Answer>(path, data, options);
  }

  /** The same, or the org's reason where it breaks off and has taken nothing. Milder failures are thrown where asked for. */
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

  /** The describes of the last configuration sync, unless this run has brought new ones. */
  async readDescribes(): Promise<void> {
    if (this.describes.size > 0) return;
    const rows = await execQuery<{ DescribeResult: string }>({ query: "SELECT DescribeResult FROM ObjectDescribe" });
    for (const { DescribeResult } of rows) {
      this.learn(KLOR.toObject<ObjectDescribe>(DescribeResult));
    }
  }

  /** The office may have taken or closed some since the last configuration sync, or the right to the whole object. */
  async leaveOutMissingFields(objectName: string): Promise<void> {
    const { fields, queryable } = await askDescribe(this.http, objectName);
    const now = new Map(fields.map((field) => [field.name, field]));
    const describe = this.describe(objectName);
    const left = describe.fields.filter(({ name }) => now.has(name));
    const known = left.map((field) => ({ ...field, updateable: now.get(field.name)!.updateable }));
    this.learn({ ...describe, queryable, fields: known });
  }

  /** From now on the records of an object consist of these fields. */
  learn(describe: ObjectDescribe): void {
    this.describes.set(describe.name, describe);
    SQLSchema.addSObjectSchema(withHiddenFields(describe));
  }
}

/** Records that a run has written. */
export interface StoredRecords {
  objectInfo: Pick<ObjectDescribe, "name" | "fields">;
  records?: StoredRecord[];
  isInserted?: boolean;
}

/** Notes their ids, and those of the records to which they refer: the names of these are fetched at the end. */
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
