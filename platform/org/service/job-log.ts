import type { Crm } from "#org/crm/crm";
import { entryOf, type Reply, type SyncRequest, textOf } from "#org/service/envelope";

/**
 * Notes when a device sent a request, and returns the id of the note. The next request brings that id and the time when the
 * answer arrived.
 */
export function noteTimes(crm: Crm, request: SyncRequest, reply: Reply): Reply {
  const times = request.valueMap?.findLast(({ key }) => key === "KLOR_TIME_LOG")?.valueMap;
  const sentAt = textOf(times, "KLOR_LOG_T1");
  if (!sentAt) return reply;

  const earlier = entryOf(times, "KLOR_LOG_ID");
  if (earlier && crm.find(String(earlier.value))) {
    crm.update(String(earlier.value), {
      ZAVAZ__Call_Status__c: "Completed",
      ZAVAZ__Client_Response_Receive_Timestamp__c: textOf(earlier.valueMap, "KLOR_LOG_T4"),
      ZAVAZ__Client_Response_Processing_Timestamp__c: textOf(earlier.valueMap, "KLOR_LOG_T5"),
    });
  }
  const { Id } = crm.insert("ZAVAZ__KLOR_Job_Logs__c", {
    ZAVAZ__Client_Id__c: request.value,
    ZAVAZ__Context__c: `${textOf(times, "KLOR_LOG_CONTEXT") ?? ""} ${request.eventName}`.trim(),
    ZAVAZ__Device__c: crm.author,
    ZAVAZ__Client_Request_Timestamp__c: sentAt,
  });
  return { ...reply, valueMap: [...(reply.valueMap ?? []), { key: "KLOR_LOG_ID", value: Id }] };
}
