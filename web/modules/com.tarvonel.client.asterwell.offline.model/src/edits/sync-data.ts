import { BaseObject } from "#lib/api";
import { createQueue, Deferred, KLOR, type Outcome } from "#lib/utils";
import type { Sql } from "#lib/utils/sql-literal";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { nameStatement } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/reading/record-names";
import { columnValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import {
  compareRows,
  type StoredRow,
  type UpdatedValues,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/compare-rows";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import {
  type DescribedField,
  shareDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import {
  deleteFrom,
  insertIfNotUpdated,
  insertInto,
  selectFrom,
  update,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import {
  type Change,
  type FieldValues,
  isLocalId,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { isFormOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { requiredFields } from "../configuration/listed-fields.ts";
import { readConfiguration } from "../configuration/stored-configuration.ts";
import { changeInFerrodesk, updateOf } from "../ferrodesk.ts";
import { host } from "../host.ts";
import { readRows } from "../read-rows.ts";
import type { Values } from "../requests.ts";
import { changeLog, currentIdOf } from "./change-log.ts";
import { isComplete, type RequiredFields } from "./complete-records.ts";
import {
  addingEntry,
  baseIn,
  type LoggedRecord,
  logged,
  markingPending,
  openingDecision,
  readEntries,
  readIdsOnTheirWay,
  removingEntries,
} from "./own-log.ts";

/** A change of one record. */
export interface Edit {
  objectName: string;
  operation: "insert" | "update" | "delete";
  /** The record's id, and the columns that are written. An update leaves all others as they are. */
  values: Values & { Id: string };
  /** The fields that the page asks for on which the edit was made. */
  required?: RequiredFields;
  /** The whole record as the page has read it. A sync may have removed it since. */
  asRead?: Values;
}

/** An edit with what it really changes. */
interface Planned extends Edit {
  fields: readonly DescribedField[];
  /** What an update changes, and how it was before. */
  difference?: Pick<UpdatedValues, "oldValues" | "newValues">;
  /** All columns that an update has found. */
  before?: StoredRow;
  isComplete: boolean;
  /** The record is written already, and only the log lacks it. */
  isStored?: boolean;
}

/** Stores the technician's edits, together with what the next sync has to know of them. */
export class SyncData extends BaseObject {
  /**
   * Writes all of it or fails. In the application's window the change log is the application's own. A record that lacks a
   * required value is stored, and waits in `ClientSyncLogTransient` until it has got one.
   */
  static writeRecords(edits: readonly Edit[]): Promise<void> {
    return SyncData.inTurn(() => write(edits));
  }

  /** For an office's own code that has written records by itself: the next sync sends the whole of each. */
  static createSyncLogs(
    objectName: string,
    recordIds: readonly string[],
    operation: Edit["operation"],
    required?: RequiredFields,
  ): Outcome<unknown> {
    const work: Promise<unknown> =
      operation === "delete"
        ? Promise.all(recordIds.map(SyncData.deleteSyncLog))
        : SyncData.inTurn(() => logStored(objectName, recordIds, required));
    return Deferred.of(work).promise();
  }

  /** The next sync won't send the record. */
  static deleteSyncLog(recordId: string): Outcome<void> {
    const removal = removingEntries(changeLog().allIdsOf(recordId));
    const work = SyncData.inTurn(() => runAsOne([...removal, ...(host() ? [] : [markingPending()])]));
    return Deferred.of(work).then(() => tellStatus(recordId, true));
  }

  /** The office may no longer ask for the value that a record waits for: then that one goes with the next sync. */
  static async reviewIncomplete(): Promise<void> {
    const waiting = await readRows<LoggedRecord>("SELECT * FROM ClientSyncLogTransient");
    for (const [objectName, entries] of groupsOf(waiting, ({ ObjectName }) => ObjectName)) {
      const stored = await readRows(selectFrom<string>(objectName, { Id: entries.map(({ Id }) => Id) }));
      const review = stored.map((row) => ({ objectName, operation: "update" as const, values: { Id: row.Id } }));
      await SyncData.writeRecords(review).catch(() => {}); // they go on waiting
    }
  }

  /** Runs one piece of work after the other, since each edit builds on what the one before has left. */
  static readonly inTurn = createQueue();

  /** Has a row when the record lacks a required value. */
  static getSyncLogTransient(recordId: string): Outcome<{ Id: string }[]> {
    const query = selectFrom("ClientSyncLogTransient", { Id: changeLog().allIdsOf(recordId) }).replace("*", "Id");
    return execQuery<{ Id: string }>({ query });
  }
}

async function write(given: readonly Edit[]): Promise<void> {
  const edits = await withRequired(given);
  const stored = await readStored(edits);
  const planned = await Promise.all(edits.map((edit) => plan(edit, stored)));
  if (planned.length > 0) await keep(planned);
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

async function keep(planned: readonly Planned[]): Promise<void> {
  if (host()) await writeWithApplication(planned);
  else {
    await refuseSent(planned);
    const waiting = await readEntries(planned.flatMap(({ values }) => changeLog().allIdsOf(values.Id)));
    const entries = planned.flatMap((edit) => [...ownEntries(edit, waiting), ...localReferences(edit)]);
    await runAsOne([...planned.flatMap(rowStatements), ...entries, markingPending()]);
    void showInFerrodesk(planned);
  }
  for (const { values, isComplete: valid } of planned) tellStatus(values.Id, valid);
}

/** A record that waits for a value goes on waiting when it is moved, or changed elsewhere than on its page. */
async function withRequired(edits: readonly Edit[]): Promise<readonly Edit[]> {
  const { allIdsOf } = changeLog();
  const elsewhere = edits.filter(({ operation, required }) => operation === "update" && !required);
  if (elsewhere.length === 0) return edits;
  const Id = elsewhere.flatMap(({ values }) => allIdsOf(values.Id));
  const rows = await execQuery<{ Id: string }>({ query: selectFrom("ClientSyncLogTransient", { Id }) });
  if (rows.length === 0) return edits;
  const waiting = new Set(rows.flatMap((row) => allIdsOf(row.Id)));
  const configuration = await readConfiguration("user");
  return edits.map((edit) => {
    const required = edit.required ?? requiredFields(configuration, edit.objectName);
    return waiting.has(edit.values.Id) ? { ...edit, required } : edit;
  });
}

/** A new record that is on its way to the org, or has just arrived there, can't be deleted any more: it would come back. */
async function refuseSent(planned: readonly Planned[]): Promise<void> {
  const doomed = planned.filter(({ operation, values }) => operation === "delete" && isLocalId(values.Id));
  if (doomed.length === 0) return;
  const sent = await readIdsOnTheirWay();
  const id = doomed.map(({ values }) => values.Id).find((each) => sent.includes(each) || !isLocalId(currentIdOf(each)));
  if (id) throw new Error(`The org may know ${id} already`);
}

/** The records that are to be changed, by their ids. */
async function readStored(edits: readonly Edit[]): Promise<Map<string, StoredRow>> {
  const updates = edits.filter(({ operation }) => operation === "update");
  const found = [...groupsOf(updates, ({ objectName }) => objectName)].map(([name, own]) => {
    const Id = own.flatMap(({ values }) => changeLog().allIdsOf(values.Id));
    return execQuery<StoredRow>({ query: selectFrom<string>(name, { Id }) });
  });
  return new Map((await Promise.all(found)).flat().map((row) => [String(row["Id"]), row]));
}

/** Of a known record only what differs is written: somebody else may be changing the rest. */
async function plan(edit: Edit, stored: ReadonlyMap<string, StoredRow>): Promise<Planned> {
  const { objectName, operation, values, required, asRead } = edit;
  if (operation === "delete") return { ...edit, fields: [], isComplete: true };
  const isInsert = operation === "insert";
  const describe = await shareDescribe(objectName);
  const given = isInsert ? describe.fields : describe.fields.filter(({ name }) => name in values);
  const columns = columnValues(values, { ...describe, fields: given }, isInsert);
  const fillable = given.filter(({ type }) => type !== "boolean");
  for (const { name } of fillable) columns[name] ??= ""; // null would mean that nobody knows
  const ids = changeLog().allIdsOf(values.Id);
  const row = ids.map((id) => stored.get(id)).find(Boolean);
  const canComeBack = asRead && !isLocalId(ids[0]!); // without what was read, it would have no name
  if (!isInsert && !row && !canComeBack) throw new Error(`The record ${values.Id} has been deleted`);
  const before = row ?? (asRead ? (columnValues(asRead, describe, false) as StoredRow) : {});
  const difference = compareRows(before, { ...columns, Id: values.Id } as StoredRow, given);
  const fields = isInsert ? given : given.filter(({ name }) => name !== "Id" && name in difference.newValues);
  const written = Object.fromEntries(fields.map(({ name }) => [name, columns[name]]));
  const cleared = Object.entries(columns).map(([name, value]) => [name, value ?? ""]);
  const after: SqlRow = { ...before, ...Object.fromEntries(cleared) };
  return {
    ...edit,
    values: { ...written, Id: values.Id } as Planned["values"],
    fields,
    difference,
    before,
    isComplete: isComplete(after, describe.fields, required),
  };
}

/** Both applications' changes of a record go into one entry, or wait together until a running sync has ended. */
async function writeWithApplication(planned: readonly Planned[]): Promise<void> {
  const changes = (operation: Edit["operation"]) =>
    planned.filter((each) => each.operation === operation).flatMap(changeOf);
  await changeLog().writeSyncRecords({
    insertRecords: changes("insert"),
    updateRecords: changes("update"),
    deleteRecords: changes("delete"),
    alongside: () => [dispute, rowStatements, incompleteEntry].flatMap((statements) => planned.flatMap(statements)),
  });
}

/** Notes where others have changed the same fields since the page was read, as the application's own pages do. */
function dispute({ objectName, operation, values: { Id, ...values }, fields, asRead: known }: Planned): string[] {
  if (operation !== "update" || fields.length === 0 || !known) return [];
  return changeLog().notingDispute({ Id: currentIdOf(Id), objectName, values, known });
}

/** None when the record was like this already. */
function changeOf({ objectName, operation, values: { Id }, fields, difference }: Planned): Change[] {
  if (operation !== "update") return [{ Id, objectName }];
  return fields.length > 0 ? [{ Id, objectName, ...difference }] : [];
}

/** Called in the moment of writing, so that all ids are the current ones. */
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
  // the record may stand there under both of its ids, or a sync may have removed it
  const updating = update<string>(objectName, row, { Id }).replace("UPDATE", "UPDATE OR REPLACE");
  return [updating, insertIfNotUpdated<string>(objectName, { ...withServerIds(before ?? {}), ...row }), ...naming];
}

function withServerIds(values: Values): Values {
  return Object.fromEntries(Object.entries(values).map(([column, value]) => [column, withServerId(value)]));
}

function withServerId(value: Values[string]): Values[string] {
  return typeof value === "string" ? (changeLog().getOpenRecordRemoteId(value) ?? value) : value;
}

function incompleteEntry({ objectName, values, isComplete }: Planned): string[] {
  const ids = changeLog().allIdsOf(values.Id);
  const removal = deleteFrom("ClientSyncLogTransient", { Id: ids });
  return isComplete ? [removal] : [removal, addingEntry("ClientSyncLogTransient", ids[0]!, objectName)];
}

/**
 * What the technician found in the changed fields. A sync may have brought other values since his page was read. He
 * hasn't seen these: by what he found, the next sync tells that it has to ask him.
 */
function foundBy({ fields, difference, before, asRead }: Planned): FieldValues {
  const isPageOld =
    asRead?.["LastModifiedDate"] !== undefined && asRead["LastModifiedDate"] !== before?.["LastModifiedDate"];
  const found = fields.map(({ name }) => {
    const [stored, read] = [difference?.oldValues[name], withServerId(asRead?.[name])];
    return [name, (isPageOld && !isFormOf(read, stored) ? read : stored) ?? ""];
  });
  return Object.fromEntries(found);
}

function ownEntries(edit: Planned, waiting: readonly LoggedRecord[]): Sql[] {
  const { objectName, operation, values, fields, isComplete, isStored } = edit;
  const ids = changeLog().allIdsOf(values.Id);
  if (operation === "delete") return [...removingEntries(ids), deleteFrom("ClientSyncConflict", { Id: ids })];
  const table = isComplete ? "ClientSyncLog" : "ClientSyncLogTransient";
  const earlier = waiting.find(({ Id }) => ids.includes(Id));
  if (operation === "update" && fields.length === 0 && !earlier) return [];
  const changed = operation === "insert" ? {} : foundBy(edit);
  const before = earlier ? baseIn(earlier) : {};
  const isWhole = !before || (isStored && operation === "update");
  const base = isWhole ? undefined : { ...changed, ...before };
  return [
    ...removingEntries(ids),
    addingEntry(table, ids[0]!, objectName, logged(base)),
    ...(fields.length > 0 ? [openingDecision(ids)] : []),
  ];
}

/** Notes to which new records of Ferrodesk this one refers: before a sync, Ferrodesk is asked to send them. */
function localReferences({ objectName, values, fields }: Planned): Sql[] {
  const [parent_record_id] = changeLog().allIdsOf(values.Id);
  const references = fields.filter(({ type }) => type === "reference").map(({ name }) => name);
  if (references.length === 0) return [];
  const local = references.filter((name) => isLocalId(String(withServerId(values[name]) ?? "")));
  return [
    deleteFrom("SyncDependentLog", { parent_record_id, parent_field_name: references }),
    ...local.map((parent_field_name) => {
      const local_id = String(values[parent_field_name]);
      return insertInto("SyncDependentLog", {
        local_id,
        parent_object_name: objectName,
        parent_record_id,
        parent_field_name,
      });
    }),
  ];
}

/** Makes the same changes in Ferrodesk, but not to new records, which only the explorer has. */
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
