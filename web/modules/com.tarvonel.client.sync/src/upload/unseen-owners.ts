import { KLOR, packageName } from "#lib/utils";
import { isRefusal } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { ownerOfPlaced } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/placed-machines";
import { idsAtServer } from "../download/at-server.ts";
import { readConflicts, type SyncRecords } from "../sync-step/change-log.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";
import type { Failure } from "../utils/request-base.ts";
import type { UploadStep } from "./upload-step.ts";

/**
 * Sends refused new machines without their customer if the technician can't see that customer. A new machine gets the customer
 * of the machine or place that it is put into, and the server refuses a customer that the technician can't see. Without one
 * the machine can go: its place tells whose it is.
 */
export async function leaveOutUnseenOwners(step: UploadStep, { records, describe }: SyncRecords): Promise<void> {
  const machines = KLOR.getCustomObjectName("Installed_Product");
  const refused = Object.keys(await readConflicts(step, "insert")).flatMap((id): SyncRecord[] => {
    const record = describe[id.slice(0, 3)]?.name === machines ? records[id] : undefined;
    return record && ownerOfPlaced(record) ? [record] : [];
  });
  const owners = [...new Set(refused.map(ownerOfPlaced))];
  if (owners.length === 0) return;
  const seen = await idsAtServer("Account", owners).catch(({ error }: Failure) => (isRefusal(error) ? [] : owners));
  for (const record of refused) if (!seen.includes(ownerOfPlaced(record))) delete record[packageName("Company__c")];
}
