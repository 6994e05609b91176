/**
 * What the technician gives up by preferring the org's version. In a dispute, these are only the fields that they were asked
 * about: everything else that was typed into the record is still sent.
 */

import { joined, sql } from "#lib/utils/sql";
import { baseIn, type LoggedRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { SyncRun } from "../sync-run.ts";

export interface GivenUp {
  Id: string;
  objectName: string;
  /** The former values of the fields that get the org's values. */
  before: FieldValues;
  /** The former values of the other changed fields, as the log keeps them. Undefined if there are none. */
  kept?: FieldValues;
}

export async function readGivenUp(sync: SyncRun, recordIds: readonly string[]): Promise<GivenUp[]> {
  const logs = [sql`SELECT Id, Fields FROM ClientSyncLog`, sql`SELECT Id, Fields FROM ClientSyncLogTransient`];
  const query = sql`SELECT conflict.Id, conflict.ObjectName AS objectName, Fields, Value AS disputed
    FROM ClientSyncConflict AS conflict LEFT JOIN (${joined(logs, " UNION ALL ")}) AS log ON log.Id = conflict.Id
      LEFT JOIN ClientCache ON Type = 'conflict' AND Key = 'Disputed.' || conflict.Id
    WHERE conflict.Id IN (${recordIds})`;
  type Row = Pick<GivenUp, "Id" | "objectName"> & Pick<LoggedRecord, "Fields"> & { disputed: string | null };
  const rows = await execQuery<Row>({ query });
  return rows.map(({ Id, objectName, Fields, disputed }) => {
    const changed = Object.entries(baseIn({ Fields }) ?? {});
    const fields = Object.keys(JSON.parse(disputed ?? "{}"));
    const closed = sync.describe(objectName).fields.filter(({ updateable }) => updateable === false);
    const lost = [...fields, ...closed.map(({ name }) => name)];
    const kept = changed.filter(([name]) => fields.length > 0 && !lost.includes(name));
    const before = Object.fromEntries(changed.filter((each) => !kept.includes(each)));
    return { Id, objectName, before, ...(kept.length > 0 && { kept: Object.fromEntries(kept) }) };
  });
}
