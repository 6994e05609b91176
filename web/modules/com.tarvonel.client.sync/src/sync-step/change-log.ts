/** Reads the technician's changes in the form and order in which the server takes them, and stores its refusals. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { guardOthers, KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { SQLSchema } from "../sqlschema.ts";
import { inTiers, type Tier } from "./change-tiers.ts";
import { describeByPrefix, type ReducedDescribe, readRecords, type SyncRecord } from "./described-records.ts";
import { runSql, trySql } from "./device-requests.ts";
import type { ObjectRequest } from "./record-downloads.ts";
import { deleteRecords } from "./record-writes.ts";
import { valuesForServer } from "./server-values.ts";
import { idsIn, partsOf } from "./service-data.ts";
import type { SyncStep } from "./sync-step.ts";

export type Operation = "insert" | "update" | "delete";
export type SyncConflict = Row<"ClientSyncConflict">;

/** A row of the change log. If a record in conflict isn't in the log, only its id is set. */
export type LogRow = Pick<Row<"ClientSyncLog">, "Id"> & Partial<Row<"ClientSyncLog">>;

/** The records to be sent for one operation. A record is empty if the device has no row or no describe for it. */
export interface SyncRecords {
  ids: string[];
  records: Record<string, SyncRecord>;
  /** The values that the records had before. */
  oldRecords: Record<string, SyncRecord>;
  /** By key prefix. */
  describe: Record<string, Partial<ReducedDescribe>>;
  parents: Record<string, string | undefined>;
  byObject: Record<string, Record<string, SyncRecord>>;
  byType: Record<string, Record<string, SyncRecord>>;
  byOrder: Tier[];
  syncLogRecords: Record<string, LogRow>;
}

/** How many rows one statement reads. */
const AT_ONCE = 500;

export async function readChanges(step: SyncStep, operation: Operation, ids?: string[]): Promise<SyncRecords> {
  const isMeant = ids ? sql` AND Id IN (${ids})` : sql``;
  const query = sql`SELECT * FROM ClientSyncLog WHERE operation = ${operation}${isMeant}`;
  const rows = await runSql<LogRow>(step, query);
  return readChangedRecords(step, rows, operation);
}

/** Reads the records of these rows. With `isPartial`, an update consists only of the fields that its row names. */
export async function readChangedRecords(
  step: SyncStep,
  rows: LogRow[],
  operation: Operation,
  isPartial = Boolean(step._getState("IsFieldMergeEnabled")),
): Promise<SyncRecords> {
  const found: SyncRecords = {
    ids: rows.map(({ Id }) => Id),
    records: {},
    oldRecords: {},
    describe: {},
    parents: {},
    byObject: {},
    byType: {},
    byOrder: [],
    syncLogRecords: {},
  };
  const isInsert = operation === "insert";
  const changes = new Map(rows.map((row) => [row.Id, isInsert ? undefined : valuesIn(row.new_values)]));
  // a change that names its record holds all values that are to be sent
  const stored = await readRowsOf(step, found, (id) => isPartial && Boolean(changes.get(id)?.["Id"]));
  if (!isInsert && !isPartial) await leaveOutLater(step, stored);
  reportUnknown(step, rows, found.describe);
  const types: Record<string, string> = {};
  for (const row of rows) {
    const { Id, parent_id } = row;
    const keyPrefix = Id.slice(0, 3);
    types[Id] = row.record_type || "master";
    const describe = found.describe[keyPrefix]!;
    const own = { row: stored.get(Id), changed: changes.get(Id), isInsert };
    const record = isDescribed(describe) ? currentValues(step, own, describe) : {};
    found.records[Id] = record;
    found.oldRecords[Id] = isDescribed(describe) ? oldValues(step, row, describe) : {};
    found.parents[Id] = parent_id ?? undefined;
    found.syncLogRecords[Id] = row;
    put(found.byObject, keyPrefix, Id, record);
    put(found.byType, types[Id], Id, record);
  }
  found.byOrder = inTiers({ records: found.records, parents: found.parents, types });
  return found;
}

/** For steps of other modules: passes on the records of each object, the next tier once they have called `next`. */
export async function forEachTier(
  step: SyncStep,
  operation: Operation,
  handle: (name: string | undefined, records: SyncRecords["records"], all: SyncRecords, next: () => void) => unknown,
): Promise<void> {
  const all = await readChanges(step, operation);
  for (const [keyPrefix, { name }] of Object.entries(all.describe)) {
    const groups = all.byOrder.flatMap((tier) => {
      const own = Object.values(tier)
        .flatMap(Object.entries)
        .filter(([id]) => id.startsWith(keyPrefix));
      return own.length > 0 ? [Object.fromEntries(own)] : [];
    });
    const next = () => {
      const group = groups.shift();
      if (group) step[guardOthers](() => handle.call(step, name, group, all, next));
    };
    next();
  }
}

/** The conflicts of one operation, or of all, by the ids of their records. */
export async function readConflicts(step: SyncStep, operation?: Operation): Promise<Record<string, SyncConflict>> {
  const where = operation ? sql` WHERE operation = ${operation}` : sql``;
  const query = sql`SELECT * FROM ClientSyncConflict${where}`;
  const rows = await runSql<SyncConflict>(step, query);
  return Object.fromEntries(rows.map((row) => [row.Id, row]));
}

/**
 * Stores the refusal of one record or several. The technician has to decide again what becomes of a record, unless they gave
 * it up while the server was refusing it for the same reason again.
 */
export async function storeConflict(
  step: SyncStep,
  values: Partial<Omit<SyncConflict, "Id">> & { Id: string | string[] },
): Promise<void> {
  const isRepeated = sql`coalesce(error_message, '') = ${values.error_message ?? ""}`;
  for (const Id of [values.Id].flat()) {
    step.__logger.warning(`Sync ${values.error_type} of ${Id} (${values.operation})`);
    const decideAnew = sql`UPDATE ClientSyncConflict SET override_flag = '' WHERE Id = ${Id}
      AND NOT (coalesce(override_flag, '') IN ('CLIENT_DELETE', 'SERVER_OVERRIDE') AND ${isRepeated})`;
    // a refusal isn't about the fields of an earlier question
    const fields = values.error_type === "error" ? { disputed: "" } : {};
    await storeRow(step, "ClientSyncConflict", { ...values, ...fields, Id }, [decideAnew]);
  }
}

/** For steps of other modules: tells at once whether the server has refused anything, and stores it. */
export function takeRefusals(step: SyncStep, errors: unknown, operation: Operation, isConflict?: boolean): boolean {
  step.__guard(() => storeRefusals(step, errors, operation, isConflict));
  return refusalsIn(errors).length > 0;
}

/** Stores what the server has refused, with its reasons. */
export async function storeRefusals(
  step: SyncStep,
  errors: unknown,
  operation: Operation,
  isConflict = false,
): Promise<void> {
  for (const [error_message, ids] of refusalsIn(errors)) {
    const error_type = isConflict ? "conflict" : "error";
    await storeConflict(step, { Id: idsIn(ids), operation, error_type, error_message });
    if (isInUse(error_message)) await sendRefusedAgain(step, idsIn(ids));
  }
}

/** Leaves out, in the lists themselves, records whose changes the server has refused: the technician decides about them. */
export async function withoutRefused(step: SyncStep, requests: ObjectRequest[] = []): Promise<ObjectRequest[]> {
  const refused = await readConflicts(step, "update");
  for (const request of requests) request.values = request.values.filter((id) => !refused[id]);
  return requests;
}

/** Has refused records sent again with the next sync. Until then the technician can read the refusal, but isn't led to it. */
export async function sendRefusedAgain(step: SyncStep, Id: string[]): Promise<void> {
  const isUndecided = sql`coalesce(override_flag, '') = ''`; // the technician may have decided at this very moment
  const sentAgain = { override_flag: "CLIENT_OVERRIDE" } as const;
  const query = update("ClientSyncConflict", sentAgain, { Id, error_type: "error" }, isUndecided);
  await trySql(step, { query });
}

/** A new record stays one until the server has it, since it goes up as a whole. */
export async function logChange(step: SyncStep, values: LogRow): Promise<void> {
  const row = { ...values, modified_at: DatetimeUtil.getCurrentDatetimeGMT() };
  await storeRow(
    step,
    "ClientSyncLog",
    row,
    [],
    sql`(operation <> 'insert' OR ${values.operation ?? "insert"} = 'insert')`,
  );
}

/** Deletes rows of the change log, or of the one for changes that are saved during a sync. */
export async function forgetChanges(step: SyncStep, ids: string | string[], isSuccessive = false): Promise<void> {
  await deleteRecords(step, isSuccessive ? "ClientSuccSyncLog" : "ClientSyncLog", ids);
}

export async function forgetConflicts(step: SyncStep, ids: string | string[]): Promise<void> {
  await deleteRecords(step, "ClientSyncConflict", ids);
}

export async function forgetWebServices(step: SyncStep, ids: string | string[]): Promise<void> {
  await deleteRecords(step, "DpxWebServiceActionsLog", ids);
}

export async function forgetRecentItems(step: SyncStep, ids: string | string[]): Promise<void> {
  const query = sql`DELETE FROM RecentItems WHERE RecordId IN (${[ids].flat()})`;
  await trySql(step, { query });
}

/** Records of unknown objects wait until the configuration names their object again. Files aren't sent with the log. */
function reportUnknown(step: SyncStep, rows: readonly LogRow[], describe: SyncRecords["describe"]): void {
  const prefixes = rows.filter((row) => row.record_type !== "attachment").map(({ Id }) => Id.slice(0, 3));
  for (const keyPrefix of new Set(prefixes)) {
    if (isDescribed(describe[keyPrefix]!)) continue;
    step.__logger.error(`Describe info not found for key prefix '${keyPrefix}'`);
  }
}

/** Returns the local rows by id, some of them with nothing but the id. Also fills in the describe of each object. */
async function readRowsOf(
  step: SyncStep,
  { ids, describe }: SyncRecords,
  isIdEnough: (id: string) => boolean,
): Promise<Map<string, SyncRecord>> {
  const rows: SyncRecord[] = [];
  for (const keyPrefix of new Set(ids.map((id) => id.slice(0, 3)))) {
    const object = (await describeByPrefix(step, keyPrefix)) ?? {};
    describe[keyPrefix] = object;
    if (!isDescribed(object)) continue;
    for (const isEnough of [true, false]) {
      const own = ids.filter((id) => id.startsWith(keyPrefix) && isIdEnough(id) === isEnough);
      for (const batch of batchesOf(own, AT_ONCE)) {
        rows.push(...(await readRecords<SyncRecord>(step, object.name, batch, isEnough ? ["Id"] : [])));
      }
    }
  }
  return new Map(rows.map((row) => [String(row["Id"]), row]));
}

/**
 * Takes out what was typed or counted after a change was logged, because that is sent later. If it were sent now and the
 * answer got lost, nobody could tell it from others' work.
 */
async function leaveOutLater(step: SyncStep, stored: Map<string, SyncRecord>): Promise<void> {
  if (stored.size === 0) return;
  await SyncData.writeSyncRecords({}); // waits until all saves that have begun are in the log
  const query = sql`SELECT Id, old_values FROM ClientSuccSyncLog WHERE operation = 'update'`;
  for (const { Id, old_values } of await runSql<LogRow>(step, query)) {
    const row = stored.get(Id);
    if (row) stored.set(Id, { ...row, ...valuesIn(old_values) });
  }
}

function currentValues(
  step: SyncStep,
  { row, changed, isInsert }: { row?: SyncRecord; changed?: SyncRecord; isInsert: boolean },
  describe: ReducedDescribe,
): SyncRecord {
  if (!row) return {};
  // the logged values count, even if the row holds others by now
  const current = { ...row, ...changed, Id: row["Id"] };
  return valuesForServer(current, describe, { isInsert, changed, remoteIds: step._getState("MAP_REMOTE_IDS") });
}

function oldValues(step: SyncStep, { old_values }: LogRow, describe: ReducedDescribe): SyncRecord {
  const old = valuesIn(old_values);
  const remoteIds = step._getState("MAP_REMOTE_IDS");
  return old?.["Id"] ? valuesForServer(old, describe, { isInsert: false, isOld: true, remoteIds }) : {};
}

/** Both tables hold one row per record. It is changed only if the condition is true. */
async function storeRow(
  step: SyncStep,
  table: "ClientSyncConflict" | "ClientSyncLog",
  row: SyncRecord,
  before: Sql[] = [],
  condition = sql`true`,
): Promise<void> {
  const insert = SQLSchema.getInsertUnlessQuery(table, [row], sql`SELECT Id FROM ${sqlName(table)}`);
  await runSql(step, [...before, sql`${SQLSchema.getUpdateQuery(table, row)} AND ${condition}`, insert]);
}

function refusalsIn(errors: unknown): [reason: string, ids: unknown][] {
  return partsOf(errors).flatMap(Object.entries) as [reason: string, ids: unknown][];
}

function put(groups: Record<string, Record<string, SyncRecord>>, name: string, id: string, record: SyncRecord): void {
  const group = groups[name] ?? {};
  group[id] = record;
  groups[name] = group;
}

export function isDescribed(describe?: Partial<ReducedDescribe>): describe is ReducedDescribe {
  return Boolean(describe?.name);
}

export function valuesIn(text?: string | null): SyncRecord | undefined {
  const values = KLOR.toObject(text || undefined);
  return values && typeof values === "object" ? (values as SyncRecord) : undefined;
}
