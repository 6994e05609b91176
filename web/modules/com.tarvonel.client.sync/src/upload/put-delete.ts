import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  renewingQuestion,
  standingOf,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/conflicts";
import { CHANGED_AND_DELETED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { ServerReply } from "../api.ts";
import { readAtServer } from "../download/at-server.ts";
import { forgetRecords } from "../download/forget-records.ts";
import { toStoredTime } from "../sqlschema.ts";
import { forgetConflicts, readConflicts, type SyncConflict, storeConflict } from "../sync-step/change-log.ts";
import { groupByObject, readIds, type SyncRecord } from "../sync-step/described-records.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { deleteRecords } from "../sync-step/record-writes.ts";
import { idsIn, serviceDataToObject } from "../sync-step/service-data.ts";
import { readCache, readTimeOfLastAnswer, writeCache } from "../sync-step/sync-times.ts";
import { namesOfOwners } from "../utils/owner-names.ts";
import { deleteUnsentFilesOf } from "./delete-here.ts";
import { mayGo, readVerdicts } from "./turns.ts";
import { type Responder, UploadStep } from "./upload-step.ts";

/** The cache key of the deletions that the technician has been asked about, but hasn't decided on yet. */
const ASKED = "ASKED_DELETIONS";

/**
 * The ids that the server has deleted, by object; if they come in several parts, `Sucess_` holds all of them. `ERROR` holds
 * ids by the text of a refusal.
 */
type Answer = Record<string, { Sucess?: unknown; Sucess_?: unknown }> & { ERROR?: unknown };

/** Tells the server what the technician has deleted. */
export class SyncPutDelete extends UploadStep implements Responder {
  protected override async perform(): Promise<void> {
    // if the server has refused a deletion, the technician may have decided to keep the record
    const refused = Object.values(await readConflicts(this, "delete"));
    const unwanted = refused.filter((row) => standingOf(row) === "given up");
    await this.__takeServerVersions(unwanted.map(({ Id }) => Id));
    const undecided = await this.#askWhereChanged();
    this._setState("WAITING", Object.fromEntries(Array.from(undecided, (id) => [id, "decision"])));
    const turns = this._getState("TURNS") ?? {};
    const deleted = await readIds(this, sql`SELECT Id FROM ClientSyncLog WHERE operation = 'delete'`);
    const ready = deleted.filter((id) => !undecided.has(id) && mayGo(turns[id]));
    const going = await groupByObject(this, ready);
    // marked as sent: until the server has answered, it is too late to decide that the record should stay
    const ids = going.flatMap(({ values }) => values);
    await this.__markAsSent(ids, true);
    const fieldsOf = (values: string[]) => [{ key: "Fields", valueMap: values.map((value) => ({ value })) }];
    const entries = going.map(({ value, values }) => ({ key: "Object_Name", value, valueMap: fieldsOf(values) }));
    this.__prepareUpload("PUT_DELETE", entries);
  }

  async responseHandler(content: unknown): Promise<void> {
    const sent = this.__sentIds;
    const answer = serviceDataToObject(content) as Answer;
    const taken: string[] = [];
    for (const { value: objectName } of await groupByObject(this, sent)) {
      const { Sucess, Sucess_ } = answer[objectName] ?? {};
      const ids = [...new Set(idsIn([Sucess, Sucess_]))];
      if (ids.length === 0) continue;
      taken.push(...ids);
      await deleteRecords(this, objectName, ids);
      await deleteUnsentFilesOf(this, ids);
      await forgetRecords(this, objectName, ids);
    }
    const turns = this._getState("TURNS");
    await this.__noteVerdicts(readVerdicts(content as ServerReply, answer, { sent, taken, turns }), "delete");
    await this.__markAsSent(sent, false);
    // if somebody else has deleted the record, too, there is nothing left to decide
    const query = sql`DELETE FROM ClientSyncConflict WHERE operation = 'delete' AND Id NOT IN (SELECT Id FROM ClientSyncLog)`;
    await trySql(this, { query });
  }

  /**
   * Asks the technician about deleted records that others have changed since the device got them, or since the technician was
   * last asked. Returns the ids of those whose deletion has to wait for the decision.
   */
  async #askWhereChanged(): Promise<Set<string>> {
    const [user, time] = [this._getUserId(), (await readTimeOfLastAnswer(this)) ?? ""];
    const isUndecided = (row: SyncConflict) => standingOf(row) === "asked";
    const known = await readConflicts(this, "delete");
    // a technician who has deleted a record in dispute hasn't been asked about the deletion yet
    const asked = new Set(KLOR.toObject<string[]>((await readCache(this, ASKED)) || "[]"));
    const isOpen = (id: string) => Boolean(known[id] && isUndecided(known[id]));
    const query = sql`SELECT Id, old_values FROM ClientSyncLog WHERE operation = 'delete'`;
    const deleted = await runSql<{ Id: string; old_values: string }>(this, query);
    const isNews = ({ Id, LastModifiedById, LastModifiedDate }: SyncRecord) => {
      const { old_values } = deleted.find((row) => row.Id === Id)!;
      const { LastModifiedDate: seen } = KLOR.toObject<SyncRecord>(old_values || "{}");
      const now = String(toStoredTime(LastModifiedDate));
      return user && LastModifiedById !== user && (seen ? now !== seen : now >= time);
    };
    const isAboutVersion = (row?: SyncConflict) => !row || ["asked", "insisted"].includes(standingOf(row));
    const ids = deleted.map(({ Id }) => Id).filter((id) => !isLocalId(id) && isAboutVersion(known[id]));
    const requests = (await groupByObject(this, ids)).filter(({ value }) => value !== "Attachment");
    for await (const { objectName, records, absent } of readAtServer(this, requests)) {
      const settled = absent.filter((id) => known[id]);
      await forgetConflicts(this, settled);
      for (const record of records.filter((each) => isOpen(String(each["Id"])) || isNews(each))) {
        const Id = String(record["Id"]);
        if (!isOpen(Id) || !asked.has(Id)) {
          const names = [record[MetaData.getNameField(objectName)], await namesOfOwners(objectName, record)];
          await storeConflict(this, {
            Id,
            operation: "delete",
            error_type: "conflict",
            // the server's name for the record, which is gone from the device
            error_message: `${CHANGED_AND_DELETED} (${names.filter(Boolean).join(", ")})`,
          });
          asked.add(Id);
        }
        if (isNews(record)) await trySql(this, { query: renewingQuestion(Id) });
        // the decision will be about this version. Noted last: if the power fails before that, the technician is asked once more
        const seen = String(toStoredTime(record["LastModifiedDate"]));
        await trySql(this, {
          query: sql`UPDATE ClientSyncLog
            SET old_values = json_set(coalesce(nullif(old_values, ''), '{}'), '$.LastModifiedDate', ${seen})
            WHERE Id = ${Id} AND operation = 'delete'`,
        });
      }
    }
    const conflicts = Object.values(await readConflicts(this, "delete"));
    const undecided = conflicts.filter(isUndecided).map(({ Id }) => Id);
    if (asked.size > 0) await writeCache(this, ASKED, JSON.stringify(undecided.filter((id) => asked.has(id))));
    return new Set(undecided);
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncPutDelete", SyncPutDelete);
