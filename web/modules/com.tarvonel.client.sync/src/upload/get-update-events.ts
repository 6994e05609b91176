import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { IS_LOCAL, PENDING_IDS } from "../purge/pending-work.ts";
import { SyncGetEvents } from "../steps/get-events.ts";
import type { ServiceData } from "../syncevent/service-data.ts";
import type { Responder } from "./sync-data-event.ts";

/** Fetches what has changed on the server, and deletes appointments that it no longer lists. */
export class SyncGetUpdateEvents extends SyncGetEvents implements Responder {
  protected override async perform(): Promise<void> {
    await this.responseHandler(
      await this._syncGetEvents({
        eventName: "GET_UPDATE",
        clientId: this._getClientId(),
        lastSyncTime: await this._getLastSyncTime("UPDATE"),
        lastSyncTimeType: "UPDATE",
      }),
    );
  }

  async responseHandler(content: unknown): Promise<void> {
    const changes = joinParts(content as ServiceData);
    await this.#purgeExtraEvents(changes);
    await this._commonSyncObjectRecords(this._resultToObjectReqs(changes), "update.incremental");
  }

  async #purgeExtraEvents(changes: ServiceData): Promise<void> {
    for (const objectName of ["Event", KLOR.getCustomObjectName("KLOR_Event")]) {
      const { REC_IDS } = (changes[objectName] ?? {}) as { REC_IDS?: string };
      const listed = KLOR.toObject<{ Id: string }[]>(REC_IDS);
      if (!Array.isArray(listed) || !this._isTableInDatabase(objectName)) continue;
      const query = `DELETE FROM ${sqlName(objectName)}
        WHERE Id NOT IN (${sqlLiteral(listed.map(({ Id }) => Id))}) AND NOT ${IS_LOCAL} AND Id NOT IN (${PENDING_IDS})`;
      await this._initSQLServiceRequest({ query });
    }
  }
}

/** The package's events may come in two parts: the changed ones, and the ids of all. */
function joinParts(content: ServiceData): ServiceData {
  const name = KLOR.getCustomObjectName("KLOR_Event");
  const parts = content[name];
  if (!Array.isArray(parts)) return content;
  const Fields = parts.findLast((part) => typeof part === "string");
  const REC_IDS = parts.findLast((part) => part?.REC_IDS)?.REC_IDS;
  return { ...content, [name]: { Fields, REC_IDS } };
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetUpdateEvents", SyncGetUpdateEvents);
