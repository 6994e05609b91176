/*
 * Handles an answer that lists records by object and passes each entry on in turn, waiting for one
 * before it begins the next. Loading the module registers the class in the sync package.
 */
import { KLOR } from "#lib/utils";
import type { ObjectRequest } from "../syncevent/record-downloads.ts";
import { SyncEvent } from "../syncevent.ts";
import { takeAway } from "./forget-records.ts";
import type { Responder } from "./sync-data-event.ts";

/** Deletes what the download criteria no longer select. */
export class SyncGetDeleteDownloadCriteria extends SyncEvent implements Responder {
  async responseHandler(content: unknown): Promise<void> {
    for (const { value, values } of content as ObjectRequest[]) await takeAway(this, value, values);
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetDeleteDownloadCriteria", SyncGetDeleteDownloadCriteria);
