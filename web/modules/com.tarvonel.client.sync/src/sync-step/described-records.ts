/** Finds describes by an object's name or the beginning of an id, reads rows, and converts values for storing. */
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { Cache, type ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { SQLSchema } from "../sqlschema.ts";
import { runSql, trySql } from "./device-requests.ts";
import { askForDescribe, readDescribe } from "./object-describes.ts";
import type { ObjectRequest } from "./record-downloads.ts";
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

/** Asks the server if the device has no describe. Resolves with nothing if neither has one. */
export function describeOf(step: SyncStep, objectName: string): Outcome<ObjectDescribe | undefined> {
  Cache.registerJSCache(BY_NAME, 10);
  const known = Cache.readFromJSCache<ObjectDescribe>(BY_NAME, objectName);
  if (!known) return Deferred.of(findDescribe(step, objectName)).promise();
  const answer = new Deferred<ObjectDescribe | undefined>();
  KLOR.doLater(() => answer.resolve(known));
  return answer.promise();
}

/** Returns null for a prefix that no object has. Prefixes may differ in letter case only. */
export async function describeByPrefix(step: SyncStep, keyPrefix: string): Promise<ReducedDescribe | null> {
  Cache.registerJSCache(BY_KEY, 100);
  const known = Cache.readFromJSCache<ReducedDescribe>(BY_KEY, keyPrefix);
  if (known) return known;
  const [row] = await runSql<{ object_describe: string }>(
    step,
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
export async function groupByObject(step: SyncStep, ids: readonly string[]): Promise<ObjectRequest[]> {
  const prefixes = [...new Set(ids.map((id) => id.slice(0, 3)))];
  const found = prefixes.map(async (prefix): Promise<ObjectRequest[]> => {
    const object = await describeByPrefix(step, prefix);
    if (object) return [{ value: object.name, values: ids.filter((id) => id.startsWith(prefix)) }];
    step.__logger.debug(`Unable to describe Object by key: ${prefix}`);
    return [];
  });
  return (await Promise.all(found)).flat();
}

/** The ids that a statement finds, or changes and returns. */
export async function readIds(step: SyncStep, query: Sql, options?: { canFail: boolean }): Promise<string[]> {
  return (await runSql<{ Id: string }>(step, query, options)).map(({ Id }) => Id);
}

/** The records with these ids. */
export async function readRecords<Row extends object>(
  step: SyncStep,
  objectName: string,
  ids: readonly string[],
  columns: readonly string[] = [],
): Promise<Row[]> {
  if (ids.length === 0) return [];
  const selected = columns.length > 0 ? columns.map(sqlName) : sql`*`;
  return runSql<Row>(step, sql`SELECT ${selected} FROM ${sqlName(objectName)} WHERE Id IN (${ids})`);
}

/** For steps of other modules. After a failure, these three answer as if there were no such record. */
export async function tryToReadRecord<Row extends object = SqlRow>(
  step: SyncStep,
  objectName: string | undefined,
  id: string,
): Promise<Row | undefined> {
  const [row] = objectName ? await tryToReadRecords<Row>(step, objectName, [id]) : [];
  return row;
}

export async function tryToReadAll<Row extends object = SqlRow>(step: SyncStep, objectName?: string): Promise<Row[]> {
  if (!objectName) return [];
  return trySql<Row>(step, { query: sql`SELECT * FROM ${sqlName(objectName)}` });
}

export async function tryToReadRecords<Row extends object = SqlRow>(
  step: SyncStep,
  objectName: string,
  ids: readonly string[] = [],
): Promise<Row[]> {
  if (ids.length === 0) return [];
  return trySql<Row>(step, { query: selectFrom<string>(objectName, { Id: ids }) });
}

/** Gives the record an empty text for each field that it lacks, since the server leaves out empty fields. */
export function withEmptyFields(objectName: string, record: SyncRecord): SyncRecord {
  for (const [name, { sftype }] of Object.entries(SQLSchema.getTableSchema(objectName).fields)) {
    if (sftype && record[name] === undefined) record[name] = "";
  }
  return record;
}

async function findDescribe(step: SyncStep, objectName: string): Promise<ObjectDescribe | undefined> {
  const stored = await readDescribe(step, objectName);
  const describe = stored ?? (await askForDescribe(step, objectName)) ?? undefined;
  if (describe) Cache.writeToJSCache(BY_NAME, objectName, describe);
  return describe;
}
