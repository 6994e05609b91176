import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { logger } from "../logger.ts";

/**
 * Lets the screens that show a record's files read them anew. An error in one of them doesn't undo what was done with
 * the files.
 */
export function announceChangedFiles(recordId: string): void {
  try {
    const notifications = KLOR.getClient().getServiceInstance("com.tarvonel.client.attachmentnotifications");
    notifications?.triggerEvent(new Event("ATTACHMENTS_CHANGED", undefined, { request: { recordId } }));
  } catch (error) {
    logger().error(`Error thrown in onFileInfo:${error}`);
  }
}
