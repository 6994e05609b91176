import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { SQLSchema } from "../sqlschema.ts";
import { inTiers, type Tier } from "./change-tiers.ts";
import type { ReducedDescribe, SyncRecord } from "./described-records.ts";
import type { ObjectRequest } from "./record-downloads.ts";
import { StepRecordNames } from "./record-names.ts";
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

/** Reads the technician's changes in the form and order in which the server takes them, and stores its refusals. */
export class StepChangeLog extends StepRecordNames {
  async _getSyncRecords(this: SyncStep, operation: Operation, ids?: string[]): Promise<SyncRecords> {
    const isMeant = ids ? sql` AND Id IN (${ids})` : sql``;
    const query = sql`SELECT * FROM ClientSyncLog WHERE operation = ${operation}${isMeant}`;
    const rows = await this._query<LogRow>(query);
    return this._getSyncRecordResults(rows, operation);
  }

  /** Reads the records of these rows. With `isPartial`, an update consists only of the fields that its row names. */
  async _getSyncRecordResults(
    this: SyncStep,
    rows: LogRow[],
    operation: Operation,
    isPartial = Boolean(this._getState("IsFieldMergeEnabled")),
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
    const stored = await this.#readRecords(found, (id) => isPartial && Boolean(changes.get(id)?.["Id"]));
    if (!isInsert && !isPartial) await this.#leaveOutLater(stored);
    this.#reportUnknown(rows, found.describe);
    const types: Record<string, string> = {};
    for (const row of rows) {
      const { Id, parent_id } = row;
      const keyPrefix = Id.slice(0, 3);
      types[Id] = row.record_type || "master";
      const describe = found.describe[keyPrefix]!;
      const own = { row: stored.get(Id), changed: changes.get(Id), isInsert };
      const record = isDescribed(describe) ? this.#currentValues(own, describe) : {};
      found.records[Id] = record;
      found.oldRecords[Id] = isDescribed(describe) ? this.#oldValues(row, describe) : {};
      found.parents[Id] = parent_id ?? undefined;
      found.syncLogRecords[Id] = row;
      put(found.byObject, keyPrefix, Id, record);
      put(found.byType, types[Id], Id, record);
    }
    found.byOrder = inTiers({ records: found.records, parents: found.parents, types });
    return found;
  }

  /** For steps of other modules: passes on the records of each object, the next tier once they have called `next`. */
  async _getSyncRecordsByObjectOrder(
    this: SyncStep,
    operation: Operation,
    handle: (name: string | undefined, records: SyncRecords["records"], all: SyncRecords, next: () => void) => unknown,
  ): Promise<void> {
    const all = await this._getSyncRecords(operation);
    for (const [keyPrefix, { name }] of Object.entries(all.describe)) {
      const groups = all.byOrder.flatMap((tier) => {
        const own = Object.values(tier)
          .flatMap(Object.entries)
          .filter(([id]) => id.startsWith(keyPrefix));
        return own.length > 0 ? [Object.fromEntries(own)] : [];
      });
      const next = () => {
        const group = groups.shift();
        if (group) this._guardOthers(() => handle.call(this, name, group, all, next));
      };
      next();
    }
  }

  /** The conflicts of one operation, or of all, by the ids of their records. */
  async _getSyncConflicts(operation?: Operation): Promise<Record<string, SyncConflict>> {
    const where = operation ? sql` WHERE operation = ${operation}` : sql``;
    const query = sql`SELECT * FROM ClientSyncConflict${where}`;
    const rows = await this._query<SyncConflict>(query);
    return Object.fromEntries(rows.map((row) => [row.Id, row]));
  }

  /**
   * Stores the refusal of one record or several. The technician has to decide again what becomes of a record, unless they gave
   * it up while the server was refusing it for the same reason again.
   */
  async _insertUpdateSyncConflict(
    values: Partial<Omit<SyncConflict, "Id">> & { Id: string | string[] },
  ): Promise<void> {
    const isRepeated = sql`coalesce(error_message, '') = ${values.error_message ?? ""}`;
    for (const Id of [values.Id].flat()) {
      this.__logger.warning(`Sync ${values.error_type} of ${Id} (${values.operation})`);
      const decideAnew = sql`UPDATE ClientSyncConflict SET override_flag = '' WHERE Id = ${Id}
        AND NOT (coalesce(override_flag, '') IN ('CLIENT_DELETE', 'SERVER_OVERRIDE') AND ${isRepeated})`;
      // a refusal isn't about the fields of an earlier question
      const fields = values.error_type === "error" ? { disputed: "" } : {};
      await this.#store("ClientSyncConflict", { ...values, ...fields, Id }, [decideAnew]);
    }
  }

  /** For steps of other modules: tells at once whether the server has refused anything, and stores it. */
  _handleServerErrors(errors: unknown, operation: Operation, isConflict?: boolean): boolean {
    this._guard(() => this._storeRefusals(errors, operation, isConflict));
    return refusalsIn(errors).length > 0;
  }

  /** Stores what the server has refused, with its reasons. */
  async _storeRefusals(errors: unknown, operation: Operation, isConflict = false): Promise<void> {
    for (const [error_message, ids] of refusalsIn(errors)) {
      const error_type = isConflict ? "conflict" : "error";
      await this._insertUpdateSyncConflict({ Id: idsIn(ids), operation, error_type, error_message });
      if (isInUse(error_message)) await this._askAgain(idsIn(ids));
    }
  }

  /** Leaves out, in the lists themselves, records whose changes the server has refused: the technician decides about them. */
  async _filterGetUpdateObjectReqs(requests: ObjectRequest[]): Promise<ObjectRequest[]> {
    const refused = await this._getSyncConflicts("update");
    for (const request of requests) request.values = request.values.filter((id) => !refused[id]);
    return requests;
  }

  /** Has refused records sent again with the next sync. Until then the technician can read the refusal, but isn't led to it. */
  async _askAgain(Id: string[]): Promise<void> {
    const isUndecided = sql`coalesce(override_flag, '') = ''`; // the technician may have decided at this very moment
    const sentAgain = { override_flag: "CLIENT_OVERRIDE" } as const;
    const query = update("ClientSyncConflict", sentAgain, { Id, error_type: "error" }, isUndecided);
    await this._initSQLServiceRequest({ query });
  }

  /** A new record stays one until the server has it, since it goes up as a whole. */
  async _insertUpdateSyncRecord(values: LogRow): Promise<void> {
    const row = { ...values, modified_at: DatetimeUtil.getCurrentDatetimeGMT() };
    await this.#store(
      "ClientSyncLog",
      row,
      [],
      sql`(operation <> 'insert' OR ${values.operation ?? "insert"} = 'insert')`,
    );
  }

  /** Deletes rows of the change log, or of the one for changes that are saved during a sync. */
  async _deleteSyncRecord(ids: string | string[], isSuccessive = false): Promise<void> {
    await this._deleteRecord(isSuccessive ? "ClientSuccSyncLog" : "ClientSyncLog", ids);
  }

  async _deleteSyncConflict(ids: string | string[]): Promise<void> {
    await this._deleteRecord("ClientSyncConflict", ids);
  }

  async _deleteWebserviceActionsLog(ids: string | string[]): Promise<void> {
    await this._deleteRecord("DpxWebServiceActionsLog", ids);
  }

  async _deleteRecentItems(ids: string | string[]): Promise<void> {
    const query = sql`DELETE FROM RecentItems WHERE RecordId IN (${[ids].flat()})`;
    await this._initSQLServiceRequest({ query });
  }

  /** Records of unknown objects wait until the configuration names their object again. Files aren't sent with the log. */
  #reportUnknown(rows: readonly LogRow[], describe: SyncRecords["describe"]): void {
    const prefixes = rows.filter((row) => row.record_type !== "attachment").map(({ Id }) => Id.slice(0, 3));
    for (const keyPrefix of new Set(prefixes)) {
      if (isDescribed(describe[keyPrefix]!)) continue;
      this.__logger.error(`Describe info not found for key prefix '${keyPrefix}'`);
    }
  }

  /** Returns the local rows by id, some of them with nothing but the id. Also fills in the describe of each object. */
  async #readRecords(
    { ids, describe }: SyncRecords,
    isIdEnough: (id: string) => boolean,
  ): Promise<Map<string, SyncRecord>> {
    const rows: SyncRecord[] = [];
    for (const keyPrefix of new Set(ids.map((id) => id.slice(0, 3)))) {
      const object = (await this._describeObjectByKeyPrefix(keyPrefix)) ?? {};
      describe[keyPrefix] = object;
      if (!isDescribed(object)) continue;
      for (const isEnough of [true, false]) {
        const own = ids.filter((id) => id.startsWith(keyPrefix) && isIdEnough(id) === isEnough);
        for (const batch of batchesOf(own, AT_ONCE)) {
          rows.push(...(await this._readRecords<SyncRecord>(object.name, batch, isEnough ? ["Id"] : [])));
        }
      }
    }
    return new Map(rows.map((row) => [String(row["Id"]), row]));
  }

  /**
   * Takes out what was typed or counted after a change was logged, because that is sent later. If it were sent now and the
   * answer got lost, nobody could tell it from others' work.
   */
  async #leaveOutLater(this: SyncStep, stored: Map<string, SyncRecord>): Promise<void> {
    if (stored.size === 0) return;
    await SyncData.writeSyncRecords({}); // waits until all saves that have begun are in the log
    const query = sql`SELECT Id, old_values FROM ClientSuccSyncLog WHERE operation = 'update'`;
    for (const { Id, old_values } of await this._query<LogRow>(query)) {
      const row = stored.get(Id);
      if (row) stored.set(Id, { ...row, ...valuesIn(old_values) });
    }
  }

  #currentValues(
    { row, changed, isInsert }: { row?: SyncRecord; changed?: SyncRecord; isInsert: boolean },
    describe: ReducedDescribe,
  ): SyncRecord {
    if (!row) return {};
    // the logged values count, even if the row holds others by now
    const current = { ...row, ...changed, Id: row["Id"] };
    return valuesForServer(current, describe, { isInsert, changed, remoteIds: this._getState("MAP_REMOTE_IDS") });
  }

  #oldValues({ old_values }: LogRow, describe: ReducedDescribe): SyncRecord {
    const old = valuesIn(old_values);
    const remoteIds = this._getState("MAP_REMOTE_IDS");
    return old?.["Id"] ? valuesForServer(old, describe, { isInsert: false, isOld: true, remoteIds }) : {};
  }

  /** Both tables hold one row per record. It is changed only if the condition is true. */
  async #store(
    table: "ClientSyncConflict" | "ClientSyncLog",
    row: SyncRecord,
    before: Sql[] = [],
    condition = sql`true`,
  ): Promise<void> {
    const insert = SQLSchema.getInsertUnlessQuery(table, [row], sql`SELECT Id FROM ${sqlName(table)}`);
    await this._query([...before, sql`${SQLSchema.getUpdateQuery(table, row)} AND ${condition}`, insert]);
  }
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
