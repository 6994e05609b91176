import { Event } from "#lib/api";
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";
import type { Row } from "../../tables.ts";
import { readFromJSCache, registerJSCache, shareFromJSCache, writeToJSCache } from "../cache/memory-cache.ts";
import { logger, readOrRetry } from "../query.ts";
import { getIdForTable, getRecordTypeNameFromId } from "./object-maps.ts";

/** The server's description of an object. It has further members, which aren't used here. */
export interface ObjectDescribe {
  name: string;
  label: string;
  fields: DescribedField[];
  recordTypeInfos: RecordTypeInfo[];
  [member: string]: unknown;
}

export interface DescribedField extends FieldDescribe {
  accessible: boolean;
  dataType: string;
}

export interface RecordTypeInfo {
  recordTypeId: string;
  /** In the technician's language. */
  name: string;
  /** The name in the configuration. */
  fixedName?: string;
  defaultRecordTypeMapping?: boolean;
  [member: string]: unknown;
}

export interface DescribeRequest {
  objectName: string;
  /** Calls back before the function returns, if the describe is known. */
  sync?: boolean;
  onSuccess?(describe: ObjectDescribe, objectName?: string): void;
  onError?(event: Event<{ data: unknown }>, objectName: string): void;
}

const CACHE = "DescribeObject";
/** Objects that are being read, so that each is only read once. */
const underWay = new Map<string, Deferred<ObjectDescribe>>();

/** Each caller gets a copy. */
export function describeObject(request: DescribeRequest): Outcome<ObjectDescribe> {
  const { objectName, sync, onSuccess, onError } = request;
  registerJSCache(CACHE, 15);
  const known = readFromJSCache<ObjectDescribe>(CACHE, objectName);
  if (known) {
    const answer = new Deferred<ObjectDescribe>().done((describe) => onSuccess?.(describe));
    if (sync) answer.resolve(known);
    else KLOR.doLater(() => answer.resolve(known));
    return answer.promise();
  }

  let describe = underWay.get(objectName);
  if (!describe) {
    describe = new Deferred<ObjectDescribe>();
    underWay.set(objectName, describe);
    readDescribe(objectName, describe);
  }
  describe.done((answer) => onSuccess?.(answer, objectName));
  describe.fail((event: Event<{ data: unknown }>) => onError?.(event, objectName));
  return describe.promise();
}

/**
 * For the data layer itself, which needs a describe for every record: all callers get the same object, and must leave
 * it as it is.
 */
export async function shareDescribe(objectName: string): Promise<Readonly<ObjectDescribe>> {
  registerJSCache(CACHE, 15);
  const known = shareFromJSCache<ObjectDescribe>(CACHE, objectName);
  if (known) return known;
  const answer = new Deferred<ObjectDescribe>();
  describeObject({ objectName, sync: true })
    .done((describe) => answer.resolve(describe))
    .fail(({ data }: Event<{ data: unknown }>) => answer.reject(reasonOf(data?.data, objectName)));
  return answer;
}

/** An object without a describe on the device has no fields. */
export async function shareFields(objectName: string): Promise<readonly DescribedField[]> {
  if (!getIdForTable(objectName)) return [];
  try {
    return (await shareDescribe(objectName)).fields;
  } catch {
    return []; // the reason is in the log already
  }
}

function reasonOf(data: unknown, objectName: string): string {
  return typeof data === "string" && data ? data : `The device has no describe of ${objectName}`;
}

function readDescribe(objectName: string, outcome: Deferred<ObjectDescribe>): void {
  const query = sql`SELECT object_describe FROM SFObjectDescribe WHERE object_name = ${objectName}`;
  const fail = (data: unknown) => {
    logger().error(`DescribeObject Failed: ${query}; ${data}`);
    underWay.delete(objectName);
    outcome.reject(new Event("REQUEST_ERROR", undefined, { data }), objectName);
  };
  readOrRetry<Row<"SFObjectDescribe">>({ query })
    .done((rows) => {
      const describe = prepare(rows[0]?.object_describe);
      if (!describe) return fail(rows);
      writeToJSCache(CACHE, objectName, describe);
      underWay.delete(objectName);
      outcome.resolve(describe);
    })
    .fail(fail);
}

function prepare(text = ""): ObjectDescribe | undefined {
  const describe = KLOR.toObject<ObjectDescribe>(text);
  if (!Array.isArray(describe?.fields) || !Array.isArray(describe.recordTypeInfos)) return undefined;
  // if the technician may only read the object, its fields don't say so
  const isClosed = describe["createable"] === false && describe["updateable"] === false;
  for (const field of describe.fields) {
    field.accessible = true;
    field.dataType = field.type ?? "";
    if (isClosed) field["updateable"] = false;
  }
  for (const info of describe.recordTypeInfos) info.fixedName = getRecordTypeNameFromId(info.recordTypeId);
  return describe;
}

/** Finds a field by its name. Configurations may write that in another letter case, as the org itself allows. */
export function fieldNamed(
  fields: readonly DescribedField[],
  name: string | null | undefined,
): DescribedField | undefined {
  const wanted = name?.toLowerCase();
  return fields.find((field) => field.name.toLowerCase() === wanted);
}

/** Finds a record type by its name, either in the configuration or in the technician's language. */
export function recordTypeNamed(types: readonly RecordTypeInfo[], name: unknown): RecordTypeInfo | undefined {
  return name ? types.find((type) => type.name === name || type.fixedName === name) : undefined;
}
