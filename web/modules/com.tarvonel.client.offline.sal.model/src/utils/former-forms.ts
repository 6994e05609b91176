/**
 * Forms in which devices stored their data until some day of December 2026, and what turns these into the present ones. Only
 * the team has such devices. Once the last of them has been started and synced in 2027, this file can go, with everything that
 * the compiler then names.
 */
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { deleteFrom } from "./statements.ts";
import type { FieldValues } from "./sync-data/change.ts";
import { COUNTED } from "./sync-data/counted-fields.ts";
import {
  APPLICATION_CLOSED,
  AWAITS_APPLICATION,
  AWAITS_EXPLORER,
  AWAITS_OTHERS,
  CHANGED,
  CHANGED_AND_DELETED,
  CLOSED,
  DELETED,
  EMPTIED,
  EXPLORER_CLOSED,
  GONE,
  INCOMPLETE,
  LACKS_VALUE,
} from "./sync-data/notices.ts";

/**
 * What stood in messages about conflicts, and the codes that have taken its place. These sentences stay as they are, even if
 * technicians read better ones by now. If one begins with another, the longer one comes first.
 */
const SENTENCES = [
  ["Somebody has changed this record, which you have deleted", CHANGED_AND_DELETED],
  ["Somebody has changed this record", CHANGED],
  [
    "Somebody has deleted this record or given it to others. Your changes can only be kept once the office brings it back.",
    DELETED,
  ],
  ["The office no longer takes what you have typed in these fields:", CLOSED],
  ["The office doesn't take these fields of a new appointment from you, and has left them empty:", EMPTIED],
  [
    "The office has removed the process with which this was saved. What was to follow there, such as billing, hasn't happened. Please tell the office.",
    GONE,
  ],
  [
    "A value is missing here that the office asks for. Until it is filled in, whatever names this waits, too, such as its work order.",
    INCOMPLETE,
  ],
  ["This names a new record of the explorer, which has to go to the office first.", AWAITS_EXPLORER],
  ["This names a new record of the other application, which has to go to the office first.", AWAITS_APPLICATION],
  ["Please open the explorer on this laptop, and sync again.", EXPLORER_CLOSED],
  ["Please open the other application on this laptop, and sync again.", APPLICATION_CLOSED],
  ["A value is missing there that the office asks for.", LACKS_VALUE],
  ["There it waits for other new records.", AWAITS_OTHERS],
] as const;

/** Run these at each start of the application. */
export function renewingForms(): Sql[] {
  return [...noticesInEnglish(), ...noticesAsCodes("error_message"), ...countsInLogs(), withoutOthersChanges()];
}

/** Until 30 December, notices about conflicts were stored in the technician's language. */
function noticesInEnglish(): Sql[] {
  return SENTENCES.map(([sentence, code]) => {
    const translation = sql`(SELECT value FROM MobileDeviceTags WHERE tag_id = ${sentence} AND value <> '' LIMIT 1)`;
    return replacing("error_message", translation, code);
  });
}

/** Until 31 December, messages about conflicts held whole sentences. Explorers have them in another column. */
export function noticesAsCodes(column: "error_message" | "Message"): Sql[] {
  return SENTENCES.map(([sentence, code]) => replacing(column, sql`${sentence}`, code));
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
