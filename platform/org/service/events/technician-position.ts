/*
 * Takes positions from a device in two ways: one event overwrites fields of the technician's
 * member record, the other adds rows to a log and skips times that the user already has there.
 */
import { readMoment } from "#org/crm/times";
import { textOf } from "#org/service/envelope";
import type { SyncEvent } from "#org/service/sync-event";
import { technicianOf } from "#org/service/technician";

const LOG = "ZAVAZ__User_GPS_Log__c";

/** Stores the technician's position as their home address. */
export const technicianPosition: SyncEvent = ({ request, crm }) => {
  // Only the first entry counts; its pairs are taken as field names and values.
  const [fields] = request.valueMap ?? [];
  const member = technicianOf(crm);
  if (!member) return { success: false, message: "You are not among the technicians" };
  crm.update(member.Id, Object.fromEntries(fields?.valueMap?.map(({ key, value }) => [key, value]) ?? []));
  return { valueMap: [] };
};

/** Stores where the technician was since the last report. A report that is sent twice adds nothing. */
export const positionHistory: SyncEvent = ({ request, crm }) => {
  const own = crm.whereAny(LOG, "ZAVAZ__User__c", [crm.user.Id]);
  const known = new Set(own.map((log) => log["ZAVAZ__Time_Recorded__c"]));
  for (const { valueMap = [] } of request.valueMap?.filter(({ key }) => key === "Record") ?? []) {
    const time = readMoment(textOf(valueMap, "ZAVAZ__Time_Recorded__c") ?? "");
    if (known.has(time)) continue;
    // Also catches a time that occurs twice within one report.
    known.add(time);
    const fields = Object.fromEntries(valueMap.map(({ key, value }) => [key, value]));
    // The user comes last, so that it wins over one that the device sent.
    crm.insert(LOG, { ...fields, ZAVAZ__User__c: crm.user.Id });
  }
  return { valueMap: [] };
};
