import { DatetimeUtil } from "#lib/datetimeutils";
import { createQueue, Deferred, type Outcome, succeeds } from "#lib/utils";
import type { Sql } from "#lib/utils/sql-literal";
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
import { LogBook } from "./log-book.ts";
import { BOTH_LOGS, type LoggedRow, readRows } from "./logged-rows.ts";
import { tellsOfLoss } from "./notices.ts";
import { allIdsOf, currentIdOf, getOpenRecordRemoteIds } from "./open-records.ts";
import { notingChangedSince } from "./page-input.ts";
import { destinationOf } from "./which-log.ts";

export interface Changes {
  insertRecords?: Change[] | null;
  updateRecords?: Change[] | null;
  deleteRecords?: Change[] | null;
  /** Whether a sync is running, whose upload must not be disturbed. The synchronizer is asked if nothing is said. */
  isSuccessive?: boolean;
  /** A sync step moves or rewrites what the logs hold already. */
  isReplay?: boolean;
  /**
   * Statements that hold together with the log's rows, or not at all. Asked for when nobody waits any more, so that ids in
   * them are those of now.
   */
  alongside?(): string[];
  /** Gets a reason if the changes could not be written down; none where it is known too late, and a save's notes see to it. */
  callback?(reason?: unknown): void;
}

/** One call works at a time, since each merges its changes with the rows that it finds. */
const inTurn = createQueue();

/**
 * Writes changes down for the next data sync: one row for each record, whatever has happened to it. The ids in the
 * changes become those of the server, where it has given any. The outcome comes as soon as whoever reads the logs will find them
 * there.
 */
export function writeSyncRecords(changes?: Changes | null): Outcome<void> {
  const outcome = new Deferred<void>();
  if (!changes) return outcome.resolve().promise();
  outcome.always((reason?: unknown) => changes.callback?.(reason));
  const done = () => void outcome.resolve();
  inTurn(() => write(changes, done)).then(done, (reason) => {
    logger().error(`SERIOUS ERROR: Failed to insert/update record(s) into ClientSyncLog: ${reason}`);
    outcome.reject(reason);
  });
  return outcome.promise();
}

/** For a sync step that makes something else of what waits: no save is written down between reading and writing. */
export function rewriteLogs(recordIds: string[], rewrite: (changes: LoggedChange[]) => string[]): Promise<void> {
  return inTurn(async () => {
    const statements = recordIds.length > 0 ? rewrite((await readRows(recordIds)).map(parseSyncRecord)) : [];
    if (statements.length > 0) await runAsOne(statements);
  });
}

/** What writes down changes of which the logs can't hold anything yet, for a list of statements that is run elsewhere. */
export function statementsForNew(changes: Changes): Sql[] {
  return merge(changes, []);
}

/** Goes on with the next changes when these are in the logs. `onSent` hears when only the database can come before that. */
async function write(changes: Changes, onSent: () => void): Promise<void> {
  const all = listsOf(changes).flat();
  const logged = all[0]?.logged;
  if (all.length === 0 && !changes.alongside) return;
  if (logged && !changes.alongside && all.every((change) => change.logged === logged)) {
    const isNext = logged.sent === writesSent();
    const writing = runAsOne(merge(changes, logged.rows), logged.writes);
    // the save has left notes of them, and the line to the database keeps the order
    if (isNext) onSent();
    if (await succeeds(writing)) return;
  }
  const [rows] = await Promise.all([
    readRows(allIdsOfAll(all), allIdsOfAll(changes.deleteRecords ?? [])),
    takeStoredValues((changes.updateRecords ?? []).filter(({ logged }) => logged)),
  ]);
  await runAsOne(merge(changes, rows));
}

/** Of two saves that are written down in another order than they were stored in, the one that the record shows counts. */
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

/** What writes the changes down. Nothing waits here, so that changes and rows get the same ids, and the log is the right one. */
function merge(changes: Changes, rows: readonly LoggedRow[]): Sql[] {
  const asked = listsOf(changes);
  const stored = rows.map((row) => withServerIds(parseSyncRecord(row)));
  const [inserts, updates, deletes] = asked.map((list) => list.map(withServerIds)) as [Change[], Change[], Change[]];
  const { isReplay } = changes;
  const isSyncRunning = changes.isSuccessive ?? getConsole()?.getSyncImpl?.()?.isSuccessiveSyncEnabled() ?? false;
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

/** New lines of headers that are being deleted: the server would refuse them for good. */
function unsentLines(stored: readonly LoggedChange[], deletes: readonly Change[]): Change[] {
  const headers = new Set(deletes.map(({ Id }) => Id));
  const lines = stored.filter(({ Id, parentId }) => isLocalId(Id) && headers.has(parentId ?? "") && getTableForId(Id));
  return [...new Map(lines.map((line) => [line.Id, line])).values()];
}

/** Web services can't do anything for a record that never comes. Where the server has it, it may refuse the deletion. */
function callsOfUnsent(deletes: readonly Change[]): Sql[] {
  const Id = deletes.map((change) => change.Id).filter(isLocalId);
  return Id.length > 0 ? [deleteFrom("DpxWebServiceActionsLog", { Id })] : [];
}

/** Somebody else's change of a record is still there for the technician to decide about; what was refused is settled. */
function conflictsOfDeleted(Id: string[]): Sql[] {
  const disputed = { Id, error_type: "conflict" } as const;
  return [
    `${update("ClientSyncConflict", { operation: "delete", override_flag: "" }, disputed)} AND operation <> 'delete'`,
    `${deleteFrom("ClientSyncConflict", { Id })} AND error_type IS NOT 'conflict'`,
  ];
}

/** What the explorer has missed in a record is for the server to say, once somebody has saved it elsewhere. */
function completed(changes: readonly Change[]): Sql[] {
  return changes.length > 0 ? [deleteFrom("ClientSyncLogTransient", { Id: allIdsOfAll(changes) })] : [];
}

/**
 * Who goes on with a record has not meant to give it up: the technician is asked anew. Where the server has refused a change, they
 * have corrected it: it is sent again by itself.
 */
function openedDecisions(saved: readonly Change[]): Sql[] {
  if (saved.length === 0) return [];
  const Id = allIdsOfAll(saved);
  const refused = { Id, operation: "update", error_type: "error" } as const;
  return [
    `${update("ClientSyncConflict", { override_flag: "CLIENT_OVERRIDE" }, refused)}
      AND coalesce(override_flag, '') = '' AND NOT ${tellsOfLoss()}`,
    `${update("ClientSyncConflict", { override_flag: "" }, { Id, override_flag: ["SERVER_OVERRIDE", "CLIENT_DELETE"] })}
      AND Id IN (SELECT Id FROM ${BOTH_LOGS})`,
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
