import { BaseObject } from "#lib/api";
import { createQueue, KLOR, type Outcome } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { updateOf } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/other-application";
import { nameStatement } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/reading/record-names";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import {
  deleteFrom,
  insertIfNotUpdated,
  insertInto,
  selectFrom,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Change, isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { changeInFerrodesk } from "../ferrodesk.ts";
import { host } from "../host.ts";
import { readRows } from "../read-rows.ts";
import { changeLog, currentIdOf, withServerIds } from "./change-log.ts";
import { isComplete, type RequiredFields } from "./complete-records.ts";
import { notingEdit, notingReferences } from "./noted-edits.ts";
import {
  addingEntry,
  type LoggedRecord,
  markingPending,
  readEntries,
  readIdsOnTheirWay,
  removingEntries,
} from "./own-log.ts";
import { type Edit, type Planned, planEdits } from "./planned-edit.ts";

/** Writes all edits or fails, as `SyncData.writeRecords`. */
export type WriteEdits = (edits: readonly Edit[], alongside?: () => Sql[]) => Promise<void>;

const inTurn = createQueue();

/** Stores the technician's edits, together with what the next sync has to know about them. */
export class SyncData extends BaseObject {
  /**
   * Writes all edits or fails. In the application's window, they go into the application's change log. A record that lacks a
   * required value is stored, but waits in `ClientSyncLogTransient` until it has one. The statements of `alongside` run in the
   * same transaction.
   */
  static async writeRecords(edits: readonly Edit[], alongside?: () => Sql[]): Promise<void> {
    return SyncData.inTurn(() => write(edits, alongside));
  }

  /** For an office's own code that has written records itself: the next sync sends each of them whole. */
  static async createSyncLogs(
    objectName: string,
    recordIds: readonly string[],
    operation: Edit["operation"],
    required?: RequiredFields,
  ): Promise<unknown> {
    if (operation === "delete") return Promise.all(recordIds.map(SyncData.deleteSyncLog));
    return SyncData.inTurn(() => logStored(objectName, recordIds, required));
  }

  /** Keeps the next sync from sending the record. */
  static async deleteSyncLog(recordId: string): Promise<void> {
    const removal = removingEntries(changeLog().allIdsOf(recordId));
    await SyncData.inTurn(() => runAsOne([...removal, ...(host() ? [] : [markingPending()])]));
    tellStatus(recordId, true);
  }

  /** The office may have stopped requiring the value that a record waits for. The next sync can then send the record. */
  static async reviewIncomplete(): Promise<void> {
    const waiting = await readRows<LoggedRecord>(sql`SELECT * FROM ClientSyncLogTransient`);
    for (const [objectName, entries] of groupsOf(waiting, ({ ObjectName }) => ObjectName)) {
      const stored = await readRows(selectFrom<string>(objectName, { Id: entries.map(({ Id }) => Id) }));
      const review = stored.map((row) => ({ objectName, operation: "update" as const, values: { Id: row.Id } }));
      await SyncData.writeRecords(review).catch(() => {}); // they keep waiting
    }
  }

  /**
   * Runs one piece of work after another, since each edit builds on the result of the one before. Work that reads what its edits
   * depend on, such as the parts of a machine, gets the function to write them with: in there, `writeRecords` would wait forever.
   */
  static inTurn<Result>(work: (write: WriteEdits) => PromiseLike<Result>): Promise<Result> {
    return inTurn(() => work(write));
  }

  /** Returns a row if the record lacks a required value. */
  static getSyncLogTransient(recordId: string): Outcome<{ Id: string }[]> {
    const ids = changeLog().allIdsOf(recordId);
    const query = sql`SELECT Id FROM ClientSyncLogTransient WHERE Id IN (${ids})`;
    return execQuery<{ Id: string }>({ query });
  }
}

async function write(edits: readonly Edit[], alongside?: () => Sql[]): Promise<void> {
  const planned = await planEdits(edits);
  if (planned.length > 0) await keep(planned, alongside);
}

async function logStored(objectName: string, recordIds: readonly string[], required?: RequiredFields): Promise<void> {
  const { fields } = await shareDescribe(objectName);
  const Id = recordIds.flatMap(changeLog().allIdsOf);
  const rows = await execQuery<Planned["values"] & SqlRow>({ query: selectFrom<string>(objectName, { Id }) });
  const planned = rows.map((values): Planned => {
    const operation = isLocalId(values.Id) ? "insert" : "update";
    return { objectName, operation, values, fields, isComplete: isComplete(values, fields, required), isStored: true };
  });
  if (planned.length > 0) await keep(planned);
}

async function keep(planned: readonly Planned[], alongside: () => Sql[] = () => []): Promise<void> {
  if (host()) await writeWithApplication(planned, alongside);
  else {
    await refuseSent(planned);
    const waiting = await readEntries(planned.flatMap(({ values }) => changeLog().allIdsOf(values.Id)));
    const entries = planned.flatMap((edit) => [...notingEdit(edit, waiting), ...notingReferences(edit)]);
    await runAsOne([...planned.flatMap(rowStatements), ...entries, markingPending(), ...alongside()]);
    void showInFerrodesk(planned);
  }
  for (const { values, isComplete: valid } of planned) tellStatus(values.Id, valid);
}

/** A new record that is on its way to the org, or has just arrived there, can't be deleted: it would come back. */
async function refuseSent(planned: readonly Planned[]): Promise<void> {
  const doomed = planned.filter(({ operation, values }) => operation === "delete" && isLocalId(values.Id));
  if (doomed.length === 0) return;
  const sent = await readIdsOnTheirWay();
  const id = doomed.map(({ values }) => values.Id).find((each) => sent.includes(each) || !isLocalId(currentIdOf(each)));
  if (id) throw new Error(`The org may know ${id} already`);
}

/**
 * Changes to a record from the explorer and from the application share one entry. During a sync, they wait together until it
 * ends.
 */
async function writeWithApplication(planned: readonly Planned[], alongside: () => Sql[]): Promise<void> {
  const changes = (operation: Edit["operation"]) =>
    planned.filter((each) => each.operation === operation).flatMap(changeOf);
  await changeLog().writeSyncRecords({
    insertRecords: changes("insert"),
    updateRecords: changes("update"),
    deleteRecords: changes("delete"),
    alongside: () => [
      ...[notingDispute, rowStatements, incompleteEntry].flatMap((statements) => planned.flatMap(statements)),
      ...alongside(),
    ],
  });
}

/** Notes whether others have changed the same fields since the page was read, as the application's own pages do. */
function notingDispute({ objectName, operation, values: { Id, ...values }, fields, asRead: known }: Planned): Sql[] {
  if (operation !== "update" || fields.length === 0 || !known) return [];
  return changeLog().notingDispute({ Id: currentIdOf(Id), objectName, values, known });
}

/** Empty if the edit changes nothing. */
function changeOf({ objectName, operation, values: { Id }, fields, difference }: Planned): Change[] {
  if (operation !== "update") return [{ Id, objectName }];
  return fields.length > 0 ? [{ Id, objectName, ...difference }] : [];
}

/** Called at the moment of writing, so that all ids are current. */
function rowStatements({ objectName, operation, values, fields, before, isStored }: Planned): Sql[] {
  if (isStored) return [];
  const Id = changeLog().allIdsOf(values.Id);
  if (operation === "delete") {
    return [
      deleteFrom<string>(objectName, { Id }),
      deleteFrom("SFRecordName", { Id }),
      deleteFrom("SyncDependentLog", { parent_record_id: Id }),
    ];
  }
  const row = withServerIds(values);
  const naming = values["Name"] ? [nameStatement({ Id: Id[0]!, Name: String(values["Name"]) })] : [];
  if (operation === "insert") return [insertInto<string>(objectName, row), ...naming];
  if (fields.length === 0) return [];
  // the record may be stored under both of its ids, or a sync may have removed it
  const assignments = Object.entries(row).map(([column, value]) => sql`${sqlName(column)} = ${value}`);
  const updating = sql`UPDATE OR REPLACE ${sqlName(objectName)} SET ${assignments} WHERE Id IN (${Id})`;
  return [updating, insertIfNotUpdated<string>(objectName, { ...withServerIds(before ?? {}), ...row }), ...naming];
}

function incompleteEntry({ objectName, values, isComplete }: Planned): Sql[] {
  const ids = changeLog().allIdsOf(values.Id);
  const removal = deleteFrom("ClientSyncLogTransient", { Id: ids });
  return isComplete ? [removal] : [removal, addingEntry("ClientSyncLogTransient", ids[0]!, objectName)];
}

/** Makes the same changes in Ferrodesk, except to new records, which only the explorer has. */
async function showInFerrodesk(planned: readonly Planned[]): Promise<void> {
  const changes = planned.filter(
    ({ operation, values, fields, isStored }) =>
      operation === "update" && !isLocalId(values.Id) && fields.length > 0 && !isStored,
  );
  await changeInFerrodesk(changes.map(({ objectName, values }) => updateOf(objectName, values)));
}

function tellStatus(id: string, valid: boolean): void {
  const recordId = currentIdOf(id);
  const msg = `Record ${recordId} saved (${valid ? "ClientSyncLog" : "ClientSyncLogTransient"})`;
  const sync = KLOR.getClient().getServiceInstance("com.tarvonel.client.asterwell.sync");
  sync?.notify({ type: "recordstatus", recordId, valid, msg });
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.utils").Class("SyncData", SyncData);
