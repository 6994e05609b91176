/**
 * Steps that bring other people's changes to the technician's appointments and tasks, and to the records that these are about.
 */

import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { trySql } from "../sync-step/device-requests.ts";
import { missingHere, type ObjectRequest } from "../sync-step/record-downloads.ts";
import type { ServiceData } from "../sync-step/service-data.ts";
import { isTableInDatabase } from "../sync-step/tables.ts";
import type { Responder } from "../upload/upload-step.ts";
import { IS_LOCAL, PENDING_IDS } from "../utils/pending-work.ts";
import { listedIn, SyncGetEvents } from "./get-events.ts";
import { takeDeletions } from "./take-deletions.ts";

/**
 * When the office edits a search or a price rule, its rows are deleted and new ones written. These come only with the
 * configuration.
 */
const OF_CONFIGURATION = ["Tarvonel_Processes", "Tarvonel_Config_Data"];

/**
 * Fetches new records. `syncs.ts` leaves this step out, since the answer to an upload brings them; office modules may use it.
 */
export class SyncGetInsertEvents extends SyncGetEvents {
  protected override async perform(): Promise<void> {
    const changes = await this.__syncGetChanges("INSERT");
    await this._commonSyncObjectRecords(this._resultToObjectReqs(changes), "insert.incremental");
  }
}

/**
 * Deletes the records that others have deleted at the server. Records of the configuration stay until the next configuration
 * replaces them all.
 */
export class SyncGetDeleteEvents extends SyncGetEvents implements Responder {
  protected override async perform(): Promise<void> {
    await this.responseHandler(await this.__syncGetChanges("DELETE"));
  }

  async responseHandler(content: unknown): Promise<void> {
    const configured = ["Document", ...OF_CONFIGURATION.map(KLOR.getCustomObjectName)];
    for (const { value, values } of this._resultToObjectReqs(content as ServiceData)) {
      if (!configured.includes(value)) await takeDeletions(this, value, values);
    }
  }
}

/** Fetches what has changed at the server, and deletes appointments that it no longer lists. */
export class SyncGetUpdateEvents extends SyncGetEvents implements Responder {
  protected override async perform(): Promise<void> {
    await this.responseHandler(await this.__syncGetChanges("UPDATE"));
  }

  async responseHandler(content: unknown): Promise<void> {
    const changes = content as ServiceData;
    const calendars = this.#calendarsIn(changes);
    for (const calendar of calendars) await this.#purgeExtraEvents(calendar);
    await this._commonSyncObjectRecords(this._resultToObjectReqs(changes), "update.incremental");
    // if the office lets devices see further ahead, the list names appointments that haven't changed
    const missing = await Promise.all(calendars.map((calendar) => missingHere(this, calendar)));
    await this._commonSyncObjectRecords(missing, "update.incremental");
  }

  /** All appointments that the technician should have, of both kinds. */
  #calendarsIn(changes: ServiceData): ObjectRequest[] {
    return ["Event", KLOR.getCustomObjectName("KLOR_Event")].flatMap((value) => {
      const { allowed } = listedIn(changes[value]);
      return allowed && isTableInDatabase(value) ? { value, values: [...allowed] } : [];
    });
  }

  async #purgeExtraEvents({ value, values }: ObjectRequest): Promise<void> {
    const query = sql`DELETE FROM ${sqlName(value)}
      WHERE Id NOT IN (${values}) AND NOT ${IS_LOCAL} AND Id NOT IN (${PENDING_IDS})`;
    await trySql(this, { query });
  }
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncGetInsertEvents", SyncGetInsertEvents);
api.Class("SyncGetDeleteEvents", SyncGetDeleteEvents);
api.Class("SyncGetUpdateEvents", SyncGetUpdateEvents);
