import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { readComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import type { LogRow } from "../syncevent/change-log.ts";
import type { SyncEvent } from "../syncevent.ts";

/** Whether nobody has typed anything of a change: formulas fill all of its fields. */
export function isOnlyComputed(change: LogRow | undefined, computed: readonly string[]): boolean {
  const fields = Object.keys(KLOR.toObject(change?.new_values || "{}")).filter((field) => field !== "Id");
  return fields.length > 0 && fields.every((field) => computed.includes(field));
}

/**
 * Formulas fill in each line of a page, also those of colleagues, which the office may have corrected and locked since. Answers
 * which of the changed lines nobody has typed in.
 */
export async function findComputedLines(step: SyncEvent, changes: readonly LogRow[]): Promise<string[]> {
  const saved = changes.length > 0 ? await readComputedFields() : [];
  const found: string[] = [];
  for (const { recordId, processId } of saved) {
    const lines = changes.filter(({ parent_id }) => parent_id === recordId);
    if (lines.length === 0) continue;
    const query = `SELECT source_field_name AS field FROM SFExpressionComponent
      WHERE expression_type = 'Field_Update_Rule' AND expression_id IN (SELECT business_rule FROM SFProcessBusinessRule
        JOIN SFProcess ON process_id = target_manager WHERE process_unique_id = ${sqlLiteral(processId)})`;
    const rows = await step._initSQLServiceRequest<{ field: string }>({ query });
    const computed = rows.map(({ field }) => field);
    found.push(...lines.filter((line) => isOnlyComputed(line, computed)).map(({ Id }) => Id));
  }
  return found;
}
