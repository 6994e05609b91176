import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { groupByObject } from "../sync-step/described-records.ts";
import { trySql } from "../sync-step/device-requests.ts";
import { missingHere, type ObjectRequest } from "../sync-step/record-downloads.ts";
import { BEGINNING, readCache, writeCache } from "../sync-step/sync-times.ts";
import { findUntoldClosedFields } from "../sync-step/taken-changes.ts";
import { SyncStep } from "../sync-step.ts";
import { findDeletedUploads, findUntoldDeletions } from "./untold-deletions.ts";

/** The object of each record, by the record's id. */
type LockedRecords = Record<string, string>;

/** The cache key of the records that earlier runs have left out, mostly because the explorer had locked them. */
const LEFT_OUT = "LEFT_OUT_RECORDS";

/**
 * Downloads the records that this run has uploaded, as the server's own code has completed them. Also downloads those that the
 * explorer has unlocked since the last run, since the server doesn't report their changes again.
 */
export class SyncFetchUpdatedRecords extends SyncStep {
  protected override async perform(): Promise<void> {
    const uploaded = this._getState("DATA_PURGE.FETCH_IDS") ?? {};
    const fetched = this._getState("TX_FETCH_RECORD_IDS") ?? {};
    const locked = this._getState("IGNORE_OBJECTS") ?? {};
    const freed = Object.keys(await readLeftOut(this)).filter((id) => !locked[id]);
    const ids = [...new Set([...Object.values(uploaded).flat(), ...freed])].filter((id) => !fetched[id]);
    const requests = await groupByObject(this, ids);
    await askForCoverage(this, requests);
    try {
      await this._commonSyncObjectRecords(requests, "update.incremental");
      await findDeletedUploads(this, requests);
      await findUntoldDeletions(this);
      await findUntoldClosedFields(this);
      await writeCache(this, LEFT_OUT, JSON.stringify(locked));
    } finally {
      if (this._getState("FAILED")) await fetchNextTime(this, requests);
    }
  }
}

/** Lets the next data sync download these records, whether they have changed or not. Several steps may say so at the same time. */
export async function fetchNextTime(step: SyncStep, requests: readonly ObjectRequest[]): Promise<void> {
  if (requests.length === 0) return;
  const objects = Object.fromEntries(requests.flatMap(({ value, values }) => values.map((id) => [id, value])));
  const known = sql`SELECT value FROM ClientCache WHERE key = ${LEFT_OUT} AND json_valid(value)`;
  const value = sql`json_patch(coalesce((${known}), '{}'), ${JSON.stringify(objects)})`;
  await trySql(step, {
    query: sql`INSERT OR REPLACE INTO ClientCache (key, value) VALUES (${LEFT_OUT}, ${value})`,
  });
}

/**
 * If the device lacks an order that nobody has changed, a new configuration has chosen it. Its contract and warranty haven't
 * changed either, so the server names them only to devices that ask for all prices.
 */
async function askForCoverage(step: SyncStep, requests: readonly ObjectRequest[]): Promise<void> {
  const orders = requests.find(({ value }) => value === KLOR.getCustomObjectName("Service_Order"));
  const isNew = orders && (await missingHere(step, orders)).values.length > 0;
  if (isNew) await writeCache(step, "LAST_SYNC_TIME_PRICE", BEGINNING);
}

async function readLeftOut(step: SyncStep): Promise<LockedRecords> {
  return KLOR.toObject<LockedRecords>((await readCache(step, LEFT_OUT)) || "{}");
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncFetchUpdatedRecords", SyncFetchUpdatedRecords);
