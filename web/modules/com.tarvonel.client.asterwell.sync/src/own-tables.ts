/** The tables that a stand-alone explorer has besides those of the records. */
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import {
  fieldsLookedAt,
  inNamespace,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/tree/hidden-fields";
import { fixedSchemas, SQLSchema } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { explorerTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";

/** The technician's changes that the org hasn't received yet, with everything that belongs to them. */
export const UNSENT = ["ClientSyncLog", "ClientSyncLogTransient", "ClientSyncConflict", "SyncDependentLog"] as const;

/** Selects the ids of records with changes that the org hasn't received yet. */
export const UNSENT_IDS_OF_EXPLORER = sql`SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSyncLogTransient`;

/** The ids that a statement selects, without those of records that the org doesn't know yet. */
export async function readServerIds(query: Sql): Promise<string[]> {
  return (await execQuery<{ Id: string }>({ query })).map(({ Id }) => Id).filter((id) => !isLocalId(id));
}

/** The names of records. Screens write into these tables, too. */
export const NAMES = ["RecordName", "SFRecordName"] as const;

const ATTRIBUTES = [
  "ZAVAZ__SM_Attributes_Template__c",
  "ZAVAZ__SM_Product_Attributes__c",
  "ZAVAZ__SM_IB_Attributes_Template_Instance__c",
  "ZAVAZ__SM_IB_Attributes_History__c",
] as const;

/** The explorer's requests read these tables, but find nothing in them on this page. */
export function tablesLeftEmpty(): string[] {
  return ["SFNamedSearch", "SFNamedSearchComponent", "SFNamedSearchCriteria", ...ATTRIBUTES.map(inNamespace)];
}

/** Some tables share their name with one of the application's, but have other columns. This page only uses the explorer's. */
export function useOwnSchemas(): void {
  Object.assign(SQLSchema.tables, fixedSchemas(explorerTables));
  for (const name of ATTRIBUTES.map(inNamespace)) SQLSchema.addSObjectSchema({ name, fields: fieldsLookedAt(name) });
}

/**
 * Gives the tables that outlive every sync the columns that are new in this version. Syncs only create such tables if they are
 * missing.
 */
export async function addNewColumns(): Promise<void> {
  useOwnSchemas();
  const query = sql`SELECT tables.name AS place, columns.name AS field
    FROM sqlite_master AS tables, pragma_table_info(tables.name) AS columns
    WHERE tables.name IN (${[...UNSENT, ...NAMES]})`;
  const present = groupsOf(await execQuery<{ place: string; field: string }>({ query }), ({ place }) => place);
  const additions = [...present].flatMap(([table, columns]) => {
    const fields = Object.keys(SQLSchema.getTableSchema(table).fields);
    const added = fields.filter((name) => !columns.some(({ field }) => field === name));
    return added.map((name) => sql`ALTER TABLE ${sqlName(table)} ADD COLUMN ${sqlName(name)} DEFAULT ''`);
  });
  if (additions.length > 0) await runAsOne(additions);
}

export function creatingAnew(table: string): Sql[] {
  return [sql`DROP TABLE IF EXISTS ${sqlName(table)}`, SQLSchema.getCreateQuery(table)];
}

export function creatingIfMissing(table: string): Sql {
  return SQLSchema.getCreateQuery(table, table, sql`CREATE TABLE IF NOT EXISTS`);
}
