/** Small values that outlive the page, in the table `ClientCache`. Failures are only logged. */

import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import { reportUnreadable } from "../meta-data/object-maps.ts";
import { execQuery, logger, readOrRetry, runAsOne } from "../query.ts";
import { deleteFrom, insertInto } from "../statements.ts";

export type CacheValue = string | number | boolean | Date | null | undefined;

/** Deletes the values that were made from a configuration. */
export const FORGET_CONFIGURATION = sql`DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'`;

export function writeToDBCache(
  key: string,
  value: CacheValue,
  callback?: () => void,
  context?: unknown,
): Outcome<void> {
  return whenDone(runAsOne(caching(key, String(value ?? ""))), callback, context);
}

/**
 * The statements that store a value. Run both or none: a value that is missing after a crash may look like an
 * unfinished first sync.
 */
export function caching(key: string, value: string, table = "ClientCache"): Sql[] {
  return [deleteFrom(table, { key }), insertInto(table, { key, value })];
}

export function writeObjectToDBCache(
  key: string,
  value: unknown,
  callback?: () => void,
  context?: unknown,
): Outcome<void> {
  return writeToDBCache(key, KLOR.toJSON(value), callback, context);
}

/** The stored text, or null. */
export function readFromDBCache(
  key: string,
  callback?: (value: string | null) => void,
  context?: unknown,
): Outcome<string | null> {
  // if the explorer has a database of its own, it spells this column differently
  const query = sql`SELECT value AS value FROM ClientCache WHERE key = ${key} LIMIT 1`;
  const stored = readOrRetry<Row<"ClientCache">>({ query }).then(([row]) => row?.value ?? null);
  const value = withFallback(stored, (reason) => {
    reportUnreadable("ClientCache", reason);
    return null;
  });
  return callback ? value.done((text) => callback.call(context, text)) : value;
}

/** The stored value: parsed if it is JSON, and any other text as it is. */
export function readObjectFromDBCache<Value = unknown>(
  key: string,
  callback?: (value: Value | null) => void,
  context?: unknown,
): Outcome<Value | null> {
  const value = readFromDBCache(key).then((text) => KLOR.toObject<Value | null>(text));
  return callback ? value.done((object) => callback.call(context, object)) : value;
}

export function deleteFromDBCache(key: string, callback?: () => void, context?: unknown): Outcome<void> {
  return whenDone(execQuery({ query: deleteFrom("ClientCache", { key }) }), callback, context);
}

function whenDone(work: Outcome, callback?: () => void, context?: unknown): Outcome<void> {
  const done = withFallback(
    work.then(() => undefined),
    (reason) => logger().error(reason),
  );
  return callback ? done.done(() => callback.call(context)) : done;
}
