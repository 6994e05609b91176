/** Runs the queries of transactions. If one fails, the log shows the support team which one. */

import { KLOR, type Outcome } from "#lib/utils";
import { Sql } from "#lib/utils/sql";
import { withinQuotes, withoutSqlValues } from "#lib/utils/sql-literal";
import type { ServiceRequestEvent, SqlRow } from "../nativeservice.ts";
import { type Query, execQuery as run, readOrRetry as runOrRetry } from "../utils/query.ts";
import { logger } from "./logger.ts";

/** Runs a query, and returns the rows of a SELECT. */
export function execQuery<Row extends object = SqlRow>(query: Query<Row>): Outcome<Row[]> {
  return noteFailure(query, run(query));
}

export function readOrRetry<Row extends object = SqlRow>(select: Query<Row>): Outcome<Row[]> {
  return noteFailure(select, runOrRetry(select));
}

function noteFailure<Row extends object>({ query }: Query<Row>, rows: Outcome<Row[]>): Outcome<Row[]> {
  return rows.fail((reason) =>
    logger().error(() => `\nREQUEST_ERROR: ${reason}\nQUERY: ${withoutSqlValues(String(query))}`),
  );
}

type Callback = (this: unknown, ...answer: unknown[]) => void;

/** A query as offices' modules pass it. */
interface AskedQuery extends Omit<Query, "query" | "onSuccess" | "onError"> {
  query?: string;
  /** The function itself, or its name in the context. */
  onSuccess?: Callback | string;
  onError?: Callback | string;
  context?: unknown;
  /** Passed to the callback, before the event. */
  state?: unknown;
}

/**
 * Runs a query with named values, for offices' modules. In the query, each "{{name}}" is inside quotes. It is replaced by one
 * value, or by one for each entry of a list, whatever characters the text contains.
 */
export function execAskedQuery(asked: AskedQuery): Outcome<SqlRow[]> {
  const { query, onSuccess, onError, context, state, queryParams, ...others } = asked;
  const callbackFor = (callback?: Callback | string) => {
    const found = typeof callback === "string" ? (context as Record<string, Callback>)[callback] : callback;
    return found && ((event: unknown) => found.apply(context, state === undefined ? [event] : [state, event]));
  };
  return execQuery({
    ...others,
    query: query ? new Sql(query) : undefined,
    queryParams: queryParams && withinQuotes(queryParams),
    onSuccess: callbackFor(onSuccess),
    onError: callbackFor(onError),
  });
}

/** Returns the device's answer, for callbacks that get an event. */
function getDataFromEvt({ data }: ServiceRequestEvent<{ data?: unknown }>): unknown {
  return KLOR.toObject(data?.data);
}

Object.assign(KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations"), {
  execQuery: execAskedQuery,
  getDataFromEvt,
});
