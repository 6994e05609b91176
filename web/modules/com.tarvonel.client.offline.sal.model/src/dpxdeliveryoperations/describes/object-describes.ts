/** The describes that transaction pages work with, processed once and then kept in memory. */
import { sql } from "#lib/utils/sql";
import { listOf } from "../../impl/page-data.ts";
import type { Row } from "../../tables.ts";
import { readFromJSCache, registerJSCache, writeToJSCache } from "../../utils/cache/memory-cache.ts";
import { shareDescribe } from "../../utils/meta-data/describes.ts";
import { readOrRetry } from "../query.ts";
import { type LayoutDescribe, processDescribeResult } from "./describe-processing.ts";
import type { RecordType, TransactionDescribe } from "./transaction-describe.ts";

const DESCRIBES = "DPXDELIVERY.ParsedObjectDescribeLayout";
const RECORD_TYPES = "DPXDELIVERY.RecordTypes";
/** How many objects stay in memory: more than a single page needs. */
const OBJECTS = 10;

/** Each caller gets a copy. */
export async function describeForTransactions(objectName: string): Promise<TransactionDescribe> {
  registerJSCache(DESCRIBES, OBJECTS);
  const known = readFromJSCache<TransactionDescribe>(DESCRIBES, objectName);
  if (known) return known;
  const [describe, recordTypeMappings] = await Promise.all([shareDescribe(objectName), readRecordTypes(objectName)]);
  const finished = processDescribeResult(describe, { recordTypeMappings });
  writeToJSCache(DESCRIBES, objectName, finished);
  rememberRecordTypes(objectName, finished.recordTypeMapping);
  return readFromJSCache<TransactionDescribe>(DESCRIBES, objectName)!;
}

/** Returns the record types, each with its choices. Pages show record types by these names. */
export async function recordTypesOf(objectName: string): Promise<RecordType[]> {
  registerJSCache(RECORD_TYPES, OBJECTS);
  const known = readFromJSCache<RecordType[]>(RECORD_TYPES, objectName);
  if (known) return known;
  const { recordTypeMapping } = await describeForTransactions(objectName);
  rememberRecordTypes(objectName, recordTypeMapping);
  return recordTypeMapping;
}

function rememberRecordTypes(objectName: string, recordTypes: RecordType[]): void {
  registerJSCache(RECORD_TYPES, OBJECTS);
  writeToJSCache(RECORD_TYPES, objectName, recordTypes);
}

/** An object with many record types is described in several rows. */
async function readRecordTypes(objectName: string) {
  const query = sql`SELECT object_layout_describe FROM SFObjectLayoutDescribe
    WHERE object_name = ${objectName} ORDER BY rowid`;
  const rows = await readOrRetry<Row<"SFObjectLayoutDescribe">>({ query });
  return rows.flatMap(({ object_layout_describe: text }) =>
    listOf((JSON.parse(text) as LayoutDescribe).recordTypeMappings),
  );
}
