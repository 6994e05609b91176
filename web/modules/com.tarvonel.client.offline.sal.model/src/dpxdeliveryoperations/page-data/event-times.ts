/** When an event is, on pages: their fields hold moments, while some events take whole days. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { wrap } from "#modules/com.tarvonel.client.data/src/impl";
import { fieldOf, packageEvent } from "../../dpxeventdeliveryoperations/event-fields.ts";
import { type StoredEvent, withSharedNames } from "../../dpxeventdeliveryoperations/event-rows.ts";
import { timesOf, wholeDaysOf, withUserTimes } from "../../dpxeventdeliveryoperations/event-times.ts";
import { type RecordData, storedPart } from "../../utils/data/column-values.ts";
import type { StoredRow } from "../../utils/data/compare-rows.ts";
import { noteOwnForm } from "../../utils/data/disputes.ts";
import { knownRow, rememberRow } from "../../utils/data/row-as-read.ts";
import type { OfflineRecord } from "../../utils/records/record.ts";

const ENDS = ["StartDateTime", "EndDateTime"] as const;

/**
 * Lets an event of whole days last from midnight to midnight by the user's clock, as on the calendar. The CRM stores midnights
 * of its own, which are the evening before in America.
 */
export function showWholeDays(record: OfflineRecord): void {
  const row = knownRow(record as RecordData);
  const type = record.getTableName()!;
  if (!isEvent(type) || row?.[fieldOf(type, "IsAllDayEvent")] !== "true") return;
  const days = withUserTimes(withSharedNames({ ...row, EventType: type } as StoredEvent));
  const ends = ENDS.map(
    (field) => [fieldOf(type, field), DatetimeUtil.convertToTimezone(days[field], undefined, true)] as const,
  );
  rememberRow(record, { ...row, ...Object.fromEntries(ends) } as StoredRow);
  noteOwnForm({ Id: row["Id"], ...Object.fromEntries(ends.map(([field]) => [field, row[field]])) });
  for (const [field, time] of ends) record[field] = wrap(field, time);
}

/**
 * Who gives an event another beginning or end, or has it take whole days or no longer, sees it there at once. The server works
 * out the other times of new events, except for whole days.
 */
export function completeTimes(record: RecordData, type: string): void {
  if (!isEvent(type)) return;
  const known = knownRow(record);
  const fields = ENDS.map((field) => fieldOf(type, field));
  const [start, end] = fields.map((field) => String(storedPart(record[field]) ?? ""));
  if (!start || !end) return;
  const isWholeDay = fieldOf(type, "IsAllDayEvent");
  const [is, was] = [record, known].map((values) => String(storedPart(values?.[isWholeDay])) === "true");
  const isMoved = known && (start !== known[fields[0]!] || end !== known[fields[1]!]);
  if (is === was && !isMoved) return;
  const takesDays = is && (!was || [start, end].every(isMidnight));
  const times = takesDays ? wholeDaysOf(type, start, end) : timesOf(type, start, end);
  for (const [field, value] of Object.entries(times)) if (!known || field in known) record[field] = value;
}

/** By the user's clock. */
function isMidnight(serverTime: string): boolean {
  return DatetimeUtil.convertToTimezone(serverTime).endsWith(" 00:00:00");
}

function isEvent(type: string): boolean {
  return ["Event", packageEvent()].includes(type);
}
