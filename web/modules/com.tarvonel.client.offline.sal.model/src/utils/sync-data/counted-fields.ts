/**
 * Fields in which the end of a process counts something, such as the visits of an order. Others may count at the same time: nobody has
 * to decide about that, and no count may get lost. So a logged change names its counted fields, among its old values.
 */
import { withoutRoundingErrors } from "#lib/utils";
import type { Sql } from "#lib/utils/sql-literal";
import { sqlName } from "../statements.ts";
import type { FieldValues } from "./change.ts";

/** The member of the old values that names the counted fields, with blanks between them. */
export const COUNTED = "counted";

/** Whether a logged change counts something. */
export const IS_COUNTED = `instr(old_values, '"${COUNTED}":') > 0`;

/** Selects the ids of known records whose counts wait for upload. */
export const WAITING_COUNTS = `SELECT Id FROM ClientSyncLog WHERE operation = 'update' AND ${IS_COUNTED}`;

export function countedIn(before: FieldValues): string[] {
  return String(before[COUNTED] ?? "")
    .split(" ")
    .filter(Boolean);
}

/** The values from before several changes, which are given in their order. A field that any of them has typed into isn't a counted one. */
export function beforeAll<Values extends FieldValues>(changes: readonly Values[]): Values {
  const { [COUNTED]: _, ...before } = Object.assign({}, ...[...changes].reverse()) as Values;
  const counted = [...new Set(changes.flatMap(countedIn))].filter((field) =>
    changes.every((values) => !(field in values) || countedIn(values).includes(field)),
  );
  return { ...before, ...(counted.length > 0 && { [COUNTED]: counted.join(" ") }) } as Values;
}

/** By record in memory how much has been added to its fields. */
const counts = new WeakMap<object, Record<string, number>>();

export function noteCount(record: object, field: string, added: number): void {
  const earlier = counts.get(record);
  counts.set(record, { ...earlier, [field]: withoutRoundingErrors((earlier?.[field] ?? 0) + added) });
}

/** The record holds what an earlier copy of it has already added in the database. That isn't added again. */
export function countOnFrom(earlier: object, record: object): void {
  for (const [field, count] of Object.entries(counts.get(earlier) ?? {})) noteCount(record, field, -count);
}

/** By column the SQL that adds the counts to the value of the moment. Leaves out fields into which something was typed as well. */
export function additionsSince(known: FieldValues, record: object, values: FieldValues): Record<string, string> {
  const added = Object.entries(counts.get(record) ?? {}).filter(
    ([field, count]) =>
      field in values && withoutRoundingErrors(Number(known[field] || 0) + count) === Number(values[field]),
  );
  return Object.fromEntries(added.map(([field, count]) => [field, adding(field, count)]));
}

export function adding(field: string, count: number): Sql {
  return `CAST(format('%.15g', coalesce(nullif(${sqlName(field)}, ''), 0) + ${count}) AS NUMERIC)`;
}

/** Statements that bring the notes of earlier versions into the logs: these noted which values each field had got by counting. */
export function countsOfEarlierVersions(): Sql[] {
  const notes = "COUNTED_FIELDS.";
  const isCounted = ["old_values", "new_values"].map((values) => {
    const value = `json_extract(${values}, '$."' || count.key || '"')`;
    return `coalesce(nullif(${value}, ''), 0) + 0 IN (SELECT value FROM json_each(count.value))`;
  });
  const logs = ["ClientSyncLog", "ClientSuccSyncLog"].map((log) => {
    const key = `'${notes}' || ${log}.Id`;
    const counted = `SELECT group_concat(count.key, ' ') FROM ClientCache AS note, json_each(note.value) AS count
      WHERE note.key = ${key} AND ${isCounted.join(" AND ")}`;
    return `UPDATE ${log} SET old_values = json_patch(old_values, json_object('${COUNTED}', (${counted})))
      WHERE old_values <> '' AND new_values <> '' AND ${key} IN (SELECT key FROM ClientCache)`;
  });
  return [...logs, `DELETE FROM ClientCache WHERE key LIKE '${notes}%'`];
}
