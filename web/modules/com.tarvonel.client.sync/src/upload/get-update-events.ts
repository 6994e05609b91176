import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { IS_LOCAL, PENDING_IDS } from "../purge/pending-work.ts";
import { listedIn, SyncGetEvents } from "../steps/get-events.ts";
import type { ObjectRequest } from "../syncevent/record-downloads.ts";
import type { ServiceData } from "../syncevent/service-data.ts";
import type { Responder } from "./sync-data-event.ts";

/** Fetches what has changed on the server, and keeps the appointments to those that it lists. */
export class SyncGetUpdateEvents extends SyncGetEvents implements Responder {
  protected override async perform(): Promise<void> {
    await this.responseHandler(await this._syncGetChanges("UPDATE"));
  }

  async responseHandler(content: unknown): Promise<void> {
    const changes = content as ServiceData;
    const calendars = this.#calendarsIn(changes);
    for (const calendar of calendars) await this.#purgeExtraEvents(calendar);
    await this._commonSyncObjectRecords(this._resultToObjectReqs(changes), "update.incremental");
    // when the office lets devices look further ahead, appointments come into the list without having changed
    const missing = await Promise.all(calendars.map((calendar) => this._missingHere(calendar)));
    await this._commonSyncObjectRecords(missing, "update.incremental");
  }

  /** All appointments that the technician shall have, of both kinds. */
  #calendarsIn(changes: ServiceData): ObjectRequest[] {
    return ["Event", KLOR.getCustomObjectName("KLOR_Event")].flatMap((value) => {
      const { allowed } = listedIn(changes[value]);
      return allowed && this._isTableInDatabase(value) ? { value, values: [...allowed] } : [];
    });
  }

  async #purgeExtraEvents({ value, values }: ObjectRequest): Promise<void> {
    const query = `DELETE FROM ${sqlName(value)}
      WHERE Id NOT IN (${sqlLiteral(values)}) AND NOT ${IS_LOCAL} AND Id NOT IN (${PENDING_IDS})`;
    await this._initSQLServiceRequest({ query });
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetUpdateEvents", SyncGetUpdateEvents);
