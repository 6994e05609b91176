/** Publishes the explorer's own tables and syncs under the names that other code uses. */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { SyncType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import type { QueryColumn } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/query";
import { explorerTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { NAMES, UNSENT } from "./own-tables.ts";
import { copyOf, dataObjects } from "./sync-run.ts";

interface MetaTable {
  name: string;
  columns: QueryColumn[];
  /** Whether a configuration sync replaces the table. */
  isConfig?: true;
}

const CONFIGURATION = ["ObjectDescribe", "DescribeLayout", "FieldDescribe", "Configuration"] as const;

class DBSchema extends BaseObject {
  /**
   * The tables of CONFIGURATION get the mark isConfig and the others don't, which is how
   * getConfigTables tells them apart.
   */
  static readonly metaTables: readonly MetaTable[] = [
    ...CONFIGURATION.map((name) => ({ ...metaTable(name), isConfig: true as const })),
    ...([NAMES[0], "ClientCache", ...UNSENT] as const).map(metaTable),
  ];

  static get dataTables(): { name: string }[] {
    return dataObjects().map((name) => ({ name }));
  }

  static getConfigTables(): MetaTable[] {
    return DBSchema.metaTables.filter(({ isConfig }) => isConfig);
  }

  static getMetaTableSchema(name: string): MetaTable | null {
    return DBSchema.metaTables.find((table) => table.name === name) ?? null;
  }
}

/**
 * Turns the columns, an object keyed by name, into a list. A unique column gets isUnique: true;
 * for others the spread adds no key at all.
 */
function metaTable(name: keyof typeof explorerTables): MetaTable {
  const columns = Object.entries(explorerTables[name].columns).map(([column, { type, unique }]) => {
    return { name: column, type, ...(unique && { isUnique: true }) };
  });
  return { name, columns };
}

/**
 * With satisfies, the compiler checks that each value is a SyncType, yet the keys stay known one
 * by one.
 */
const eSyncType = {
  INITIAL: "initial",
  RESET: "reset",
  IB: "ib",
  CONFIG: "config",
  PURGE: "purge",
  INCREMENTAL: "incremental",
  INSERT_LOCAL_RECORDS: "insert_local_records",
} satisfies Record<string, SyncType>;

// Other code gets the names of a run's temporary tables this way: getTempTableName("Account")
// gives "TEMP__Account". Code that builds the name itself would miss the table if copyOf changed.
Object.assign(KLOR, { getTempTableName: copyOf });

const names = KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl");
names.Class("DBSchema", DBSchema);
names["eSyncType"] = eSyncType;
