import type { CrmRecord } from "#org/crm/records";
import type { Value } from "#org/crm/values";

/** Fields that the org computes itself whenever a record is saved. */
export function computedFields(object: string, record: CrmRecord): Record<string, Value> {
  switch (object) {
    case "Contact":
    case "User":
      return { Name: [record["FirstName"], record["LastName"]].filter(Boolean).join(" ") };
    case "Event": {
      const { start, day, minutes } = spanOf(record["StartDateTime"], record["EndDateTime"]);
      return { ActivityDateTime: start, ActivityDate: day, DurationInMinutes: minutes };
    }
    case "ZAVAZ__KLOR_Event__c": {
      const { start, day, minutes } = spanOf(record["ZAVAZ__StartDateTime__c"], record["ZAVAZ__EndDateTime__c"]);
      return {
        ZAVAZ__ActivityDateTime__c: start,
        ZAVAZ__ActivityDate__c: day,
        ZAVAZ__DurationInMinutes__c: minutes,
      };
    }
    case "ZAVAZ__Code_Snippet__c":
      return { ZAVAZ__Data__c: String(record["ZAVAZ__Data__c"] ?? "").replaceAll("\n", "&#10;") };
    default:
      return {};
  }
}

function spanOf(start: Value = null, end: Value = null) {
  if (!start || !end) return { start, day: null, minutes: null };
  const minutes = (Date.parse(String(end)) - Date.parse(String(start))) / 60_000;
  return { start, day: String(start).slice(0, 10), minutes };
}
