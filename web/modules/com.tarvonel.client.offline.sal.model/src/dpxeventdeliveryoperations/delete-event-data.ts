/*
 * Deletes one event on the device and logs the deletion for the sync. The checks come first, then
 * the record goes, then the change is logged, and last the event's files are cleaned up. An
 * undefined answer means success, an object with an error means failure.
 */
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { deleteFilesOfUnsaved } from "../dpxdeliveryoperations/files/delete-attachments.ts";
import { isStored } from "../utils/data/reading/read-record.ts";
import { deleteRecord } from "../utils/data/writing/delete-record.ts";
import { mayDelete } from "../utils/meta-data/rights.ts";
import { isLocalId } from "../utils/sync-data/change.ts";
import { logChange } from "./log-change.ts";
import { logger } from "./logger.ts";
import type { EventFailure } from "./requests.ts";

type Deletion = Ask<"DPXEVENTDELIVERY.DELETE_EVENT_DATA">;

/** Deletes an event. It isn't a failure if the event is gone already. */
export class DeleteEventData extends Operation<"DPXEVENTDELIVERY.DELETE_EVENT_DATA"> {
  protected override async perform({ recordId }: Deletion): Promise<EventFailure | undefined> {
    if (!(await isStored(recordId))) return undefined;
    if (!(await mayDelete(recordId))) return { error: "Only the office can delete this event." };
    const change = await deleteRecord({ Id: recordId });
    // An event that still has a local id doesn't concern the server, so its deletion is logged
    // without starting an upload.
    await logChange({ deleteRecords: [change] }, !isLocalId(change.Id));
    // The event is already gone here, so trouble with its files is only logged and doesn't turn
    // the answer into a failure.
    await deleteFilesOfUnsaved(change.Id).catch((reason) => logger().error(reason));
    return undefined;
  }

  protected override recover(reason: unknown, { recordId }: Deletion): EventFailure {
    logger().error(`Cannot delete event record ${recordId}: ${reason}`);
    return { error: "The event could not be deleted." };
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations").Class(
  "DeleteEventData",
  DeleteEventData,
);
