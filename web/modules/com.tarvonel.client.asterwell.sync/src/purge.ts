import { packageName } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { UNSENT_IDS } from "./own-tables.ts";

/** The topmost machines that a purge leaves on the device: those of the technician's work orders, and of unsent work. */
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

/** Each with its topmost one. At the org it may belong to another one by now, or to none. */
export async function machinesWithUnsentWork(): Promise<string[]> {
  const topmost = sqlName(packageName("Top_Level__c"));
  const table = sqlName(packageName("Installed_Product__c"));
  const query = `SELECT Id, ${topmost} AS top FROM ${table} WHERE Id IN (${UNSENT_IDS})`;
  const rows = await execQuery<{ Id: string; top: string | null }>({ query });
  return rows.flatMap(({ Id, top }) => [Id, top || Id]).filter((id) => !isLocalId(id));
}
