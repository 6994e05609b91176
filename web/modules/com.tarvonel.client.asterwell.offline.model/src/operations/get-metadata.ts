/*
 * Joins the stored user settings and the stored screen state into one answer, after a review of
 * incomplete sync data.
 */
import { KLOR } from "#lib/utils";
import { type Answer, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { readConfiguration } from "../configuration/stored-configuration.ts";
import { SyncData } from "../edits/sync-data.ts";

type Name = "ASTERWELL.GET_METADATA";

/** Reads the office's settings, and how the technician left the screen. */
export class GetMetadata extends Operation<Name> {
  protected override async perform(): Promise<Answer<Name>> {
    // Awaited first, so the configuration is not read until the review has ended.
    await SyncData.reviewIncomplete();
    // state comes after the spread and so wins over a setting of the same name.
    return { ...(await readConfiguration("user")), state: await readConfiguration("state") };
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetMetadata", GetMetadata);
