import { KLOR } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { selectOwnLines } from "../download/belonging-records.ts";
import { runSql } from "../sync-step/device-requests.ts";
import type { SyncStep } from "../sync-step.ts";
import { IS_LOCAL, inWork } from "../utils/pending-work.ts";
import { deleteBesidesListed, LISTED_IDS } from "./listed-ids.ts";

/** Objects whose records the device needs whatever their age, or deletes together with the records that they belong to. */
const EXCLUDED = ["Attachment", "Document", "Pricebook2", "RecordType", "User", "Task"];
const EXCLUDED_OF_PACKAGE = [
  "Code_Snippet_Manifest",
  "Code_Snippet",
  "Tarvonel_Config_Data",
  "Tarvonel_Processes",
  "Service_Pricebook",
  "Service_Pricebook_Entry",
  "Doc_Template",
  "User_GPS_Log",
  "Checklist",
  "SM_Product_Attributes",
  "SM_Attributes_Template",
  "SM_IB_Attributes_History",
  "SM_IB_Attributes_Template_Instance",
];

/** The objects that hold a contract's terms. */
const TERMS = [
  "Service_Contract_Services",
  "Pricing_Rule",
  "Travel_Policy",
  "Mileage_Tiers",
  "Zone_Pricing",
  "Parts_Pricing",
  "Parts_Discount",
  "Labor_Pricing",
  "Expense_Pricing",
];

/** Deletes records that have not changed for this many days, that the server no longer lists, and that nobody is working on. */
export async function purgeOldRecords(step: SyncStep, days: number): Promise<void> {
  const excluded = [...EXCLUDED, ...EXCLUDED_OF_PACKAGE.map(KLOR.getCustomObjectName)];
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  const needed = await selectNeeded(step);
  const own = await runSql<Belonging>(step, selectOwnLines());
  const coverage = await runSql<Belonging>(step, selectCoverage());
  const belongings = [{ name: lines, field: orders, owner: orders }, ...own, ...coverage];
  // orders go before their lines, and may themselves belong to a case
  const afterOrders = belongings.map(({ name }) => name).filter((name) => name !== orders);
  const tables = await runSql<{ object_name: string }>(
    step,
    sql`SELECT object_name FROM SFObjectDescribe WHERE object_name NOT IN (${excluded})
      AND object_name IN (SELECT name FROM sqlite_master WHERE type = 'table')
      ORDER BY object_name IN (${afterOrders}), object_name = ${orders}`,
  );
  for (const { object_name } of tables) {
    // without its lines, an order or a case that stays would look as if nothing had been done on it
    const isStray = belongings
      .filter(({ name }) => name === object_name)
      .map(({ field, owner }) => sql`ifnull(${sqlName(field)}, '') NOT IN (SELECT Id FROM ${sqlName(owner)})`);
    const isStale = joined([isOlderThan(days, "LastModifiedDate"), sql`NOT ${IS_LOCAL}`, ...isStray], " AND ");
    await deleteBesidesListed(step, object_name, [
      sql`DELETE FROM ${sqlName(object_name)} WHERE ${isStale} AND Id NOT IN (${LISTED_IDS})
        AND Id NOT IN (SELECT Id FROM ClientSyncConflict) AND Id NOT IN (${joined([inWork(), ...needed], " UNION ")})`,
      sql`DELETE FROM InstallBaseLock WHERE Object_Name = ${object_name} AND NOT ${IS_LOCAL}
        AND Id NOT IN (${LISTED_IDS})`,
    ]);
  }
}

/** An object whose records stay as long as their owner does, since neither is of use without the other. */
interface Belonging {
  name: string;
  field: string;
  owner: string;
}

/**
 * Selects the objects that describe an order's coverage, down to the terms of its contract: without these the order would be
 * charged in full. The server lists such records only for orders that it lists, and not for those that were fetched on demand.
 */
function selectCoverage(): Sql {
  const coverage = [
    ["Entitlement_History", "Service_Order", "Service_Order"],
    ["Custom_Coverage", "Included_Service", "Service_Contract_Services"],
    ...TERMS.map((name) => [name, "Service_Contract", "Service_Contract"]),
  ].map((names) => sql`(${names.map(KLOR.getCustomObjectName)})`);
  return sql`SELECT column1 AS name, column2 AS field, column3 AS owner FROM (VALUES ${coverage})
    WHERE field IN (SELECT name FROM pragma_table_info(column1))
      AND owner IN (SELECT name FROM sqlite_master WHERE type = 'table')`;
}

/**
 * Selects the records that others need: the subjects of appointments and unfinished checklists, and the warranties and
 * contracts that cover an order.
 */
async function selectNeeded(step: SyncStep): Promise<Sql[]> {
  const [checklists, whatId, events, history] = ["Checklist", "What_Id", "KLOR_Event", "Entitlement_History"].map(
    KLOR.getCustomObjectName,
  ) as string[];
  const fields = [
    [checklists, whatId],
    [events, KLOR.getCustomFieldName("WhatId")],
    ["Event", "WhatId"],
    ...["Warranty", "Service_Contract", "Entitled_By_Service"].map((name) => [history, KLOR.getCustomObjectName(name)]),
  ].map((field) => sql`(${field as string[]})`);
  const known = await runSql<{ object: string; field: string }>(
    step,
    sql`SELECT tables.name AS object, columns.name AS field
      FROM sqlite_master AS tables, pragma_table_info(tables.name) AS columns
      WHERE tables.type = 'table' AND (tables.name, columns.name) IN (VALUES ${fields})`,
  );
  return known.map(({ object, field }) => {
    const isUnfinished = object === checklists ? sql` AND Id IN (${inWork()})` : sql``;
    return sql`SELECT ${sqlName(field)} FROM ${sqlName(object)} WHERE ${sqlName(field)} <> ''${isUnfinished}`;
  });
}

/** Stored times are GMT. A record without a readable time doesn't count as old. */
export function isOlderThan(days: number, column: string): Sql {
  return sql`datetime(${sqlName(column)}) < datetime('now', ${`-${days} days`})`;
}
