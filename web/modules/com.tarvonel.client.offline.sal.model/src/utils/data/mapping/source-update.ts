import { KLOR, type Outcome, withFallback, withoutRoundingErrors } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { Row } from "../../../tables.ts";
import { getUserInfo } from "../../colleagues.ts";
import { shareDescribe } from "../../meta-data/describes.ts";
import { hasRight } from "../../meta-data/rights.ts";
import { execQuery, logger, runAsOne } from "../../query.ts";
import { OfflineRecord } from "../../records/record.ts";
import { knownRow, rememberRow } from "../../records/row-as-read.ts";
import { selectFrom } from "../../statements.ts";
import { writeSyncRecords } from "../../sync-data/change-log.ts";
import { noteCount } from "../../sync-data/counted-fields.ts";
import { allIdsOf } from "../../sync-data/open-records.ts";
import { type RecordData, storedPart } from "../writing/column-values.ts";
import type { StoredRow } from "../writing/compare-rows.ts";
import { runPlans, type Written } from "../writing/write-intent.ts";
import { planUpdate } from "../writing/write-record.ts";
import { copiedTo, isDateWord, meaningFor } from "./date-words.ts";
import { misfit, roundedFor, TIMES } from "./typed-values.ts";

export type SourceUpdate = Row<"SFSourceUpdate"> & Pick<Row<"SFProcessComponent">, "component_type" | "layout_id">;

export interface SourceUpdateRequest {
  /** The server's id of the process. */
  processId: string;
  data: OfflineRecord;
  /** Statements that run in one transaction with the change. */
  alongside?(): Sql[];
}

/**
 * Makes the changes to a record that are configured for the end of a process. If they can't be written, that is only
 * logged, since the process has ended all the same. This fails only if the statements of `alongside` do.
 */
export async function executeSourceUpdateMapping({
  processId: sfProcessId,
  data,
  alongside = () => [],
}: SourceUpdateRequest): Promise<void> {
  const attempt = async () => write(await changedSource(sfProcessId, data), alongside);
  let written: Written;
  try {
    written = await attempt().catch(attempt); // tries twice, since nothing would make up for a lost change
  } catch (reason) {
    logger().error(`SERIOUS ERROR IN utils executeSourceUpdateMapping: ${reason}`);
    return void (await runAlone(alongside()));
  }
  const { isInsert, change } = written;
  if (!change) return;
  // if the change can't be logged now, it will be later, since the write has left a note
  await withFallback(writeSyncRecords({ [isInsert ? "insertRecords" : "updateRecords"]: [change] }), () => {});
}

/** The record as it is stored now, together with the process's changes. Others may have changed it since it was opened. */
async function changedSource(sfProcessId: string, data: OfflineRecord): Promise<OfflineRecord> {
  const type = data.getTableName()!;
  const query = selectFrom<string>(type, { Id: allIdsOf(String(data["Id"])) });
  const [updates, [row]] = await Promise.all([readSourceUpdates(sfProcessId), execQuery<StoredRow>({ query })]);
  const source = row ? OfflineRecord.ofRow(row, type) : new OfflineRecord(data, type);
  await new Promise<void>((go) => source.onReady(() => go()));
  if (row) rememberAsOpened(source, updates, data as RecordData);
  for (const update of updates) {
    const { target_field_name: copied, action, display_value: text } = update;
    if (copied || !["Set", "Increase", "Decrease"].includes(action)) continue; // there is no record to copy from
    changeField(source, update, (type) =>
      isDateWord(text) && TIMES.includes(type) ? meaningFor(type, text) : copiedTo(type, text),
    );
  }
  return source;
}

/**
 * Makes the save ask the technician before it overwrites what others have written since the record was opened, in the
 * fields that the process sets. Counts continue from the stored value.
 */
export function rememberAsOpened(source: OfflineRecord, updates: readonly SourceUpdate[], data: RecordData): void {
  const [row, opened] = [source as RecordData, data].map(knownRow) as (StoredRow | undefined)[];
  if (!row || !opened || row["LastModifiedById"] === getUserInfo().UserId) return;
  const set = updates.filter(({ action }) => action === "Set").map((update) => update.source_field_name);
  const names = set.flatMap((name) => source.getConfiguredField(name)?.name ?? []);
  const asOpened = ["LastModifiedDate", ...names].map((name) => [name, opened[name] ?? null]);
  rememberRow(source as Parameters<typeof rememberRow>[0], { ...row, ...Object.fromEntries(asOpened) });
}

async function write(source: OfflineRecord, alongside: () => Sql[]): Promise<Written> {
  const type = source.getTableName()!;
  const describe = await shareDescribe(type);
  const isOpen = hasRight("updateable", String(source["Id"]), describe);
  const plan = isOpen && planUpdate({ data: source as RecordData, type }, describe);
  if (!plan) {
    await runAlone(alongside());
    return { isInsert: false, change: null };
  }
  const [written] = await runPlans([plan], alongside());
  if (written) return written;
  // a sync has removed the record while it was open here
  return withFallback(source.writeRecord(), () => ({ isInsert: false, change: null }));
}

async function runAlone(statements: readonly Sql[]): Promise<void> {
  if (statements.length > 0) await runAsOne(statements);
}

/** Reads the changes to be made at the end of a process, in the configured order. */
export function readSourceUpdates(sfProcessId: string): Outcome<SourceUpdate[]> {
  return execQuery<SourceUpdate>({
    query: sql`SELECT SFSourceUpdate.*, component_type, layout_id FROM SFSourceUpdate
      JOIN SFProcessComponent ON SFProcessComponent.Id = target_process_node
      WHERE process_id = ${sfProcessId} ORDER BY SFSourceUpdate.rowid`,
  });
}

/** Changes a field in memory. The value may depend on the field's type. */
export function changeField(
  source: OfflineRecord,
  { source_field_name: name, action }: Pick<SourceUpdate, "source_field_name" | "action">,
  valueFor: (type: string) => unknown,
): void {
  if (!name) return; // the office hasn't finished this line of the configuration
  if (name.toLowerCase() === "id") {
    const message = "Source Update: Cannot mapping into id field. Please remove the mapping!";
    return void KLOR.getLoggingService().getLogger().error(message);
  }
  const field = source.getConfiguredField(name);
  if (!field) return void logger().error(`Source Update: ${name} isn't on this device. Please correct the mapping!`);
  const { type = "" } = field;
  // read-only fields aren't sent to the server, except for references, so the next sync would undo the change
  if (field["updateable"] === false && type !== "reference") {
    return void logger().error(`Source Update: ${name} is read-only for this technician. Please correct the mapping!`);
  }
  const value = valueFor(type);
  const current = Number(storedPart(source.getValue(field)) || 0);
  const isSum = action === "Increase" || action === "Decrease";
  const added = Number(value || 0) * (action === "Increase" ? 1 : -1);
  // a sum isn't rounded before the server does: two lines may each add a half
  const result = isSum ? withoutRoundingErrors(current + added) : roundedFor(field, value);
  const mistake = (isSum && misfit("double", result, name, value)) || misfit(type, result, name, value); // no sum is a date
  if (mistake) return void logger().error(`Source Update: ${mistake}`);
  source.setValue(field, result);
  if (isSum) noteCount(source, field.name, added);
}
