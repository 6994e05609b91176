import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { DRAFT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { getOpenRecords } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";

/** Selects the ids of records with changes that the server doesn't have yet, and of the records that they belong to. */
export const PENDING_IDS = joined(
  ["ClientSyncLog", "ClientSuccSyncLog", "ClientWriteIntent"].flatMap((table) =>
    [sql`Id`, sql`parent_id`].map((column) => sql`SELECT ${column} FROM ${sqlName(table)} WHERE ${column} <> ''`),
  ),
  " UNION ",
);

/** The part of a draft's key that follows its kind: the id of the record, and perhaps more. */
const KIND = DRAFT.length + 1;
const ABOUT = sql`SELECT substr(key, instr(substr(key, ${KIND}), '.') + ${KIND}) || '.' AS about
  FROM ClientCache WHERE key LIKE ${`${DRAFT}%`}`;

/** Selects the ids of records with input or signatures on their pages that nobody has saved yet. */
export const DRAFTED_IDS = sql`SELECT substr(about, 1, instr(about, '.') - 1) FROM (${ABOUT})`;

const UNFINISHED = sql`${PENDING_IDS} UNION ${DRAFTED_IDS}
  UNION SELECT record_id FROM QuillsheetHTML WHERE record_id <> ''
  UNION SELECT record_id FROM QuillsheetSignature WHERE record_id <> ''
  UNION SELECT Id FROM DpxWebServiceActionsLog WHERE Id <> ''`;

/**
 * The ids of records with unfinished work. They have to stay: unsaved input and signed reports can be reached only through
 * their record; the save of an open page would bring back only what was changed there; and a web service that is still to be
 * called gets the record as it is here.
 */
export function inWork(): Sql {
  const open = getOpenRecords().map((id) => sql`(${id})`);
  return open.length > 0 ? sql`${UNFINISHED} UNION VALUES ${open}` : UNFINISHED;
}

/** The record was made on the device. */
export const IS_LOCAL = sql`(Id LIKE 'local\\_%' ESCAPE '\\' OR Id LIKE '%\\_local\\_%' ESCAPE '\\')`;
