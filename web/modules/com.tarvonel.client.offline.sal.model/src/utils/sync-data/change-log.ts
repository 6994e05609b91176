import { DatetimeUtil } from "#lib/datetimeutils";
import { Deferred, type Outcome } from "#lib/utils";
import type { Row } from "../../tables.ts";
import { getConsole } from "../colleagues.ts";
import { execQuery, logger, runAsOne } from "../query.ts";
import { deleteFrom } from "../statements.ts";
import { type Change, type FieldValues, type LoggedChange, parseSyncRecord } from "./change.ts";
import { LogBook } from "./log-book.ts";
import { allIdsOf, currentIdOf, getOpenRecordRemoteIds } from "./open-records.ts";

export interface Changes {
  insertRecords?: Change[] | null;
  updateRecords?: Change[] | null;
  deleteRecords?: Change[] | null;
  /** Whether a sync is running, whose upload must not be disturbed. The synchronizer is asked if nothing is said. */
  isSuccessive?: boolean;
  /** The running sync has brought these changes. */
  isServerUpdates?: boolean;
  /** A sync step moves or rewrites what the logs hold already. */
  isReplay?: boolean;
  /** Gets a reason if the changes could not be written down. */
  callback?(reason?: unknown): void;
}

/** One call works at a time, since each merges its changes with the rows that it finds. */
let latest: Promise<void> = Promise.resolve();

/**
 * Writes changes down for the next data sync: one row for each record, whatever has happened to it. The ids in the
 * changes become those of the server, where it has given any.
 */
export function writeSyncRecords(changes?: Changes | null): Outcome<void> {
  const outcome = new Deferred<void>();
  if (!changes) return outcome.resolve().promise();
  outcome.always((reason?: unknown) => changes.callback?.(reason));
  const writing = latest.then(() => write(changes));
  latest = writing.catch(() => {}); // the next one's turn comes in any case
  writing.then(
    () => void outcome.resolve(),
    (reason) => {
      logger().error(`SERIOUS ERROR: Failed to insert/update record(s) into ClientSyncLog: ${reason}`);
      outcome.reject(reason);
    },
  );
  return outcome.promise();
}

async function write(changes: Changes): Promise<void> {
  const { isServerUpdates, isReplay } = changes;
  const isSuccessive = changes.isSuccessive ?? getConsole()?.getSyncImpl?.()?.isSuccessiveSyncEnabled() ?? false;
  const [inserts, updates, deletes] = [changes.insertRecords, changes.updateRecords, changes.deleteRecords].map(
    (list) => (list ?? []).map(withServerIds),
  ) as [Change[], Change[], Change[]];
  const all = [...inserts, ...updates, ...deletes];
  if (all.length === 0) return;

  const now = DatetimeUtil.getCurrentDatetimeGMT();
  const stored = await readStored(all);
  const bookOf = (side: LogBook["side"]) =>
    new LogBook(
      side,
      now,
      stored.filter(({ changeType }) => (changeType ?? "upload") === side),
    );
  const upload = bookOf("upload");
  const waiting = bookOf(isSuccessive && isServerUpdates ? "server" : "client");
  const bookFor = (change: Change) => {
    // an edit from during the last sync still has to be replayed: what is newer queues up behind it
    const hasToQueue = !isReplay && waiting.holds(change);
    return isSuccessive || hasToQueue ? waiting : upload;
  };
  for (const change of inserts) bookFor(change).insert(change);
  for (const change of updates) bookFor(change).update(change);
  for (const change of deletes) bookFor(change).delete(change);

  const intents = all.flatMap((change) => change.intents ?? []);
  const forget = intents.length > 0 ? [deleteFrom("ClientWriteIntent", { local_id: intents })] : [];
  await runAsOne([...upload.statements(), ...waiting.statements(), ...forget]);
}

/** The rows that either log holds of the changed records. */
async function readStored(changes: readonly Change[]): Promise<LoggedChange[]> {
  const columns = "Id, parent_id, record_type, operation, modified_at, old_values, new_values";
  const ids = changes.flatMap(({ Id }) => allIdsOf(Id));
  const rows = await execQuery<Row<"ClientSuccSyncLog">>({
    query: `SELECT ${columns}, NULL AS object_name, NULL AS change_type FROM ClientSyncLog WHERE Id IN (?)
      UNION ALL SELECT ${columns}, object_name, change_type FROM ClientSuccSyncLog WHERE Id IN (?)`,
    queryBinds: [ids, ids],
  });
  return rows.map((row) => withServerIds(parseSyncRecord(row)));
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
