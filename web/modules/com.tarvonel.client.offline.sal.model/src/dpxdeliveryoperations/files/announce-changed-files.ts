import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { logger } from "../logger.ts";

/**
 * Makes the screens that show a record's files reload them. An error in one of the screens is only logged, since the
 * files themselves have been changed.
 */
export function announceChangedFiles(recordId: string): void {
  try {
    const notifications = KLOR.getClient().getServiceInstance("com.tarvonel.client.attachmentnotifications");
    notifications?.triggerEvent(new Event("ATTACHMENTS_CHANGED", undefined, { request: { recordId } }));
  } catch (error) {
    logger().error(`Error thrown in onFileInfo:${error}`);
  }
}
