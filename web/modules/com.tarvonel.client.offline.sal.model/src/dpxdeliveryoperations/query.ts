/** The queries of transactions. Support reads in the log which statement has failed. */

import { KLOR, type Outcome } from "#lib/utils";
import { withoutSqlValues } from "#lib/utils/sql-literal";
import type { SqlRow } from "../nativeservice.ts";
import { type Query, execQuery as run, readOrRetry as runOrRetry } from "../utils/query.ts";
import { logger } from "./logger.ts";

export function execQuery<Row extends object = SqlRow>(query: Query<Row>): Outcome<Row[]> {
  return noteFailure(query, run(query));
}

export function readOrRetry<Row extends object = SqlRow>(select: Query<Row>): Outcome<Row[]> {
  return noteFailure(select, runOrRetry(select));
}

function noteFailure<Row extends object>({ query = "" }: Query<Row>, rows: Outcome<Row[]>): Outcome<Row[]> {
  return rows.fail((reason) => logger().error(() => `\nREQUEST_ERROR: ${reason}\nQUERY: ${withoutSqlValues(query)}`));
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations")["execQuery"] = execQuery;
