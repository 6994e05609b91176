/*
 * Applies the stored updates of a process to one record. The rows of SFSourceUpdate are picked by
 * the process to which their target component belongs, applied one by one to the record in memory,
 * and saved with a single write, whose change, if there is one, goes to the change log. A failed
 * read or write is logged and not passed on.
 */
import type { Outcome } from "#lib/utils";
import type { Row } from "../../tables.ts";
import { answer } from "../answer.ts";
import { execQuery, logger } from "../query.ts";
import type { OfflineRecord } from "../records/record.ts";
import { writeSyncRecords } from "../sync-data/change-log.ts";
import { storedPart } from "./column-values.ts";
import { dayOf, isDateWord, storedMomentOf } from "./date-words.ts";

export interface SourceUpdateRequest {
  /** The server's id of the process. */
  processId: string;
  data: OfflineRecord;
}

/** Writes into a record what the process says that its end changes there. Goes on in any case. */
export function executeSourceUpdateMapping({ processId, data }: SourceUpdateRequest): Outcome<void> {
  return answer(
    updateSource(processId, data).catch((reason) =>
      logger().error(`SERIOUS ERROR IN utils executeSourceUpdateMapping: ${reason}`),
    ),
  );
}

async function updateSource(processId: string, record: OfflineRecord): Promise<void> {
  const rows = await execQuery<Row<"SFSourceUpdate">>({
    query: `SELECT SFSourceUpdate.* FROM SFSourceUpdate
      LEFT JOIN SFProcessComponent ON SFProcessComponent.Id = SFSourceUpdate.target_process_node
      WHERE SFProcessComponent.process_id = ?`,
    queryBinds: [processId],
  });
  for (const row of rows) applyRow(row, record);
  const { isInsert, change } = await record.writeRecord();
  if (change) writeSyncRecords({ [isInsert ? "insertRecords" : "updateRecords"]: [change] });
}

function applyRow({ source_field_name: field, display_value, action }: Row<"SFSourceUpdate">, record: OfflineRecord) {
  const type = record.getFieldType(field);
  // A row whose field has no type in this record is skipped, and the other rows still apply.
  if (type === null) return;
  const value = valueFor(type, display_value);
  // An empty field counts as 0: "Increase" with "2" makes it 2, while "Decrease" with "2" turns 5
  // into 3.
  const current = Number(storedPart(record.getValue(field)) || 0);
  if (action === "Set") record.setValue(field, value);
  if (action === "Increase") record.setValue(field, current + Number(value));
  if (action === "Decrease") record.setValue(field, current - Number(value));
}

function valueFor(type: string, text: string): string {
  // A date word is resolved only for date and datetime fields. In a field of another type it stays
  // the text that it is.
  if (!isDateWord(text)) return text;
  if (type === "datetime") return storedMomentOf(text);
  return type === "date" ? dayOf(text) : text;
}
