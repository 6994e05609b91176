/**
 * Forms in which devices stored their data until some day of December 2026, and what turns these into the present ones. Only
 * the team has such devices. Once the last of them has been started and synced in 2027, this file can go, with everything that
 * the compiler then names.
 */
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { deleteFrom } from "./statements.ts";
import type { FieldValues } from "./sync-data/change.ts";
import { COUNTED } from "./sync-data/counted-fields.ts";
import { allNotices } from "./sync-data/notices.ts";

/** Run these at each start of the application. */
export function renewingForms(): Sql[] {
  return [...noticesInEnglish(), ...noticesAsCodes("error_message"), ...countsInLogs(), withoutOthersChanges()];
}

/** Until 30 December, notices about conflicts were stored in the technician's language. */
function noticesInEnglish(): Sql[] {
  return allNotices().map(([code, sentence]) => {
    const translation = sql`(SELECT value FROM MobileDeviceTags WHERE tag_id = ${sentence} AND value <> '' LIMIT 1)`;
    return replacing("error_message", translation, code);
  });
}

/** Until 31 December, messages about conflicts held whole sentences. Explorers have them in another column. */
export function noticesAsCodes(column: "error_message" | "Message"): Sql[] {
  return allNotices().map(([code, sentence]) => replacing(column, sql`${sentence}`, code));
}

function replacing(column: string, former: Sql, present: string): Sql {
  const message = sqlName(column);
  return sql`UPDATE ClientSyncConflict SET ${message} = replace(${message}, ${former}, ${present})
    WHERE instr(${message}, ${former}) > 0`;
}

/** Until 30 December, notes beside the logs said which values each field had got by counting. */
function countsInLogs(): Sql[] {
  const notes = "COUNTED_FIELDS.";
  const isCounted = [sql`old_values`, sql`new_values`].map((values) => {
    const value = sql`json_extract(${values}, '$."' || count.key || '"')`;
    return sql`coalesce(nullif(${value}, ''), 0) + 0 IN (SELECT value FROM json_each(count.value))`;
  });
  const logs = ["ClientSyncLog", "ClientSuccSyncLog"].map(sqlName).map((log) => {
    const key = sql`${notes} || ${log}.Id`;
    const counted = sql`SELECT group_concat(count.key, ' ') FROM ClientCache AS note, json_each(note.value) AS count
      WHERE note.key = ${key} AND ${joined(isCounted, " AND ")}`;
    return sql`UPDATE ${log} SET old_values = json_patch(old_values, json_object(${COUNTED}, (${counted})))
      WHERE old_values <> '' AND new_values <> '' AND ${key} IN (SELECT key FROM ClientCache)`;
  });
  return [...logs, sql`DELETE FROM ClientCache WHERE key LIKE ${`${notes}%`}`];
}

/** Until 31 December, the log of a sync also held what others had changed. */
function withoutOthersChanges(): Sql {
  return deleteFrom("ClientSuccSyncLog", { change_type: "server" });
}

/**
 * Until 30 December, a draft held what a record was read with as a single entry; until 31 December, all machines whose moves were
 * given up stood in one entry of the cache.
 */
export function asList<Entry extends object>(stored: Entry | Entry[]): Entry[] {
  return [stored].flat() as Entry[];
}

/** Until 30 December, the explorer's log only named the changed fields. */
export function baseOf(fields: FieldValues | string[]): FieldValues {
  return Array.isArray(fields) ? Object.fromEntries(fields.map((name) => [name, null])) : fields;
}

/**
 * Until 31 December, a draft marked a half filled line like an empty one. The next draft would leave it out, with everything that
 * was typed into it.
 */
export function asBegun<Line extends { __new?: true | "begun" }>(line: Line): Line {
  return line.__new ? { ...line, __new: "begun" } : line;
}

/** Until 31 December, a page of the explorer that was closed left the edited values alone, with the record's id. */
export function withEdited<Changes extends object>(left: Changes | FieldValues): Changes {
  return ("Id" in left ? { edited: left } : left) as Changes;
}
