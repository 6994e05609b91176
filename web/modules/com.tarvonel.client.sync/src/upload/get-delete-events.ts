import { KLOR } from "#lib/utils";
import { SyncGetEvents } from "../steps/get-events.ts";
import type { ServiceData } from "../syncevent/service-data.ts";
import { takeDeletions } from "./forget-records.ts";
import type { Responder } from "./sync-data-event.ts";

/** Deletes what others have deleted at the server. */
export class SyncGetDeleteEvents extends SyncGetEvents implements Responder {
  protected override async perform(): Promise<void> {
    await this.responseHandler(
      await this._syncGetEvents({
        eventName: "GET_DELETE",
        clientId: this._getClientId(),
        lastSyncTime: await this._getLastSyncTime("DELETE"),
        lastSyncTimeType: "DELETE",
      }),
    );
  }

  async responseHandler(content: unknown): Promise<void> {
    for (const { value, values } of this._resultToObjectReqs(content as ServiceData)) {
      await takeDeletions(this, value, values);
    }
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetDeleteEvents", SyncGetDeleteEvents);
