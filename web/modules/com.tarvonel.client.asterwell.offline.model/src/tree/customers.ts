import { sql } from "#lib/utils/sql";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { readRows } from "../read-rows.ts";
import { type StoredRecord, tableOf } from "../records.ts";

/**
 * The customers with these ids. The office may have hidden or deleted a customer whose machines are still on the device; then
 * at most the name is known. Callers that read thousands of customers should name the `columns`, since there may be hundreds.
 */
export async function readCustomers(ids: readonly string[], columns = sql`*`): Promise<StoredRecord[]> {
  const wanted = [...new Set(ids)].filter(Boolean);
  const known = await readRows(sql`SELECT ${columns} FROM ${tableOf("ACCOUNT")} WHERE Id IN (${wanted})`);
  const stored = new Set(known.map(({ Id }) => Id));
  return [...known, ...(await readNamesOf(wanted.filter((id) => !stored.has(id))))];
}

/** The names of records that may not be on the device themselves. */
export async function readNamesOf(ids: readonly string[]): Promise<{ Id: string; Name: string | null }[]> {
  if (ids.length === 0) return [];
  const rows = await readRows<{ Id: string; Name: string }>(selectFrom("SFRecordName", { Id: ids }));
  const names = new Map(rows.map(({ Id, Name }) => [Id, Name]));
  return ids.map((Id) => ({ Id, Name: names.get(Id) ?? null }));
}
