import { sql } from "#lib/utils/sql";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { columnOf, tableOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { readServerIds, UNSENT_IDS_OF_EXPLORER } from "./own-tables.ts";

/**
 * The topmost machines that a purge keeps on the device: those at the places of the technician's work orders, and those with
 * unsent changes.
 */
export async function machinesToKeep(): Promise<string[]> {
  const places = await ask("ASTERWELL.GET_FD_TOP_LEVEL_IBS");
  if (!places)
    throw new Error(
      "The application with your work orders doesn't say which machines they need. Please open it first.",
    );
  return [...(await machinesAt(places)), ...(await machinesWithUnsentWork())];
}

async function machinesAt(locationIds: string[]): Promise<string[]> {
  if (locationIds.length === 0) return [];
  const { data } = await ask("ASTERWELL.FIND_BY_IB", { fields: ["Id"], locationIds, everyPage: true });
  return data.map((row) => String(row["Id"]));
}

/**
 * Includes the topmost machine above each of them: in the org, the machine may have been moved into another one, or out of it.
 */
export function machinesWithUnsentWork(): Promise<string[]> {
  const topmost = columnOf("Top_Level__c");
  const machines = sql`FROM ${tableOf("IB")} WHERE Id IN (${UNSENT_IDS_OF_EXPLORER})`;
  return readServerIds(sql`SELECT Id ${machines} UNION SELECT ${topmost} ${machines} AND ${topmost} <> ''`);
}
