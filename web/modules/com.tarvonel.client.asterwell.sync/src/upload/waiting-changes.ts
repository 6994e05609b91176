/** What the technician has changed and the org hasn't got yet, with the records as they are now. */
import { toServersTimeOfDay } from "#lib/datetimeutils/time-of-day";
import { packageName } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import {
  baseIn,
  editsIn,
  type LoggedRecord,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type FieldValues, isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { CLOSED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";
import type { Edit } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { isHidden } from "../describes.ts";
import type { SyncRun } from "../sync-run.ts";

export interface WaitingChange {
  Id: string;
  objectName: string;
  /** Differs as soon as the record is changed again. */
  changedAt: string;
  /** What the org had when the technician was asked, if he prefers his own version. */
  decided?: FieldValues;
  /** Nothing where the whole record counts as changed. */
  edits?: Edit;
  /** What stood before in changed fields that the office hides now: they wait until the technician may see them again. */
  hidden: FieldValues;
  record: StoredRecord;
  /** New records to which it refers. */
  localReferences: string[];
}

/** So many records go in one request. */
export const AT_ONCE = 100;

/** The objects that the explorer sends, those first to which others refer. */
export function sentObjects(): string[] {
  return ["Account", ...["Site__c", "Sub_Location__c", "Installed_Product__c"].map(packageName)];
}

const TELLS_OF_LOSS = `instr(Message, ${sqlLiteral(CLOSED)})`;
const SETTLED = `SELECT Id FROM ClientSyncConflict
  WHERE Action IN ('SERVER_OVERRIDE', 'CLIENT_DELETE') OR ${TELLS_OF_LOSS}`;
/** Not where others have changed the record: they may have taken their value back since. */
const UNDECIDED = `SELECT Id FROM ClientSyncConflict
  WHERE Action <> 'CLIENT_OVERRIDE' AND NOT (Type = 'conflict' AND Action = '' AND NOT ${TELLS_OF_LOSS})`;
const DECIDED = `SELECT coalesce(Value, json_object('LastModifiedDate', datetime(CreatedDate)))
  FROM ClientSyncConflict AS conflict LEFT JOIN ClientCache ON Key = 'AskedAbout.' || conflict.Id
  WHERE conflict.Id = log.Id AND Type = 'conflict' AND Action = 'CLIENT_OVERRIDE'`;

/** Without what stands below an incomplete record, and changes about which the technician has to decide first. */
export function readWaiting(sync: SyncRun, operation: LoggedRecord["Operation"]): Promise<WaitingChange[]> {
  return read(sync, operation, operation === "update" ? `log.Id NOT IN (${UNDECIDED})` : "TRUE");
}

/** Changes of which the technician hasn't been told yet that a part would get lost. */
export function readUntold(sync: SyncRun): Promise<WaitingChange[]> {
  return read(sync, "update", `log.Id NOT IN (${SETTLED})`);
}

/**
 * What the technician has changed in records that the office keeps from him now waits until he may see them again: the
 * org would take it and store nothing.
 */
async function read(sync: SyncRun, operation: LoggedRecord["Operation"], condition: string): Promise<WaitingChange[]> {
  const open = sentObjects().filter((objectName) => !isHidden(sync.describe(objectName)));
  const found = open.map(async (objectName) => {
    const { fields } = sync.describe(objectName);
    const references = fields.filter(({ type }) => type === "reference");
    const seen = new Set(fields.flatMap((field) => ("updateable" in field ? field.name : [])));
    // in one statement: he may be typing right now, and what he has typed has to stand with its own time
    const query = `SELECT record.*, Fields, log.LastModifiedDate AS changedAt,
        (${DECIDED}) AS version
      FROM ClientSyncLog AS log JOIN ${sqlName(objectName)} AS record ON record.Id = log.Id
      WHERE ObjectName = '${objectName}' AND Operation = '${operation}' AND COALESCE(Pending, '') <> 'true' AND ${condition}`;
    type Entry = Pick<LoggedRecord, "Fields"> & { changedAt: string; version: string | null };
    const rows = await execQuery<StoredRecord & Entry>({ query });
    return rows.flatMap(({ Fields, changedAt, version, ...others }) => {
      const record = others as StoredRecord;
      const base = baseIn({ Fields });
      const changed = Object.entries(base ?? {});
      const hidden = Object.fromEntries(changed.filter(([name]) => !seen.has(name)));
      const shown = changed.filter(([name]) => seen.has(name));
      const isAllHidden = changed.length > 0 && shown.length === 0;
      if (isAllHidden && operation === "update") return []; // a new record goes without them
      const edits = base && editsIn(Object.fromEntries(shown), record);
      const localReferences = references.map(({ name }) => String(record[name] ?? "")).filter(isLocalId);
      const decided = version ? JSON.parse(version) : undefined;
      return { Id: record.Id, objectName, changedAt, decided, edits, hidden, record, localReferences };
    });
  });
  return (await Promise.all(found)).flat();
}

/** A stored value as the org takes it. */
export function valueForOrg(record: StoredRecord, { name, type }: Pick<DescribedField, "name" | "type">): string {
  const value = String(record[name] ?? "");
  if (type === "boolean") return value || "false";
  if (type === "time") return String(toServersTimeOfDay(value));
  return type === "datetime" ? value.replace(/^(\S+) (\S+)$/, "$1T$2.000Z") : value;
}
