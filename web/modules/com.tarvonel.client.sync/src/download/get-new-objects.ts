/**
 * Steps that bring what a new configuration adds for the technician: objects that they may now see, criteria that choose more
 * records, appointments further ahead. Data syncs wouldn't bring these, since the records themselves don't change. The steps
 * ask for everything, as the first sync does, and take only what the device lacks.
 */

import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { runSql } from "../sync-step/device-requests.ts";
import { HIDDEN } from "../sync-step/object-describes.ts";
import { missingHere, type ObjectRequest } from "../sync-step/record-downloads.ts";
import { BEGINNING, writeCache } from "../sync-step/sync-times.ts";
import { copiedTables, copyOf, hasCopy, isTableInDatabase } from "../sync-step/tables.ts";
import type { SyncStep } from "../sync-step.ts";
import { SyncGetChecklistData } from "./checklists.ts";
import { fetchNextTime } from "./fetch-updated-records.ts";
import { SyncGetAdvDownloadCriteria } from "./get-advanced-criteria.ts";
import { SyncGetDownloadCriteria } from "./get-download-criteria.ts";
import { SyncGetEvents } from "./get-events.ts";
import { askForDeletions } from "./untold-deletions.ts";

export class SyncGetNewObjects extends SyncGetDownloadCriteria {
  protected override async perform(): Promise<void> {
    const news = await findNews(this);
    if (hasObjects(news)) await writeCache(this, "LAST_SYNC_TIME_PRICE", BEGINNING); // prices may be worked out from them, too
    await askForDeletions(this, news.seenAgain); // the server reports no deletions of records that the technician can't see
    const found: ObjectRequest[] = [];
    await this._syncGetDownloadCriteria({
      eventName: "DOWNLOAD_CREITERIA_SYNC",
      handler: async (requests) => found.push(...requests),
    });
    await bring(this, news, found);
  }
}

export class SyncGetNewEvents extends SyncGetEvents {
  protected override async perform(): Promise<void> {
    const news = await findNews(this);
    await bring(this, news, this._resultToObjectReqs(await this._syncGetEvents({ eventName: "EVENT_SYNC" })));
  }
}

export class SyncGetNewObjectsByAdvCriteria extends SyncGetAdvDownloadCriteria {
  protected override async perform(): Promise<void> {
    const news = await findNews(this);
    const found: ObjectRequest[] = [];
    await this._syncGetAdvDownloadCriteria({
      insertHandler: async (requests) => found.push(...requests),
      deleteHandler: async () => {},
    });
    await bring(this, news, found);
  }
}

export class SyncGetNewChecklists extends SyncGetChecklistData {
  protected override async perform(): Promise<void> {
    await bring(this, await findNews(this), [await this.__listChecklists()]);
  }
}

interface News {
  /** Tables that this run has made. */
  tables: string[];
  /** Objects that were hidden from the technician for a while. Their records are still on the device, but out of date. */
  seenAgain: string[];
}

async function findNews(step: SyncStep): Promise<News> {
  const tables = Object.keys(copiedTables(step)).filter((table) => !isTableInDatabase(table));
  const news = { tables, seenAgain: await objectsSeenAgain(step) };
  // an org may fail to list so much at once. If there are no new objects, the device takes the new configuration all the same
  step.canFail = !hasObjects(news);
  return news;
}

function hasObjects({ tables, seenAgain }: News): boolean {
  return tables.length + seenAgain.length > 0;
}

async function objectsSeenAgain(step: SyncStep): Promise<string[]> {
  if (!hasCopy(step, "SFObjectDescribe")) return [];
  const seenIn = (table: string) =>
    sql`SELECT object_name FROM ${sqlName(table)} WHERE object_describe ->> ${HIDDEN} IS NULL`;
  const query = sql`${seenIn(copyOf("SFObjectDescribe"))}
    AND object_name NOT IN (${seenIn("SFObjectDescribe")})`;
  const rows = await runSql<{ object_name: string }>(step, query);
  return rows.map(({ object_name }) => object_name).filter((table) => isTableInDatabase(table));
}

async function bring(step: SyncStep, { tables, seenAgain }: News, found: readonly ObjectRequest[]): Promise<void> {
  const added = found.filter(({ value }) => tables.includes(value));
  await step._commonSyncObjectRecords(added, "insert");
  const missed: ObjectRequest[] = [];
  for (const { value, values } of found) {
    if (tables.includes(value) || !isTableInDatabase(value)) continue;
    // new records may bring others of known objects with them, such as an appointment its order
    missed.push(seenAgain.includes(value) ? { value, values } : await missingHere(step, { value, values }));
  }
  await fetchNextTime(step, missed);
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncGetNewObjects", SyncGetNewObjects);
api.Class("SyncGetNewEvents", SyncGetNewEvents);
api.Class("SyncGetNewObjectsByAdvCriteria", SyncGetNewObjectsByAdvCriteria);
api.Class("SyncGetNewChecklists", SyncGetNewChecklists);
