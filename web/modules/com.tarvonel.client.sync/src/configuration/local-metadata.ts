import { KLOR } from "#lib/utils";
import { joined, sql, sqlName } from "#lib/utils/sql";
import { findTable } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { renewingForms } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/former-forms";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import { SQLSchema, type TableSchema } from "../sqlschema.ts";
import { takeCallbacks } from "../sync-step/callbacks.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { writeCache } from "../sync-step/sync-times.ts";
import {
  describedObjects,
  ensureCopy,
  ensureObjectTable,
  isTableInDatabase,
  swapTables,
  upgradeTable,
} from "../sync-step/tables.ts";
import { keepUserInfo, readUserInfo } from "../sync-step/user-info.ts";
import { SyncStep } from "../sync-step.ts";

/** If one of these is missing, the device has never had a complete configuration. */
const REQUIRED = [
  "ClientCache",
  "SFObjectDescribe",
  "SFAttachments",
  "MobileDeviceTags",
  "MobileDeviceSettings",
  "SFDocTemplate",
  "SFDocTemplateDetail",
  "SFSourceUpdate",
  "QuillsheetHTML",
  "QuillsheetSignature",
];
const FILLED = ["SFObjectDescribe", "SFObjectField"];

/** The names of columns, by table. */
type Columns = Map<string, Set<string>>;

/** Gives an empty device its tables, and brings them up to date at each start. */
export class SyncLocalMetadata extends SyncStep {
  protected override readonly __description = ["IPAD012_TAG039", "Downloading Mobile Configuration"] as const;

  /** Undefined until the step has read them. */
  #columns?: Columns;

  protected override async perform(): Promise<void> {
    if (this.getSyncManager().beforeFirstRunCompleted()) return;
    await this._createAlwaysPresentMetaTables();
    await this._cacheUserInfo();
  }

  /**
   * Brings the device's tables to their current form, and keeps their rows. Returns whether the configuration is complete; if
   * it isn't, only a sync can help. Fails if the device can't be read, which says nothing about its configuration.
   */
  async validateSchema(): Promise<boolean> {
    const columns = await this.#readColumns();
    // no sync creates these anew, so only the start can give them new columns
    const isLasting = ({ table, createIfMissing }: TableSchema) => createIfMissing && this.#isThere(table);
    const lasting = Object.values(SQLSchema.tables).filter(isLasting);
    const schemas = [...Object.values(this._getAlwaysPresentMetaTables()), ...lasting];
    const areValid = await Promise.all(schemas.map((schema) => this._isSchemaValid(schema)));
    const outdated = schemas.filter((_, at) => !areValid[at]);
    // a new table of the configuration needs its rows from the server
    const lacksConfiguration = outdated.some(({ table }) => !columns.has(table) && findTable(table)?.life === "config");
    if (outdated.length > 0) {
      await this.#upgrade(outdated);
      await this.#readColumns();
    }
    if (!this._isMetadataValid() || !(await this._isTableDataValid())) return false;
    // if there is no room for what follows, the next start does it
    const missing = (await describedObjects(this)).filter((name) => !this.#isThere(name));
    await Promise.all(missing.map((name) => ensureObjectTable(this, name).catch(() => undefined)));
    await trySql(this, { queryArray: renewingForms(), doRollBack: true });
    this.#learnSchemas().catch((error) => this.__logger.error(error)); // nothing at the start needs them
    if (!lacksConfiguration) return true;
    await writeCache(this, "IS_CONFIG_SYNC_DUE", "true").catch(() => undefined); // kept in case the sync that follows fails
    return false;
  }

  /** Tables that every device has, whatever its org. */
  _getAlwaysPresentMetaTables(): Record<string, TableSchema> {
    const isMeant = ({ table, createAlways, createIfMissing }: TableSchema) =>
      createAlways || (createIfMissing && !this.#isThere(table));
    return Object.fromEntries(Object.entries(SQLSchema.tables).filter(([, schema]) => isMeant(schema)));
  }

  async _createAlwaysPresentMetaTables(): Promise<void> {
    this._setState("KNOWS_OBJECTS", true); // an empty device has none
    await this.#readColumns();
    for (const { table } of Object.values(this._getAlwaysPresentMetaTables())) await ensureCopy(this, table);
  }

  async _cacheUserInfo(): Promise<void> {
    const userInfo = await readUserInfo(this);
    if (userInfo.UserId) await keepUserInfo(this, userInfo, true);
    else this.__onInfo(`User Info not set :${JSON.stringify(userInfo)}`);
  }

  async _isSchemaValid({ table, fields }: TableSchema): Promise<boolean> {
    const columns = (this.#columns ?? (await this.#readColumns())).get(table);
    const isValid = Object.keys(fields).every((field) => columns?.has(field));
    if (!isValid) this.__logger.info(`Metadata table requires upgrade: ${table}`);
    return isValid;
  }

  _isMetadataValid(): boolean {
    return REQUIRED.every((table) => this.#isThere(table));
  }

  async _isTableDataValid(): Promise<boolean> {
    const query = sql`SELECT ${joined(
      FILLED.map((table) => sql`EXISTS (SELECT 1 FROM ${sqlName(table)})`),
      " AND ",
    )} AS isFilled`;
    const [row] = await runSql<{ isFilled: number }>(this, query);
    return Boolean(row?.isFilled);
  }

  /** Offices' modules write records of any object that the device knows. */
  async #learnSchemas(): Promise<void> {
    const query = sql`SELECT object_api_name, api_name AS name, type FROM SFObjectField
      WHERE object_api_name IN (SELECT object_name FROM SFObjectDescribe) ORDER BY local_id`;
    const rows = await runSql<{ object_api_name: string; name: string; type: string }>(this, query, { canFail: true });
    for (const [name, fields] of groupsOf(rows, ({ object_api_name }) => object_api_name)) {
      SQLSchema.addSObjectSchema({ name, fields });
    }
  }

  async #upgrade(schemas: TableSchema[]): Promise<void> {
    try {
      // without its copy, a table stays as it is
      for (const { table } of schemas) await upgradeTable(this, table).catch((error) => this.__logger.error(error));
      await swapTables(this);
    } catch (error) {
      this.__logger.error(error); // the old tables are still there
    }
  }

  #isThere(table: string): boolean {
    return this.#columns?.has(table) ?? isTableInDatabase(table);
  }

  async #readColumns(): Promise<Columns> {
    const rows = await runSql<{ table_name: string; column_name: string }>(
      this,
      sql`SELECT tables.name AS table_name, columns.name AS column_name
        FROM sqlite_master AS tables, pragma_table_info(tables.name) AS columns WHERE tables.type = 'table'`,
    );
    const columns: Columns = new Map();
    for (const { table_name, column_name } of rows) {
      const known = columns.get(table_name) ?? new Set();
      columns.set(table_name, known.add(column_name));
    }
    this.#columns = columns;
    return columns;
  }
}

/** Creates the missing tables of all objects that the device knows. */
export class SyncLocalDataIncremental extends SyncStep {
  protected override readonly __description = ["IPAD012_TAG046", "Downloading records"] as const;

  protected override async perform(): Promise<void> {
    const objectNames = await describedObjects(this);
    await Promise.all(objectNames.map((name) => ensureObjectTable(this, name)));
  }
}

takeCallbacks(SyncLocalMetadata, ["validateSchema", "_isTableDataValid"]);
takeCallbacks(SyncLocalMetadata, ["_isSchemaValid"], (isValid: boolean, { table }: TableSchema) => [isValid, table]);

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncLocalMetadata", SyncLocalMetadata);
api.Class("SyncLocalDataIncremental", SyncLocalDataIncremental);
