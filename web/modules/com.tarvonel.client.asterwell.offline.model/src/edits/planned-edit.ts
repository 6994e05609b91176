import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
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
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { requiredFields } from "../configuration/listed-fields.ts";
import { readConfiguration } from "../configuration/stored-configuration.ts";
import type { Values } from "../requests.ts";
import { changeLog } from "./change-log.ts";
import { isComplete, type RequiredFields } from "./complete-records.ts";

/** A change of one record. */
export interface Edit {
  objectName: string;
  operation: "insert" | "update" | "delete";
  /** The record's id and the columns to write. An update leaves all others as they are. */
  values: Values & { Id: string };
  /** The fields required by the page on which the edit was made. */
  required?: RequiredFields;
  /** The whole record as the page read it. A sync may have removed it since. */
  asRead?: Values;
}

/** An edit with what it really changes. */
export interface Planned extends Edit {
  fields: readonly DescribedField[];
  /** What an update changes, with the old and the new values. */
  difference?: Pick<UpdatedValues, "oldValues" | "newValues">;
  /** The stored record before the update, with all columns. */
  before?: StoredRow;
  isComplete: boolean;
  /** The record has been written already, and is only missing from the log. */
  isStored?: boolean;
}

/** Compares the edits with the records as they are now. */
export async function planEdits(given: readonly Edit[]): Promise<Planned[]> {
  const edits = await withRequired(given);
  const stored = await readStored(edits);
  return Promise.all(edits.map((edit) => plan(edit, stored)));
}

/** A record that lacks a required value keeps waiting for it when it is moved, or edited elsewhere than on its page. */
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

/** The stored records that the edits update, by id. */
async function readStored(edits: readonly Edit[]): Promise<Map<string, StoredRow>> {
  const updates = edits.filter(({ operation }) => operation === "update");
  const found = [...groupsOf(updates, ({ objectName }) => objectName)].map(([name, own]) => {
    const Id = own.flatMap(({ values }) => changeLog().allIdsOf(values.Id));
    return execQuery<StoredRow>({ query: selectFrom<string>(name, { Id }) });
  });
  return new Map((await Promise.all(found)).flat().map((row) => [String(row["Id"]), row]));
}

/** For an update, only the differences are written, since somebody else may be changing the other fields. */
async function plan(edit: Edit, stored: ReadonlyMap<string, StoredRow>): Promise<Planned> {
  const { objectName, operation, values, required, asRead } = edit;
  if (operation === "delete") return { ...edit, fields: [], isComplete: true };
  const isInsert = operation === "insert";
  const describe = await shareDescribe(objectName);
  const given = isInsert ? describe.fields : describe.fields.filter(({ name }) => name in values);
  const columns = columnValues(values, { ...describe, fields: given }, isInsert);
  const fillable = given.filter(({ type }) => type !== "boolean");
  for (const { name } of fillable) columns[name] ??= ""; // null would mean that the value is unknown
  const ids = changeLog().allIdsOf(values.Id);
  const row = ids.map((id) => stored.get(id)).find(Boolean);
  const canComeBack = asRead && !isLocalId(ids[0]!); // without the values that the page read, it would have no name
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
