/**
 * While a technician adds a part to a machine, a colleague may put that one into another. Nobody who fetches a machine would get
 * the part that names another topmost one.
 */
import { packageName } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { withParts } from "#modules/com.tarvonel.client.asterwell.offline.model/src/moved-machines";
import { readRows } from "#modules/com.tarvonel.client.asterwell.offline.model/src/read-rows";
import { objectOf, type StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/sync-data";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { UNSENT_IDS } from "../own-tables.ts";

/** With what others have changed in place. Answers whether any part had to follow. `sent` are the technician's changes. */
export async function followWholes(sent: readonly string[]): Promise<boolean> {
  const leftBehind = await readLeftBehind(sent);
  for (const { Id, ...links } of leftBehind) {
    const values = { ...Object.fromEntries(Object.entries(links).filter(([, value]) => value)), Id };
    await SyncData.writeRecords(await withParts({ objectName: objectOf("IB"), operation: "update", values }));
  }
  return leftBehind.length > 0;
}

/** Each with what it is part of, and where that stands. None where the org would refuse to have them changed. */
async function readLeftBehind(sent: readonly string[]): Promise<StoredRecord[]> {
  if (sent.length === 0 || (await shareDescribe(objectOf("IB")))["updateable"] === false) return [];
  const names = ["Parent__c", "Top_Level__c", "Site__c", "Sub_Location__c"].map(packageName);
  const [parent, top, site, sublocation] = names as [string, string, string, string];
  const own = sqlLiteral(sent);
  return readRows(`SELECT part.Id, part.${parent}, whole.${site}, whole.${sublocation}
    FROM ${objectOf("IB")} AS part JOIN ${objectOf("IB")} AS whole ON whole.Id = part.${parent}
    WHERE part.${top} <> '' AND part.${top} <> COALESCE(NULLIF(whole.${top}, ''), whole.Id)
      AND (part.Id IN (${own}) OR whole.Id IN (${own}) OR part.${top} IN (${own}))
      AND part.Id NOT IN (${UNSENT_IDS}) AND whole.Id NOT IN (${UNSENT_IDS})`);
}
