/**
 * Every table of the local database: its columns, its indexes, and what a sync may do with it. All code that creates,
 * fills or reads tables relies on it. A row's type follows from the table's name:
 *
 *     const waiting: Row<"ClientSyncLog">[] = await execQuery({ query: sql`SELECT * FROM ClientSyncLog` });
 *
 * Names that begin with `ZAVAZ__` take the org's own namespace at run time. These files hold plain data, so that
 * programs outside the web view can read them too.
 */
import { cacheTables } from "./tables/caches.ts";
import { configurationObjects } from "./tables/configuration-objects.ts";
import { customerObjects } from "./tables/customer-objects.ts";
import { documentTables } from "./tables/documents.ts";
import { lookupTables } from "./tables/lookups.ts";
import { metadataTables } from "./tables/metadata.ts";
import { priceObjects } from "./tables/price-objects.ts";
import { processTables } from "./tables/processes.ts";
import { ruleTables } from "./tables/rules.ts";
import { settingsTables } from "./tables/settings.ts";
import { signInTables } from "./tables/sign-in.ts";
import type { RowOf, Table } from "./tables/table.ts";
import { technicianTables } from "./tables/technician.ts";
import { workObjects } from "./tables/work-objects.ts";

export { explorerTables } from "./tables/explorer.ts";
export type {
  Column,
  Columns,
  Life,
  RowOf,
  Table,
} from "./tables/table.ts";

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

/** A row as "SELECT *" returns it. */
export type Row<Name extends TableName> = RowOf<(typeof tables)[Name]["columns"]>;

/** Finds a table whose name is known only when the program runs. */
export function findTable(name: string): Table | undefined {
  return Object.hasOwn(tables, name) ? tables[name as TableName] : undefined;
}
