import { DatetimeUtil } from "#lib/datetimeutils";
import { createQueue, Deferred, type Outcome, succeeds } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { writesSent } from "../../nativeservice.ts";
import { getConsole } from "../colleagues.ts";
import { compareRows } from "../data/writing/compare-rows.ts";
import { notingDiscarded } from "../data/writing/dependent-records.ts";
import { readStoredRows } from "../data/writing/updated-values.ts";
import { shareDescribe } from "../meta-data/describes.ts";
import { getTableForId } from "../meta-data/object-maps.ts";
import { logger, runAsOne } from "../query.ts";
import { deleteFrom, update } from "../statements.ts";
import { type Change, type FieldValues, isLocalId, type LoggedChange, parseSyncRecord } from "./change.ts";
import { showInExplorer } from "./explorer-copies.ts";
import { LogBook } from "./log-book.ts";
import { BOTH_LOGS, type LoggedRow, readLoggedRows } from "./logged-rows.ts";
import { tellsOfLoss } from "./notices.ts";
import { allIdsOf, currentIdOf, getOpenRecordRemoteIds } from "./open-records.ts";
import { notingChangedSince } from "./page-input.ts";
import { destinationOf } from "./which-log.ts";

export interface Changes {
  insertRecords?: Change[] | null;
  updateRecords?: Change[] | null;
  deleteRecords?: Change[] | null;
  /** Whether a sync is running: its upload must not be disturbed. By default the synchronizer is asked. */
  isSuccessive?: boolean;
  /** Set for changes that a running sync has received. Nothing is logged for them, since the server has them. */
  isServerUpdates?: boolean;
  /** Set by sync steps that move or rewrite changes in the logs. */
  isReplay?: boolean;
  /**
   * Statements that run in one transaction with those of the log. This is called just before, so that the ids in them
   * are current.
   */
  alongside?(): Sql[];
  /**
   * Called once the changes are logged, or with a reason if they can't be. It isn't told of later failures, which the
   * save's own notes make up for.
   */
  callback?(reason?: unknown): void;
}

/** Runs one call at a time, since each merges its changes with the rows that it finds. */
const inTurn = createQueue();

/**
 * Logs changes for the next data sync: one row for each record, whatever has happened to it. Ids in the changes are
 * replaced by the server's, if it has given any. The outcome is resolved as soon as every later query of the logs will
 * find the changes.
 */
export function writeSyncRecords(changes?: Changes | null): Outcome<void> {
  const outcome = new Deferred<void>();
  if (!changes) return outcome.resolve().promise();
  outcome.always((reason?: unknown) => changes.callback?.(reason));
  const done = () => void outcome.resolve();
  const work = async () => {
    if (changes.isServerUpdates && isDuringSync(changes)) return;
    await write(changes, done);
    if (!changes.isReplay) showInExplorer(changes.updateRecords ?? []);
  };
  inTurn(work).then(done, (reason) => {
    logger().error(`SERIOUS ERROR: Failed to insert/update record(s) into ClientSyncLog: ${reason}`);
    outcome.reject(reason);
  });
  return outcome.promise();
}

/**
 * Lets a sync step change what waits in the logs, and returns the rows of its last statement. No save is logged between its
 * reading and its writing.
 */
export function rewriteLogs<Row extends object>(
  recordIds: readonly string[],
  rewrite: (changes: LoggedChange[]) => Sql[],
): Promise<Row[]> {
  return inTurn(async () => {
    const statements = recordIds.length > 0 ? rewrite((await readLoggedRows([...recordIds])).map(parseSyncRecord)) : [];
    return statements.length > 0 ? await runAsOne<Row>(statements) : [];
  });
}

/** The statements that log changes of records that aren't in the logs yet, for callers that run them together with others. */
export function statementsForNew(changes: Changes): Sql[] {
  return merge(changes, []);
}

/** Resolves when the changes are in the logs. Calls `onSent` as soon as every later query of the logs will find them. */
async function write(changes: Changes, onSent: () => void): Promise<void> {
  const all = listsOf(changes).flat();
  const logged = all[0]?.logged;
  if (all.length === 0 && !changes.alongside) return;
  if (logged && !changes.alongside && all.every((change) => change.logged === logged)) {
    const isNext = logged.sent === writesSent();
    const writing = runAsOne(merge(changes, logged.rows), logged.writes);
    // nothing can get lost: the save has noted the changes, and the database runs statements in the order in which they
    // were sent
    if (isNext) onSent();
    if (await succeeds(writing)) return;
  }
  const [rows] = await Promise.all([
    readLoggedRows(allIdsOfAll(all), allIdsOfAll(changes.deleteRecords ?? [])),
    takeStoredValues((changes.updateRecords ?? []).filter(({ logged }) => logged)),
  ]);
  await runAsOne(merge(changes, rows));
}

/** Takes the values from the stored records: two saves may be logged in another order than they were stored in. */
async function takeStoredValues(updates: readonly Change[]): Promise<void> {
  const stored = await readStoredRows(allIdsOfAll(updates));
  for (const { Id, objectName, newValues } of updates) {
    const row = allIdsOf(Id)
      .map((id) => stored.get(id))
      .find((row) => row?.["Id"]);
    if (!row || !objectName || !newValues) continue;
    const { fields } = await shareDescribe(objectName);
    const values = compareRows({}, row, fields).newValues;
    for (const field of Object.keys(newValues)) if (field !== "Id") newValues[field] = values[field] ?? "";
  }
}

function listsOf({ insertRecords, updateRecords, deleteRecords }: Changes): Change[][] {
  return [insertRecords, updateRecords, deleteRecords].map((list) => list ?? []);
}

/** The statements that log the changes. Nothing is awaited here, so that the ids and the choice of the log fit together. */
function merge(changes: Changes, rows: readonly LoggedRow[]): Sql[] {
  const asked = listsOf(changes);
  const stored = rows.map((row) => withServerIds(parseSyncRecord(row)));
  const [inserts, updates, deletes] = asked.map((list) => list.map(withServerIds)) as [Change[], Change[], Change[]];
  const { isReplay } = changes;
  const isSyncRunning = isDuringSync(changes);
  const now = DatetimeUtil.getCurrentDatetimeGMT();
  const books = { upload: new LogBook("upload", now, stored), client: new LogBook("client", now, stored) };
  const destination = ({ Id }: Change) => destinationOf(Id, stored, { isSyncRunning, isReplay });
  for (const change of [...inserts, ...updates]) books[destination(change).log].write(change, inserts.includes(change));
  const lines = unsentLines(stored, deletes);
  for (const change of [...deletes, ...lines]) {
    const { log, isKnown } = destination(change);
    books[log].delete(change, isKnown);
  }

  const intents = asked.flat().flatMap((change) => change.intents ?? []);
  return [
    ...completed(isReplay ? deletes : [...inserts, ...updates, ...deletes]),
    ...(changes.alongside?.() ?? []),
    ...books.upload.statements(),
    ...books.client.statements(),
    ...lines.flatMap(({ Id }) => deleteFrom<string>(getTableForId(Id)!, { Id: allIdsOf(Id) })),
    ...(deletes.length > 0 ? conflictsOfDeleted(allIdsOfAll([...deletes, ...lines])) : []),
    ...deletes.flatMap(({ Id }) => notingDiscarded(Id)),
    ...callsOfUnsent([...deletes, ...lines]),
    ...(isReplay ? [] : openedDecisions([...inserts, ...updates])),
    ...(isReplay ? [] : notingChangedSince(updates)),
    ...(intents.length > 0 ? [deleteFrom("ClientWriteIntent", { local_id: intents })] : []),
  ];
}

function isDuringSync({ isSuccessive }: Changes): boolean {
  return isSuccessive ?? getConsole()?.getSyncImpl?.()?.isSuccessiveSyncEnabled() ?? false;
}

/** New lines of headers that are being deleted: the server would refuse them for good. */
function unsentLines(stored: readonly LoggedChange[], deletes: readonly Change[]): Change[] {
  const headers = new Set(deletes.map(({ Id }) => Id));
  const lines = stored.filter(({ Id, parentId }) => isLocalId(Id) && headers.has(parentId ?? "") && getTableForId(Id));
  return [...new Map(lines.map((line) => [line.Id, line])).values()];
}

/**
 * Forgets the web service calls of new records that the server will never get. Those of known records stay, since the
 * server may refuse the deletion.
 */
function callsOfUnsent(deletes: readonly Change[]): Sql[] {
  const Id = deletes.map((change) => change.Id).filter(isLocalId);
  return Id.length > 0 ? [deleteFrom("DpxWebServiceActionsLog", { Id })] : [];
}

/**
 * Conflicts of deleted records. If somebody else has changed the record, the question stays, but is about the deletion. If
 * the server has refused an earlier change, that doesn't matter any more.
 */
function conflictsOfDeleted(Id: string[]): Sql[] {
  const disputed = { Id, error_type: "conflict" } as const;
  return [
    update("ClientSyncConflict", { operation: "delete", override_flag: "" }, disputed, sql`operation <> 'delete'`),
    deleteFrom("ClientSyncConflict", { Id }, sql`error_type IS NOT 'conflict'`),
  ];
}

/**
 * The explorer holds back records that lack a value. Once such a record has been saved in the application, it is sent
 * all the same: the server may object.
 */
function completed(changes: readonly Change[]): Sql[] {
  return changes.length > 0 ? [deleteFrom("ClientSyncLogTransient", { Id: allIdsOfAll(changes) })] : [];
}

/**
 * If the technician goes on working on a record that they had decided to give up, they are asked again. If the server
 * had refused a change, the new one counts as its correction, and is sent without a question.
 */
function openedDecisions(saved: readonly Change[]): Sql[] {
  if (saved.length === 0) return [];
  const Id = allIdsOfAll(saved);
  const refused = { Id, operation: "update", error_type: "error" } as const;
  const isOpen = sql`coalesce(override_flag, '') = '' AND NOT ${tellsOfLoss()}`;
  const givenUp = { Id, override_flag: ["SERVER_OVERRIDE", "CLIENT_DELETE"] };
  return [
    update("ClientSyncConflict", { override_flag: "CLIENT_OVERRIDE" }, refused, isOpen),
    update("ClientSyncConflict", { override_flag: "" }, givenUp, sql`Id IN (SELECT Id FROM ${BOTH_LOGS})`),
  ];
}

function allIdsOfAll(changes: readonly Change[]): string[] {
  return changes.flatMap(({ Id }) => allIdsOf(Id));
}

function withServerIds<Item extends Change>(change: Item): Item {
  change.localId = change.Id;
  change.Id = currentIdOf(change.Id);
  if (change.parentId) change.parentId = currentIdOf(change.parentId);
  putServerIds(change.oldValues);
  putServerIds(change.newValues);
  return change;
}

function putServerIds(values?: FieldValues | null): void {
  const serverIds = getOpenRecordRemoteIds();
  for (const [field, value] of Object.entries(values ?? {})) {
    if (typeof value === "string" && Object.hasOwn(serverIds, value)) values![field] = serverIds[value];
  }
}
