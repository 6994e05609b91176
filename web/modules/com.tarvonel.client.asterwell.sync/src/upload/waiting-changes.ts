/** The technician's changes that the org hasn't received yet, with the records' current values. */

import { toServersTimeOfDay } from "#lib/datetimeutils/time-of-day";
import { packageName } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import {
  baseIn,
  editsIn,
  type LoggedRecord,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { type FieldValues, isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { Edit } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { CLOSED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { isHidden } from "../describes.ts";
import type { SyncRun } from "../sync-run.ts";
import { ALL_GIVEN_UP } from "./conflicts.ts";

export interface WaitingChange {
  Id: string;
  objectName: string;
  /** Changes with every edit of the record. */
  changedAt: string;
  /** The org's version that the technician was asked about, if they prefer their own. */
  decided?: FieldValues;
  /** Undefined if the whole record counts as changed. */
  edits?: Edit;
  /**
   * The old values of changed fields that the office has since hidden. These changes wait until the technician may see the
   * fields again.
   */
  hidden: FieldValues;
  record: StoredRecord;
  /** The ids of new records that this one refers to. */
  localReferences: string[];
}

/** The number of records in one request. */
export const AT_ONCE = 100;

/** The objects that the explorer sends. An object comes before those that refer to it. */
export function sentObjects(): string[] {
  return ["Account", ...["Site__c", "Sub_Location__c", "Installed_Product__c"].map(packageName)];
}

const TELLS_OF_LOSS = sql`instr(Message, ${CLOSED})`;
const SETTLED = sql`SELECT Id FROM ClientSyncConflict WHERE ${ALL_GIVEN_UP} OR ${TELLS_OF_LOSS}`;
/** Leaves out conflicts with other people's changes: these may have been undone since, so they are checked again. */
const UNDECIDED = sql`SELECT Id FROM ClientSyncConflict
  WHERE Action <> 'CLIENT_OVERRIDE' AND NOT (Type = 'conflict' AND Action = '' AND NOT ${TELLS_OF_LOSS})`;
const DECIDED = sql`SELECT coalesce(Value, json_object('LastModifiedDate', datetime(CreatedDate)))
  FROM ClientSyncConflict AS conflict LEFT JOIN ClientCache ON Key = 'AskedAbout.' || conflict.Id
  WHERE conflict.Id = log.Id AND Type = 'conflict' AND Action = 'CLIENT_OVERRIDE'`;

/** Leaves out records below an incomplete one, and changes that the technician has to decide about first. */
export function readWaiting(sync: SyncRun, operation: LoggedRecord["Operation"]): Promise<WaitingChange[]> {
  return read(sync, operation, operation === "update" ? sql`log.Id NOT IN (${UNDECIDED})` : sql`TRUE`);
}

/** Changes that may still need a message to the technician about lost text. */
export function readUntold(sync: SyncRun): Promise<WaitingChange[]> {
  return read(sync, "update", sql`log.Id NOT IN (${SETTLED})`);
}

/**
 * Leaves out changes to hidden records and to hidden fields. They wait until the technician may see these again, since the org
 * would accept the changes but store nothing.
 */
async function read(sync: SyncRun, operation: LoggedRecord["Operation"], condition: Sql): Promise<WaitingChange[]> {
  const open = sentObjects().filter((objectName) => !isHidden(sync.describe(objectName)));
  const found = open.map(async (objectName) => {
    const { fields } = sync.describe(objectName);
    const references = fields.filter(({ type }) => type === "reference");
    const seen = new Set(fields.flatMap((field) => ("updateable" in field ? field.name : [])));
    // in one statement, since the technician may be typing right now, and each value must be read with its own time
    const query = sql`SELECT record.*, Fields, log.LastModifiedDate AS changedAt, (${DECIDED}) AS version
      FROM ClientSyncLog AS log JOIN ${sqlName(objectName)} AS record ON record.Id = log.Id
      WHERE ObjectName = ${objectName} AND Operation = ${operation}
        AND COALESCE(Pending, '') <> 'true' AND ${condition}`;
    type Entry = Pick<LoggedRecord, "Fields"> & { changedAt: string; version: string | null };
    const rows = await execQuery<StoredRecord & Entry>({ query });
    return rows.flatMap(({ Fields, changedAt, version, ...others }) => {
      const record = others as StoredRecord;
      const base = baseIn({ Fields });
      const changed = Object.entries(base ?? {});
      const hidden = Object.fromEntries(changed.filter(([name]) => !seen.has(name)));
      const shown = changed.filter(([name]) => seen.has(name));
      const isAllHidden = changed.length > 0 && shown.length === 0;
      if (isAllHidden && operation === "update") return []; // a new record is sent without these fields
      const edits = base && editsIn(Object.fromEntries(shown), record);
      const localReferences = references.map(({ name }) => String(record[name] ?? "")).filter(isLocalId);
      const decided = version ? JSON.parse(version) : undefined;
      return { Id: record.Id, objectName, changedAt, decided, edits, hidden, record, localReferences };
    });
  });
  return (await Promise.all(found)).flat();
}

/** A stored value in the org's format. */
export function valueForOrg(record: StoredRecord, { name, type }: Pick<DescribedField, "name" | "type">): string {
  const value = String(record[name] ?? "");
  if (type === "boolean") return value || "false";
  if (type === "time") return String(toServersTimeOfDay(value));
  return type === "datetime" ? value.replace(/^(\S+) (\S+)$/, "$1T$2.000Z") : value;
}
