/** The tables of an explorer with a database of its own, beside those of the records. */
import type { Sql } from "#lib/utils/sql-literal";
import {
  fieldsLookedAt,
  inNamespace,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/tree/hidden-fields";
import { fixedSchemas, SQLSchema } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { explorerTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";

/** What the technician has changed and the org hasn't got yet, with all that hangs on it. */
export const UNSENT = ["ClientSyncLog", "ClientSyncLogTransient", "ClientSyncConflict", "SyncDependentLog"] as const;

/** Records with changes that the org hasn't got yet. */
export const UNSENT_IDS_OF_EXPLORER = "SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSyncLogTransient";

/** The ids that a statement selects, without those of records that the org doesn't know yet. */
export async function readServerIds(query: string): Promise<string[]> {
  return (await execQuery<{ Id: string }>({ query })).map(({ Id }) => Id).filter((id) => !isLocalId(id));
}

/** Names of records. Screens write them too. */
export const NAMES = ["RecordName", "SFRecordName"] as const;

const ATTRIBUTES = [
  "ZAVAZ__SM_Attributes_Template__c",
  "ZAVAZ__SM_Product_Attributes__c",
  "ZAVAZ__SM_IB_Attributes_Template_Instance__c",
  "ZAVAZ__SM_IB_Attributes_History__c",
] as const;

/** Read by the explorer's requests, which find nothing in them here. */
export function tablesLeftEmpty(): string[] {
  return ["SFNamedSearch", "SFNamedSearchComponent", "SFNamedSearchCriteria", ...ATTRIBUTES.map(inNamespace)];
}

/** Some tables have the name of one of the application's, and other columns. This page only ever knows the explorer's. */
export function useOwnSchemas(): void {
  Object.assign(SQLSchema.tables, fixedSchemas(explorerTables));
  for (const name of ATTRIBUTES.map(inNamespace)) SQLSchema.addSObjectSchema({ name, fields: fieldsLookedAt(name) });
}

export function creatingAnew(table: string): Sql[] {
  return [`DROP TABLE IF EXISTS ${sqlName(table)}`, SQLSchema.getCreateQuery(table)];
}

export function creatingIfMissing(table: string): Sql {
  return SQLSchema.getCreateQuery(table).replace("CREATE TABLE", "CREATE TABLE IF NOT EXISTS");
}
