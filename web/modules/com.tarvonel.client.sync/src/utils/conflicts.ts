import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { withoutSqlValues } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { getUserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import {
  CHANGED,
  CHANGED_BY_SELF,
  inTechniciansLanguage,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { translate } from "#toolkit/core/texts";
import { machineField, namesOfOwners } from "./owner-names.ts";
import { readStakes, type Stakes } from "./stakes.ts";

export type Conflict = Row<"ClientSyncConflict">;

/** A conflict as screens list it. */
export interface DetailedConflict extends Conflict, Partial<Stakes> {
  object_name?: string;
  label?: string;
  /** The order of a line. */
  header_id?: string | null;
  /** The last known values of a deleted record. */
  deleted?: string | null;
  /** When the technician last changed the record, in UTC. */
  changed_at?: string | null;
  key_prefix: string;
  /** The record to open for this conflict. */
  detailId: string;
  /** False if no record could be read. */
  nameValue: string | false;
  /** The message without the times at its beginning. */
  reason?: string;
  /** When both sides have changed the record, in UTC. */
  times?: { server: string; device: string };
}

/** The conflicts by id, or null if there are none. */
export async function getSyncConflicts(operation?: string): Promise<Record<string, Conflict> | null> {
  const rows = await read<Conflict>(sql`SELECT * FROM ClientSyncConflict${ofOperation(operation)}`);
  return rows && rows.length > 0 ? Object.fromEntries(rows.map((row) => [row.Id, row])) : null;
}

/** The number of conflicts, or null if they can't be read. */
export async function getSyncConflictCount(operation?: string): Promise<{ count: number } | null> {
  const query = sql`SELECT COUNT(*) AS count FROM ClientSyncConflict${ofOperation(operation)}`;
  const rows = await read<{ count: number }>(query);
  return rows && { count: Number(rows[0]?.count) || 0 };
}

export async function getDetailedSyncConflicts(): Promise<DetailedConflict[]> {
  const rows = await read<DetailedConflict>(
    sql`SELECT c.*, d.object_name, d.label, substr(c.Id, 1, 3) AS key_prefix,
       (SELECT parent_id FROM ClientSyncLog WHERE Id = c.Id LIMIT 1) AS header_id,
       (SELECT old_values FROM ClientSyncLog WHERE Id = c.Id AND operation = 'delete') AS deleted,
       (SELECT modified_at FROM ClientSyncLog WHERE Id = c.Id AND operation = 'update') AS changed_at
     FROM ClientSyncConflict c LEFT JOIN SFObjectDescribe d ON d.key_prefix COLLATE BINARY = substr(coalesce(nullif(c.parent_id, ''), c.Id), 1, 3)`,
  );
  return Promise.all((rows ?? []).map(withName));
}

async function withName(conflict: DetailedConflict): Promise<DetailedConflict> {
  const { object_name = "", header_id, deleted } = conflict;
  const id = String(conflict.parent_id || conflict.Id).split(",")[0]!;
  const label = conflict.label ?? undefined; // of an object that the device doesn't know
  const record = object_name ? await readRecord(id, object_name) : undefined;
  const reason = await reasonOf(conflict, record);
  const times = timesOfChanges(conflict, record);
  const error_message = [...(times ? namedTimes(times) : []), reason].join("; ");
  const isAboutFields = record && !conflict.parent_id && conflict.operation === "update";
  const stakes = isAboutFields ? await readStakes(conflict, object_name, record).catch(complain) : undefined;
  const nameField = MetaData.getNameField(object_name);
  const nameValue = record
    ? (record[nameField] ?? "")
    : KLOR.toObject<Record<string, string>>(deleted || "{}")[nameField] || false;
  // a checklist has no page of its own to look at
  const served = record?.[KLOR.getCustomFieldName("What_Id")];
  const isChecklist = object_name === KLOR.getCustomObjectName("Checklist");
  // nor do readings, and lines in most offices. Changes on a line's own page, and its files, are logged without its order
  const hasPage = MetaData.doesObjectHaveViewProcess(object_name);
  const owner = record?.[KLOR.getCustomObjectName("Service_Order")] || record?.[machineField()] || header_id;
  const detailId = (isChecklist && served) || (!hasPage && owner) || id;
  return { ...conflict, label, error_message, detailId, nameValue, reason, times, ...stakes };
}

/** The message in the technician's language. It also says to what a line or a reading belongs. */
async function reasonOf(conflict: DetailedConflict, record?: Record<string, string>): Promise<string> {
  const { error_message, object_name = "" } = conflict;
  const stored = error_message?.replace("Error: ", "") ?? "";
  if (!record) return inTechniciansLanguage(stored);
  const isOwn = record["LastModifiedById"] === getUserInfo().UserId;
  const reason = inTechniciansLanguage(isOwn ? stored.replace(CHANGED, CHANGED_BY_SELF) : stored);
  const owners = await namesOfOwners(object_name, record);
  return owners ? `${reason} (${owners})` : reason;
}

/** When the record was changed on the server, and when here. */
function timesOfChanges(conflict: DetailedConflict, record?: Record<string, string>): DetailedConflict["times"] {
  const { error_message, operation, changed_at } = conflict;
  const changedOnServer = record?.["LastModifiedDate"];
  // a deletion leaves nothing to compare
  if (operation !== "update" || !error_message?.startsWith(CHANGED) || !changedOnServer || !changed_at)
    return undefined;
  return { server: `${changedOnServer}Z`, device: `${changed_at}Z` };
}

/** The server begins its own messages about conflicts with the same two times, and screens look for them there. */
function namedTimes({ server, device }: NonNullable<DetailedConflict["times"]>): string[] {
  return [
    `${translate("IPAD006_TAG162", "last modified on server")}: ${server}`,
    `${translate("IPAD006_TAG161", "last modified on mobile device")}: ${device}`,
  ];
}

async function readRecord(id: string, objectName: string): Promise<Record<string, string> | undefined> {
  const query = sql`SELECT * FROM ${sqlName(objectName)} WHERE Id = ${id}`;
  return (await read<Record<string, string>>(query))?.[0];
}

async function read<Found extends object>(query: Sql): Promise<Found[] | null> {
  try {
    return await execQuery<Found>({ query });
  } catch (reason) {
    // before the first sync there are no tables, which isn't worth logging
    if (MetaData.isTableInDatabase("ClientSyncConflict")) complain(`${withoutSqlValues(String(query))}: ${reason}`);
    return null;
  }
}

function complain(reason: unknown): undefined {
  KLOR.getLoggingService().getLogger("SYNC-API").error(String(reason));
}

function ofOperation(operation?: string): Sql {
  return operation ? sql` WHERE operation = ${operation}` : sql``;
}
