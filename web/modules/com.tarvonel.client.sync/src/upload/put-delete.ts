import { KLOR } from "#lib/utils";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { CHANGED_AND_DELETED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { ServerReply } from "../api.ts";
import { toStoredTime } from "../sqlschema.ts";
import type { SyncConflict } from "../syncevent/change-log.ts";
import type { SyncRecord } from "../syncevent/described-records.ts";
import { absentFrom, recordsIn } from "../syncevent/record-downloads.ts";
import { idsIn } from "../syncevent/service-data.ts";
import { deleteUnsentFilesOf, forgetRecords } from "./forget-records.ts";
import { type Responder, SyncDataEvent } from "./sync-data-event.ts";
import { mayGo, readOutcomes } from "./turns.ts";

/** Under this key the cache holds the deletions about which the technician has been asked, and hasn't decided. */
const ASKED = "ASKED_DELETIONS";

/** What the server says of each object, in several parts under the second name, and its refusals: by their text the ids. */
type Answer = Record<string, { Sucess?: unknown; Sucess_?: unknown }> & { ERROR?: unknown };

/** Tells the server what the technician has deleted. */
export class SyncPutDelete extends SyncDataEvent implements Responder {
  protected override async perform(): Promise<void> {
    await this.#restoreUnwanted();
    const undecided = await this.#askWhereChanged();
    this._setState("WAITING", Object.fromEntries(Array.from(undecided, (id) => [id, "decision"])));
    const turns = this._getState("TURNS") ?? {};
    const deleted = await this._readIds("SELECT Id FROM ClientSyncLog WHERE operation = 'delete'");
    const going = await this._byObject(deleted.filter((id) => !undecided.has(id) && mayGo(turns[id])));
    await this.#markAsSent(
      going.flatMap(({ values }) => values),
      true,
    );
    const entries = going.map(({ value, values }) => {
      return {
        key: "Object_Name",
        value,
        valueMap: [{ key: "Fields", valueMap: values.map((id) => ({ value: id })) }],
      };
    });
    this.setStateForSyncRequest("PUT_DELETE", entries);
  }

  async responseHandler(content: unknown, sent: readonly string[]): Promise<void> {
    const answer = this._serviceDataToObject(content) as Answer;
    const taken: string[] = [];
    for (const { value: objectName } of await this._byObject(sent)) {
      const { Sucess, Sucess_ } = answer[objectName] ?? {};
      const ids = [...new Set(idsIn([Sucess, Sucess_]))];
      if (ids.length === 0) continue;
      taken.push(...ids);
      await this._deleteRecord(objectName, ids);
      await deleteUnsentFilesOf(this, ids);
      await forgetRecords(this, objectName, ids);
    }
    const turns = this._getState("TURNS");
    await this._noteOutcomes(readOutcomes(content as ServerReply, answer, { sent, taken, turns }), "delete");
    await this.#markAsSent(sent, false);
    // what somebody else has deleted, too, is settled already
    const query =
      "DELETE FROM ClientSyncConflict WHERE operation = 'delete' AND Id NOT IN (SELECT Id FROM ClientSyncLog)";
    await this._initSQLServiceRequest({ query });
  }

  /** Until the server has answered, nobody can decide any more that a record shall stay. */
  async #markAsSent(Id: readonly string[], isOnItsWay: boolean): Promise<void> {
    const query = update("ClientSyncLog", { sent: isOnItsWay ? "true" : "" }, { Id: [...Id], operation: "delete" });
    await this._initSQLServiceRequest({ query });
  }

  /**
   * Who has deleted a record knows nothing of what somebody else has done with it since it came to the device: then they decide.
   * Answers what has to wait for that.
   */
  async #askWhereChanged(): Promise<Set<string>> {
    const [user, time] = [this._getUserId(), (await this._getTimeOfLastAnswer()) ?? ""];
    const isUndecided = (row: SyncConflict) => row.error_type === "conflict" && !row.override_flag;
    const known = await this._getSyncConflicts("delete");
    // who has deleted a record in dispute hasn't been asked about that yet
    const asked = new Set(KLOR.toObject<string[]>((await this._getCache(ASKED)) || "[]"));
    const isAsked = (row?: SyncConflict) => row && !(isUndecided(row) && !asked.has(row.Id));
    const query = "SELECT Id, old_values FROM ClientSyncLog WHERE operation = 'delete'";
    const deleted = await this._initSQLServiceRequest<{ Id: string; old_values: string }>({ query });
    const isNews = ({ Id, LastModifiedById, LastModifiedDate }: SyncRecord) => {
      const { old_values } = deleted.find((row) => row.Id === Id)!;
      const { LastModifiedDate: seen } = KLOR.toObject<SyncRecord>(old_values || "{}");
      const now = String(toStoredTime(LastModifiedDate));
      return user && LastModifiedById !== user && (seen ? now !== seen : now >= time);
    };
    const ids = deleted.map(({ Id }) => Id).filter((id) => !isLocalId(id) && !isAsked(known[id]));
    for (const { value, values } of await this._byObject(ids)) {
      if (value === "Attachment") continue;
      for (const batch of batchesOf(values)) {
        const reply = await this._commonSyncObjectRecordBatch(value, batch);
        await this._deleteSyncConflict(absentFrom(reply, value).filter((id) => known[id]));
        for (const record of recordsIn(reply[0]).filter((each) => known[String(each["Id"])] || isNews(each))) {
          await this._insertUpdateSyncConflict({
            Id: String(record["Id"]),
            operation: "delete",
            error_type: "conflict",
            error_message: `${CHANGED_AND_DELETED} (${record[MetaData.getNameField(value)]})`, // nothing else here knows its name any more
          });
          asked.add(String(record["Id"]));
        }
      }
    }
    const conflicts = Object.values(await this._getSyncConflicts("delete"));
    const undecided = conflicts.filter(isUndecided).map(({ Id }) => Id);
    if (asked.size > 0) await this._setCache(ASKED, JSON.stringify(undecided.filter((id) => asked.has(id))));
    return new Set(undecided);
  }

  /** Where the server has refused a deletion, the technician may have decided that the record shall stay. */
  async #restoreUnwanted(): Promise<void> {
    const conflicts = Object.values(await this._getSyncConflicts("delete"));
    const unwanted = conflicts.filter(({ override_flag }) => override_flag === "SERVER_OVERRIDE").map(({ Id }) => Id);
    await this._takeServerVersions(unwanted);
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncPutDelete", SyncPutDelete);
