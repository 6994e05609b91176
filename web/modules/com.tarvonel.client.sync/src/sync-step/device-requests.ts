/** How a step reaches the database and the services of the device. */

import { Deferred, guardOthers, type Outcome } from "#lib/utils";
import { Sql } from "#lib/utils/sql";
import { withoutSqlValues } from "#lib/utils/sql-literal";
import {
  Facade,
  readJsonWithLineBreaks,
  type ServiceRequestError,
  type ServiceRequests,
  type ServiceResponse,
  type SqlRow,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { translateWords } from "#toolkit/core/texts";
import { SQLSchema, type Values } from "../sqlschema.ts";
import type { SyncStep } from "./sync-step.ts";

export interface SqlRequest {
  query?: Sql;
  /** Statements that run as one batch, in place of the query. */
  queryArray?: readonly Sql[];
  /**
   * Texts for the placeholders "{{name}}" in the query of an office's module. They go into the SQL unchanged: they are names,
   * never values.
   */
  queryParams?: Record<string, unknown>;
  /** Values for such placeholders. */
  binds?: Values;
  /**
   * Statements with the same key run in the order in which they were sent. With null, a statement doesn't wait for any other.
   */
  dbSync?: string | null;
  /** Undoes the batch when one of its statements fails; otherwise that statement is left out. */
  doRollBack?: boolean;
}

/** A callback, for steps of other modules that don't await the answer. */
export interface Listener<Answer> {
  handler?(answer: Answer, ...more: unknown[]): unknown;
  /** The `this` of the handler; by default the step. */
  context?: unknown;
  /** Set with the run's last request to the server. */
  lastCall?: boolean;
}

export type Work = (done: () => void) => void;

const NOT_STORED =
  "The data on this device could not be read or written. Please make sure that the device has free space, and try again.";

/** How much of a statement an error contains: some insert hundreds of records. */
const REPORTED = 200;

/**
 * Runs a statement, or several in one transaction, and returns the rows of the last one. If that fails, it rejects, and the
 * run fails: what "could not be read" must never look like what "isn't there". With `canFail`, the run goes on if the caller
 * catches that.
 */
export function runSql<Row extends object = SqlRow>(
  step: SyncStep,
  work: Sql | readonly Sql[],
  { canFail = step.__canMissRows, ...more }: { canFail?: boolean } & Pick<SqlRequest, "dbSync"> = {},
): Outcome<Row[]> {
  const answer = new Deferred<Row[]>();
  const request = isList(work) ? { queryArray: work, doRollBack: true } : { query: work };
  trySql<Row>(step, { ...request, ...more }).done((rows, reason) => {
    if (!reason) return answer.resolve(rows);
    if (!canFail) failToStore(step);
    const [first] = [work].flat(); // the reason doesn't name the statements of a list
    answer.reject(new Error(`The database has refused ${withoutSqlValues(String(first)).slice(0, REPORTED)}`));
  });
  return answer.promise();
}

/**
 * For steps of other modules, and for writes that the next sync makes up for. Resolves with the rows. After a failure there
 * are none, and `done` also gets the reason.
 */
export function trySql<Row extends object = SqlRow>(
  step: SyncStep,
  request: SqlRequest,
  listener?: Listener<Row[]>,
): Outcome<Row[]> {
  const { binds, dbSync = "default" } = request;
  const query = binds ? new Sql(SQLSchema.bindSQLParams(String(request.query ?? ""), binds)) : request.query;
  const answer = new Deferred<Row[]>().done((...told) => tell(step, listener, ...told));
  step.__serviceRequestCount++;
  inTurn(step, dbSync, (done) => {
    if (step.__stopped && [query, ...(request.queryArray ?? [])].some(changesCopy)) return done();
    runStatements<Row>({ ...request, query })
      .done((rows) => {
        done();
        step[guardOthers](() => void answer.resolve(rows));
        step._complete();
      })
      .fail((reason: ServiceRequestError | Error) => {
        done();
        step.__logger.error(`The database says: ${"response" in reason ? reason.response.data : reason}`);
        step[guardOthers](() => void answer.resolve([], reportFailure(step, query)));
        step._complete();
      });
  });
  return answer.promise();
}

/** For work outside a run: it doesn't wait for other statements, and they don't wait for it. */
export function trySqlAtOnce<Row extends object = SqlRow>(
  step: SyncStep,
  request: SqlRequest,
  listener?: Listener<Row[]>,
): Outcome<Row[]> {
  return trySql<Row>(step, { ...request, doRollBack: false, dbSync: null }, listener);
}

/**
 * Asks a service of the device, such as "Download". Resolves with its answer, which may be empty. After a failure this is
 * null, and `done` also gets the reason.
 */
export function askDevice<Type extends NativeRequestType>(
  step: SyncStep,
  type: Type,
  parameters?: Asked<Type>,
  listener?: Listener<unknown>,
): Outcome<unknown> {
  const answer = new Deferred<unknown>().done((...told) => tell(step, listener, ...told));
  const request = Facade.createRequest(`${type}Request`) as unknown as {
    execute(asked: unknown): Outcome<ServiceResponse>;
  };
  step.__serviceRequestCount++;
  request
    .execute(parameters)
    .done(({ data }) => step[guardOthers](() => void answer.resolve(data ?? "")))
    .fail(() => {
      const message = `${type} Request failed: ${JSON.stringify(parameters)}`;
      step.__onError(message);
      step[guardOthers](() => void answer.resolve(null, message));
    })
    .always(() => step._complete());
  return answer.promise();
}

export async function deleteFile(step: SyncStep, file: string): Promise<void> {
  if (file) await askDevice(step, "File", { operation: "DELETE", file });
}

export function tell(step: SyncStep, listener: Listener<never> | null | undefined, ...told: unknown[]): void {
  step[guardOthers](() => listener?.handler?.apply(listener.context ?? step, told as [never]));
}

/** Starts the work once all earlier work with the same key has called its `done`. */
export function inTurn(step: SyncStep, key: string | null, work: Work): void {
  const queueKey = key ?? Symbol("on its own");
  const queue = step.__syncBuffer.get(queueKey);
  if (queue) {
    queue.push(work);
    return;
  }
  step.__syncBuffer.set(queueKey, [work]);
  startNext(step, queueKey);
}

function startNext(step: SyncStep, key: string | symbol): void {
  const queue = step.__syncBuffer.get(key)!;
  queue[0]!.call(step, () => {
    queue.shift();
    if (queue.length > 0) startNext(step, key);
    else step.__syncBuffer.delete(key);
  });
}

/** Only the first reason is kept, since later failures mostly follow from it. */
function failToStore(step: SyncStep): void {
  step._fail();
  if (!step._getState("ERROR_MESSAGE")) step._setState("ERROR_MESSAGE", translateWords(NOT_STORED));
}

function reportFailure(step: SyncStep, query?: Sql): string {
  const message = `SQL Request failed: ${withoutSqlValues(String(query ?? ""))}`;
  step.__onError(message);
  return message;
}

function isList(work: Sql | readonly Sql[]): work is readonly Sql[] {
  return Array.isArray(work);
}

type NativeRequestType = {
  [Name in keyof ServiceRequests]: Name extends `${infer Type}Request` ? Type : never;
}[keyof ServiceRequests];

type Asked<Type extends string> = `${Type}Request` extends keyof ServiceRequests
  ? ServiceRequests[`${Type}Request`] extends { execute(asked: infer Question): unknown }
    ? Question
    : undefined
  : never;

/**
 * Whether a statement changes the temporary copy of a table. The copies have the same names in each run: after a run was
 * stopped, they belong to the next one.
 */
function changesCopy(statement?: Sql): boolean {
  return /^\s*(?:INSERT|REPLACE|UPDATE|DELETE|DROP|CREATE)\b[^('"]*\bTEMP__/i.test(String(statement));
}

function runStatements<Row extends object>(request: SqlRequest): Outcome<Row[]> {
  const { query, queryArray, queryParams, doRollBack } = request;
  try {
    return Facade.createSQLRequest()
      .execute<Row>({ query, queryArray, queryParams, doRollBack })
      .then(({ data }) => rowsOf<Row>(data));
  } catch (error) {
    return new Deferred<Row[]>().reject(error).promise(); // otherwise whatever waits behind it would wait for ever
  }
}

/** The container answers a batch with JSON text, and a statement that reads nothing with some message. */
function rowsOf<Row>(data: unknown): Row[] {
  const rows = typeof data === "string" ? readJsonWithLineBreaks(data) : data;
  return Array.isArray(rows) ? rows : [];
}
