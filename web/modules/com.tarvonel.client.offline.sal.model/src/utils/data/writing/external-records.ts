import { succeeds, withFallback } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import type { Row } from "../../../tables.ts";
import { execQuery, logger } from "../../query.ts";
import { deleteFrom, selectFrom, update } from "../../statements.ts";
import type { UnsentReasons } from "../../sync-data/awaited-records.ts";
import { allIdsOf } from "../../sync-data/open-records.ts";
import { insertUpdateRecordIntoNameTable } from "../reading/record-names.ts";

/** What the explorer answers when it has sent records to the server. */
export interface SentRecords {
  /** The server's id for each id that the explorer had given. */
  insertRecordsMap?: Record<string, string>;
  /** Requested records that couldn't be sent, with the reasons. */
  unsent?: UnsentReasons;
  error?: unknown;
}

/** Replaces the ids that the explorer had given to new records by those of the server. */
export async function updateExternalLocalRecords(
  { insertRecordsMap: serverIds = {} }: SentRecords,
  callback?: { handler(): void; context?: unknown },
): Promise<void> {
  for (const [id, key] of Object.entries(serverIds)) insertUpdateRecordIntoNameTable(id, { key });
  const query = selectFrom("SyncDependentLog", { local_id: Object.keys(serverIds) });
  const references = await withFallback(execQuery<Row<"SyncDependentLog">>({ query }), () => {
    logger().info("Sync Dependent records query failed");
    return [];
  });
  await Promise.all(references.map((reference) => replaceId(reference, serverIds[reference.local_id]!)));
  callback?.handler.call(callback.context);
}

async function replaceId(reference: Row<"SyncDependentLog">, serverId: string): Promise<void> {
  const { local_id, parent_object_name, parent_record_id, parent_field_name } = reference;
  const run = async (query: Sql, what: string) => {
    const isDone = await succeeds(execQuery({ query }));
    logger().info(`Sync Dependent ${what} ${isDone ? "completed" : "failed"}`);
    return isDone;
  };
  // the technician may have chosen another record since
  const where = { Id: allIdsOf(parent_record_id), [parent_field_name]: local_id };
  const record = update<string>(parent_object_name, { [parent_field_name]: serverId }, where);
  const isUpdated = await run(record, `record (${parent_record_id}) update`);
  const entry = deleteFrom("SyncDependentLog", { local_id, parent_record_id, parent_field_name });
  if (isUpdated) await run(entry, `log (${local_id}) delete`);
}
