/*
 * Finishes all requested documents at the same time, then checks with isGone which are done,
 * whatever finishDocument reported. Reasons for failures are joined into the message.
 */
import { finishDocument } from "#org/service/documents/finish";
import { entryOf } from "#org/service/envelope";
import { isGone } from "#org/service/events/submit-document";
import type { SyncEvent } from "#org/service/sync-event";

/** Prints documents, and names those that devices can delete. If one can't be printed, it stays, and the device asks again. */
export const generatePdf: SyncEvent = async ({ request, crm, state }) => {
  const documents = entryOf(request.valueMap, "HTMLID")?.values ?? [];
  const signatures = entryOf(request.valueMap, "SIGNATURE")?.values ?? [];
  // allSettled waits for every document, so one failure doesn't hide the outcome of the others.
  const outcomes = await Promise.allSettled(documents.map((id) => finishDocument(id, crm, state)));
  const finished = documents.filter((id) => isGone(id, crm));
  const isComplete = finished.length === documents.length;
  // Signatures are removed only when no document is left. Until then, the answer says "WAITING"
  // and names no signatures.
  if (isComplete) for (const id of signatures) crm.remove(id);
  const reasons = outcomes.flatMap((outcome) => (outcome.status === "rejected" ? String(outcome.reason) : []));
  return {
    ...(reasons.length > 0 && { message: reasons.join("\n") }),
    valueMap: [
      { key: "HTMLID", values: finished },
      { key: "SIGNATURE", values: isComplete ? signatures : [] },
      { key: "STATUS", value: isComplete ? "DONE" : "WAITING" },
    ],
  };
};
