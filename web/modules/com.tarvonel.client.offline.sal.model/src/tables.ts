/**
 * Every table of the local database: its columns, its indexes, and what a sync may do with it. Whoever creates, fills,
 * reads or answers for a table looks here. A row's type follows from the table's name:
 *
 *     const waiting: Row<"ClientSyncLog">[] = await execQuery({ query: "SELECT * FROM ClientSyncLog" });
 *
 * Names that begin with `ZAVAZ__` take the org's own namespace at run time. The data in these files are plain, so that
 * programs outside the web view can read them too.
 */
import { cacheTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/caches";
import { configurationObjects } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/configuration-objects";
import { customerObjects } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/customer-objects";
import { documentTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/documents";
import { lookupTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/lookups";
import { metadataTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/metadata";
import { priceObjects } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/price-objects";
import { processTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/processes";
import { ruleTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/rules";
import { settingsTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/settings";
import { signInTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/sign-in";
import type { RowOf } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/table";
import { technicianTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/technician";
import { workObjects } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/work-objects";

export { explorerTables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables/explorer";
export type {
  Column,
  Columns,
  Life,
  RowOf,
  Table,
} from "#modules/com.tarvonel.client.offline.sal.model/src/tables/table";

export const tables = {
  ...technicianTables,
  ...documentTables,
  ...cacheTables,
  ...metadataTables,
  ...settingsTables,
  ...processTables,
  ...ruleTables,
  ...lookupTables,
  ...signInTables,
  ...workObjects,
  ...customerObjects,
  ...priceObjects,
  ...configurationObjects,
};

export type TableName = keyof typeof tables;

/** A row as a SELECT of all columns answers it. */
export type Row<Name extends TableName> = RowOf<(typeof tables)[Name]["columns"]>;
