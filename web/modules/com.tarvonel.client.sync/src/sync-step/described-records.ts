import { Deferred, KLOR, type Outcome } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { Cache, type ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { SQLSchema, toStoredTime, toStoredValues } from "../sqlschema.ts";
import type { ObjectRequest } from "./record-downloads.ts";
import { StepServerRequests } from "./server-requests.ts";
import type { SyncStep } from "./sync-step.ts";

export type SyncRecord = Record<string, unknown>;

/** The part of an object's describe that the change log needs. It is small enough to be cached for many objects. */
export interface ReducedDescribe {
  name: string;
  fields: { name: string; type: string; updateable: boolean; createable?: boolean }[];
  /** Ids of the record types that the org knows. */
  recordTypes?: string[];
}

const BY_NAME = "DescribeObjectByName";
const BY_KEY = "DescribeObjectByKey";

/** Finds describes by an object's name or the beginning of an id, reads rows, and converts values for storing. */
export class StepDescribedRecords extends StepServerRequests {
  /** Asks the server if the device has no describe. Resolves with nothing if neither has one. */
  _describeObjectByName(this: SyncStep, objectName: string): Outcome<ObjectDescribe | undefined> {
    Cache.registerJSCache(BY_NAME, 10);
    const known = Cache.readFromJSCache<ObjectDescribe>(BY_NAME, objectName);
    if (!known) return Deferred.of(this.#findDescribe(objectName)).promise();
    const answer = new Deferred<ObjectDescribe | undefined>();
    KLOR.doLater(() => answer.resolve(known));
    return answer.promise();
  }

  /** Returns null for a prefix that no object has. Prefixes may differ in letter case only. */
  async _describeObjectByKeyPrefix(keyPrefix: string): Promise<ReducedDescribe | null> {
    Cache.registerJSCache(BY_KEY, 100);
    const known = Cache.readFromJSCache<ReducedDescribe>(BY_KEY, keyPrefix);
    if (known) return known;
    const [row] = await this._query<{ object_describe: string }>(
      sql`SELECT object_describe FROM SFObjectDescribe WHERE key_prefix COLLATE BINARY = ${keyPrefix}`,
    );
    const describe = KLOR.toObject<ObjectDescribe | undefined>(row?.object_describe);
    if (!describe) return null;
    const fields = (describe.fields ?? []).map(({ name, type, updateable, createable }) => {
      return { name, type, updateable, createable };
    });
    const recordTypes = describe.recordTypeInfos?.map(({ recordTypeId }) => recordTypeId);
    const reduced = { name: describe.name, fields, recordTypes } as ReducedDescribe;
    Cache.writeToJSCache(BY_KEY, keyPrefix, reduced);
    return reduced;
  }

  /** Groups the ids of records by object. Leaves out those of objects that the device doesn't know. */
  async _byObject(ids: readonly string[]): Promise<ObjectRequest[]> {
    const prefixes = [...new Set(ids.map((id) => id.slice(0, 3)))];
    const found = prefixes.map(async (prefix): Promise<ObjectRequest[]> => {
      const object = await this._describeObjectByKeyPrefix(prefix);
      if (object) return [{ value: object.name, values: ids.filter((id) => id.startsWith(prefix)) }];
      this.__logger.debug(`Unable to describe Object by key: ${prefix}`);
      return [];
    });
    return (await Promise.all(found)).flat();
  }

  /** The ids that a statement finds, or changes and returns. */
  async _readIds(query: Sql, options?: { canFail: boolean }): Promise<string[]> {
    return (await this._query<{ Id: string }>(query, options)).map(({ Id }) => Id);
  }

  /** The records with these ids. */
  async _readRecords<Row extends object>(
    objectName: string,
    ids: readonly string[],
    columns: readonly string[] = [],
  ): Promise<Row[]> {
    if (ids.length === 0) return [];
    const selected = columns.length > 0 ? columns.map(sqlName) : sql`*`;
    return this._query<Row>(sql`SELECT ${selected} FROM ${sqlName(objectName)} WHERE Id IN (${ids})`);
  }

  /** For steps of other modules. After a failure, these three answer as if there were no such record. */
  async _getRecord<Row extends object = SqlRow>(objectName: string | undefined, id: string): Promise<Row | undefined> {
    const [row] = objectName ? await this._getRecordsByIds<Row>(objectName, [id]) : [];
    return row;
  }

  async _getRecords<Row extends object = SqlRow>(objectName?: string): Promise<Row[]> {
    if (!objectName) return [];
    return this._initSQLServiceRequest<Row>({ query: sql`SELECT * FROM ${sqlName(objectName)}` });
  }

  async _getRecordsByIds<Row extends object = SqlRow>(objectName: string, ids: readonly string[]): Promise<Row[]> {
    if (ids.length === 0) return [];
    return this._initSQLServiceRequest<Row>({ query: selectFrom<string>(objectName, { Id: ids }) });
  }

  /** Converts the records, in place, to the form that the object's table stores. */
  _convertRecordFieldTypes<Records extends SyncRecord | SyncRecord[]>(objectName: string, records: Records): Records {
    return toStoredValues(objectName, records);
  }

  _convertRecordFieldTypeDatetime(value: unknown): unknown {
    return toStoredTime(value);
  }

  /** Gives the record an empty text for each field that it lacks, since the server leaves out empty fields. */
  _setUndefinedRecordFieldValues(objectName: string, record: SyncRecord): SyncRecord {
    for (const [name, { sftype }] of Object.entries(SQLSchema.getTableSchema(objectName).fields)) {
      if (sftype && record[name] === undefined) record[name] = "";
    }
    return record;
  }

  async #findDescribe(this: SyncStep, objectName: string): Promise<ObjectDescribe | undefined> {
    const stored = await this._getObjectDescribe(objectName);
    const describe = stored ?? (await this._describeObject(objectName)) ?? undefined;
    if (describe) Cache.writeToJSCache(BY_NAME, objectName, describe);
    return describe;
  }
}
