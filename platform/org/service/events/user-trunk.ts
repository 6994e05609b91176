/*
 * Answers with a JSON list that holds one row for the technician, or none if the user has no
 * member record. A home field without a value becomes an empty text.
 */
import type { SyncEvent } from "#org/service/sync-event";
import { technicianOf } from "#org/service/technician";

const HOME = ["Street", "City", "State", "Country", "Zip", "Latitude", "Longitude"].map((name) => `ZAVAZ__${name}__c`);

/** The technician's member record with their home, all values as texts. */
export const userTrunk: SyncEvent = ({ crm }) => {
  const member = technicianOf(crm);
  const home = member && [
    { Id: member.Id, ...Object.fromEntries(HOME.map((name) => [name, String(member[name] ?? "")])) },
  ];
  return { valueMap: [{ key: "ZAVAZ__Service_Group_Members__c", value: JSON.stringify(home ?? []) }] };
};
