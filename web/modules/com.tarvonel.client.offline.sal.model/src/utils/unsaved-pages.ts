import { sql } from "#lib/utils/sql";
import { ANSWER_INPUT } from "./data/fields/checklist-answers.ts";
import { isStored } from "./data/reading/read-record.ts";
import { DRAFT } from "./draft.ts";
import { getTableForId, isTableInDatabase } from "./meta-data/object-maps.ts";
import { execQuery } from "./query.ts";
import { isLocalId } from "./sync-data/change.ts";
import { PAGE_INPUT } from "./sync-data/page-input.ts";

/** The stored input of a page or a checklist that hasn't been saved. */
export interface UnsavedPage {
  /** The key of its draft. */
  key: string;
  value: string;
  /** 0 if the office has removed the process, so that no page can show the draft. */
  hasProcess: number;
}

export async function readUnsavedPages(): Promise<UnsavedPage[]> {
  if (!isTableInDatabase("SFProcess")) return [];
  const isKnown = sql`SELECT 1 FROM SFProcess WHERE key LIKE '%.' || process_unique_id`;
  const query = sql`SELECT key, value, EXISTS (${isKnown}) OR NOT EXISTS (SELECT 1 FROM SFProcess) AS hasProcess
    FROM ClientCache WHERE key LIKE ${`${DRAFT}${PAGE_INPUT}%`} OR key LIKE ${`${DRAFT}${ANSWER_INPUT}%`}`;
  return execQuery<UnsavedPage>({ query });
}

/** Whether the page's record was on the device and has gone, so that nobody can open the page again. */
export async function isRecordGone({ key }: UnsavedPage): Promise<boolean> {
  const [recordId = ""] = key.slice(`${DRAFT}${PAGE_INPUT}`.length).split(".");
  if (!recordId || isLocalId(recordId) || !getTableForId(recordId)) return false;
  const isHere = await isStored(recordId).catch(() => true);
  return !isHere;
}

export function isChecklist({ key }: UnsavedPage): boolean {
  return key.startsWith(DRAFT + ANSWER_INPUT);
}
