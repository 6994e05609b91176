/**
 * Files go up after the changes of records. But one office may refuse to complete an order before its photos or its signed
 * report are there, and another may refuse the files once the order is completed.
 */

import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import type { RunState } from "../api.ts";
import { type SyncRecords, sendRefusedAgain } from "../sync-step/change-log.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";
import { runSql } from "../sync-step/device-requests.ts";
import { readCache, writeCache } from "../sync-step/sync-times.ts";
import type { SyncStep } from "../sync-step.ts";

/** The cache key of the statuses in which an order's files have been refused. */
const TOO_LATE_FOR_FILES = "STATUS_TOO_LATE_FOR_FILES";

/** Selects the files that still have to go up, with their records, and the reports whose PDFs the org has yet to make. */
const AWAITED = sql`SELECT parent_id AS record, Id AS file FROM ClientSyncLog
  WHERE record_type = 'attachment' AND operation = 'insert' UNION SELECT record_id, name FROM QuillsheetHTML`;

interface Awaited {
  record: string;
  file: string;
}

declare module "../api.ts" {
  interface RunState {
    /** Files that could not be sent in their run: nothing waits for them any more. */
    FILES_LEFT_BEHIND?: string[];
  }
}

export async function recordsAwaitingFiles(step: SyncStep): Promise<Set<string>> {
  const leftBehind = step._getState("FILES_LEFT_BEHIND") ?? [];
  const rows = await runSql<Awaited>(step, AWAITED);
  return new Set(rows.filter(({ file }) => !leftBehind.includes(file)).map(({ record }) => record));
}

/**
 * Has these changes sent once more when the files are up. Until then the technician can read the refusal: it may be about
 * something else, and a report takes minutes.
 */
export async function askAgainAfterFiles(step: SyncStep, Id: string[]): Promise<void> {
  await sendRefusedAgain(step, Id);
  step._setState("TURNS", { ...step._getState("TURNS"), ...Object.fromEntries(Id.map((id) => [id, "awaits files"])) });
  // without further downloads the change is sent sooner, even if the missing photo has just gone up
  step._setState("MAKES_WAY", true);
}

/**
 * Some offices show an order to subcontractors only until it is completed, so that its photos and its signed report come too
 * late. The device learns that from the first file that is refused: from then on, changes to this status wait for files. Other
 * changes of an order, such as the technician's arrival, don't wait: the office needs them earlier, and the file may have been
 * refused only for its size.
 */
export async function learnFromRefusedFile(step: SyncStep, recordId: string): Promise<void> {
  const status = step._getState("AT_SERVER")?.[recordId]?.sent?.[KLOR.getCustomObjectName("Order_Status")];
  const known = await readTooLate(step);
  if (status && !known.includes(status)) await writeCache(step, TOO_LATE_FOR_FILES, JSON.stringify([...known, status]));
}

/** Finds the orders whose new status has to wait for their files. */
export async function ordersClosedForFiles(step: SyncStep, { syncLogRecords }: SyncRecords): Promise<string[]> {
  const tooLate = await readTooLate(step);
  if (tooLate.length === 0) return [];
  const field = KLOR.getCustomObjectName("Order_Status");
  const awaiting = await recordsAwaitingFiles(step);
  const isTooLate = (id: string) =>
    tooLate.includes(KLOR.toObject<SyncRecord>(syncLogRecords[id]!.new_values || "{}")[field]);
  return Object.keys(syncLogRecords).filter((id) => awaiting.has(id) && isTooLate(id));
}

async function readTooLate(step: SyncStep): Promise<unknown[]> {
  return KLOR.toObject<unknown[]>((await readCache(step, TOO_LATE_FOR_FILES)) || "[]");
}

/** Whether a run has held back a change until the files of its record are up. */
export function hasAwaitedFiles({ TURNS = {}, WAITING = {} }: RunState): boolean {
  return Object.values(TURNS).includes("awaits files") || Object.values(WAITING).includes("files");
}

export async function awaitedFiles(): Promise<string[]> {
  return (await execQuery<Awaited>({ query: AWAITED })).map(({ file }) => file);
}
