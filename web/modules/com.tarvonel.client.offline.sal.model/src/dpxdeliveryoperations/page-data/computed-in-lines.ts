import type { TransactionRecord } from "../../impl/page-data.ts";
import { currentIdOf } from "../../utils/sync-data/open-records.ts";

/**
 * Returns the fields that formulas fill in each line. `bySection` has them by section. A line that is in several
 * sections gets the fields of all of them.
 */
export function computedInLines(
  details: TransactionRecord["details"],
  bySection: Readonly<Record<string, object | undefined>>,
): ReadonlyMap<TransactionRecord, object> {
  const lines = Object.entries(details ?? {}).flatMap(([alias, section]) =>
    section.lines.map((line) => ({ line, key: currentIdOf(line.Id) || line, fields: bySection[alias] })),
  );
  const byKey = new Map<unknown, object>();
  for (const { key, fields } of lines) byKey.set(key, { ...byKey.get(key), ...fields });
  return new Map(lines.map(({ line, key }) => [line, byKey.get(key)!]));
}
