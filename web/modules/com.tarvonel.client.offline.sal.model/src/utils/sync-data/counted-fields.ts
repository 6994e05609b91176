/**
 * Fields in which the end of a process counts something, such as the visits of an order. If others count at the same
 * time, nobody should have to decide about that, and no count may get lost. So a logged change lists its counted fields
 * among the old values.
 */

import { withoutRoundingErrors } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { FieldValues } from "./change.ts";

/** The member of the old values that lists the counted fields, separated by blanks. */
export const COUNTED = "counted";

/** Whether a logged change counts something. */
export const IS_COUNTED = sql`instr(old_values, ${`"${COUNTED}":`}) > 0`;

/** Selects the ids of known records whose counts wait for upload. */
export const WAITING_COUNTS = sql`SELECT Id FROM ClientSyncLog WHERE operation = 'update' AND ${IS_COUNTED}`;

export function countedIn(before: FieldValues): string[] {
  return String(before[COUNTED] ?? "")
    .split(" ")
    .filter(Boolean);
}

/**
 * The values from before several changes, which are given in order. A field only stays a counted one if none of the
 * changes has typed into it.
 */
export function beforeAll<Values extends FieldValues>(changes: readonly Values[]): Values {
  const { [COUNTED]: _, ...before } = Object.assign({}, ...[...changes].reverse()) as Values;
  const counted = [...new Set(changes.flatMap(countedIn))].filter((field) =>
    changes.every((values) => !(field in values) || countedIn(values).includes(field)),
  );
  return { ...before, ...(counted.length > 0 && { [COUNTED]: counted.join(" ") }) } as Values;
}

/** How much has been added to the fields of each record object. */
const counts = new WeakMap<object, Record<string, number>>();

export function noteCount(record: object, field: string, added: number): void {
  const earlier = counts.get(record);
  counts.set(record, { ...earlier, [field]: withoutRoundingErrors((earlier?.[field] ?? 0) + added) });
}

/** The record includes what an earlier copy of it has already added in the database, so that isn't added again. */
export function countOnFrom(earlier: object, record: object): void {
  for (const [field, count] of Object.entries(counts.get(earlier) ?? {})) noteCount(record, field, -count);
}

/** By column: the SQL that adds the counts to the present value. Fields that were also typed into are left out. */
export function additionsSince(known: FieldValues, record: object, values: FieldValues): Record<string, Sql> {
  const added = Object.entries(counts.get(record) ?? {}).filter(
    ([field, count]) =>
      field in values && withoutRoundingErrors(Number(known[field] || 0) + count) === Number(values[field]),
  );
  return Object.fromEntries(added.map(([field, count]) => [field, adding(field, count)]));
}

export function adding(field: string, count: number): Sql {
  return sql`CAST(format('%.15g', coalesce(nullif(${sqlName(field)}, ''), 0) + ${count}) AS NUMERIC)`;
}
