import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { readComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import type { LogRow } from "../sync-step/change-log.ts";
import { runSql } from "../sync-step/device-requests.ts";
import type { SyncStep } from "../sync-step.ts";

/** Whether formulas have filled in all fields of a change, so that nobody has typed any of it. */
export function isOnlyComputed(change: Pick<LogRow, "new_values"> | undefined, computed: readonly string[]): boolean {
  const fields = Object.keys(KLOR.toObject(change?.new_values || "{}")).filter((field) => field !== "Id");
  return fields.length > 0 && fields.every((field) => computed.includes(field));
}

/**
 * Finds the changed lines in which nobody has typed anything, not even since they were sent. Formulas fill in fields in every
 * line of a page, including those of colleagues, which the office may have corrected and locked since.
 */
export async function findComputedLines(step: SyncStep, ids: readonly string[]): Promise<string[]> {
  const saved = ids.length > 0 ? await readComputedFields() : [];
  const filled = saved.flatMap(({ lines }) => Object.entries(lines ?? {}));
  const fieldsOf = (id: string) => filled.flatMap(([field, lines]) => (lines.includes(id) ? field : []));
  const candidates = ids.filter((id) => fieldsOf(id).length > 0);
  if (candidates.length === 0) return [];
  const query = sql`SELECT Id, new_values FROM ${BOTH_LOGS} WHERE operation = 'update' AND Id IN (${candidates})`;
  const changes = await runSql<Pick<LogRow, "Id" | "new_values">>(step, query);
  const typed = changes.filter((change) => !isOnlyComputed(change, fieldsOf(change.Id))).map(({ Id }) => Id);
  return candidates.filter((id) => changes.some(({ Id }) => Id === id) && !typed.includes(id));
}
