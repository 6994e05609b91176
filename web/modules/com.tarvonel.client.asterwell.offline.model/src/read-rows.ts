import { withFallback } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import type { StoredRecord } from "./records.ts";

/** For rows that a screen can do without: returns none if they can't be read. */
export function readRows<Row extends object = StoredRecord>(query: Sql): Promise<Row[]> {
  return Promise.resolve(withFallback(readOrRetry<Row>({ query }), () => []));
}
