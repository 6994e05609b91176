import { KLOR } from "#lib/utils";
import { SyncGetEvents } from "../steps/get-events.ts";
import type { ServiceData } from "../syncevent/service-data.ts";
import { takeDeletions } from "./forget-records.ts";
import type { Responder } from "./sync-data-event.ts";

/** An office that edits a search or a price rule deletes its rows and writes new ones, which only come with the configuration. */
const OF_CONFIGURATION = ["Tarvonel_Processes", "Tarvonel_Config_Data"];

/** Deletes what others have deleted at the server. What the next configuration replaces as a whole holds until then. */
export class SyncGetDeleteEvents extends SyncGetEvents implements Responder {
  protected override async perform(): Promise<void> {
    await this.responseHandler(await this._syncGetChanges("DELETE"));
  }

  async responseHandler(content: unknown): Promise<void> {
    const configured = ["Document", ...OF_CONFIGURATION.map(KLOR.getCustomObjectName)];
    for (const { value, values } of this._resultToObjectReqs(content as ServiceData)) {
      if (!configured.includes(value)) await takeDeletions(this, value, values);
    }
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetDeleteEvents", SyncGetDeleteEvents);
