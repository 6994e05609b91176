import { Deferred, KLOR, type Outcome } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import {
  Facade,
  readJsonWithLineBreaks,
  type ServiceRequestError,
  type ServiceRequestEvent,
  type ServiceResponse,
  type SqlRow,
  type Statement,
} from "../nativeservice.ts";

export interface Query<Row extends object = SqlRow> extends Statement {
  onSuccess?(event: ServiceRequestEvent<ServiceResponse & { data: Row[] }>): void;
  onError?(event: ServiceRequestEvent): void;
}

/** Runs SQL on the local database, and returns the rows of a SELECT. A failure is a text with the reason. */
export function execQuery<Row extends object = SqlRow>(query: Query<Row>): Outcome<Row[]> {
  const { onSuccess, onError, ...statement } = query;
  const outcome = new Deferred<Row[]>();
  const request = Facade.createSQLRequest();
  if (onSuccess) request.bind("REQUEST_COMPLETED", onSuccess);
  if (onError) request.bind("REQUEST_ERROR", onError);
  request
    .execute<Row>(statement)
    .done(({ data }) => outcome.resolve(data))
    .fail(({ response }: ServiceRequestError) => outcome.reject(response.data));
  return outcome.promise();
}

/** The database's message for a missing table or column, as opposed to other failures. */
export const IS_MISSING = /no such (table|column)/;

/**
 * Runs a SELECT a second time if it fails, unless it names what the database doesn't have. For callers that would otherwise go on
 * without the data.
 */
export function readOrRetry<Row extends object = SqlRow>(select: Query<Row>): Outcome<Row[]> {
  const { onError, ...quiet } = select;
  const tryAgain = (reason: unknown) =>
    IS_MISSING.test(String(reason)) && !onError ? new Deferred<Row[]>().reject(reason).promise() : execQuery(select);
  return execQuery(quiet).then(undefined, tryAgain);
}

/** Runs statements in one transaction, and returns the rows of the last one. */
export function runAsOne<Row extends object = SqlRow>(
  statements: readonly Sql[],
  writesBefore?: number,
): Outcome<Row[]> {
  // the rows from a list of statements arrive as text
  return execQuery({ queryArray: statements, doRollBack: true, writesBefore }).then(
    (rows: unknown) => readJsonWithLineBreaks(rows as string) as Row[],
  );
}

export function logger() {
  return KLOR.getLoggingService().getLogger("com.tarvonel.client.offline.sal.model.utils");
}

KLOR.Package("com.tarvonel.client.offline.sal.model.utils")["execQuery"] = execQuery;
