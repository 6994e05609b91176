/** When an event is, on pages: their fields hold moments, while some events take whole days. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { wrap } from "#modules/com.tarvonel.client.data/src/impl";
import { fieldOf, packageEvent } from "../../dpxeventdeliveryoperations/event-fields.ts";
import type { StoredEvent } from "../../dpxeventdeliveryoperations/event-rows.ts";
import { timesOf, withUserTimes } from "../../dpxeventdeliveryoperations/event-times.ts";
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
  if (record.getTableName() !== "Event" || row?.["IsAllDayEvent"] !== "true") return;
  const days = withUserTimes({ ...row, EventType: "Event" } as StoredEvent);
  const ends = ENDS.map((field) => [field, DatetimeUtil.convertToTimezone(days[field], undefined, true)] as const);
  rememberRow(record, { ...row, ...Object.fromEntries(ends) } as StoredRow);
  noteOwnForm({ Id: row["Id"], ...Object.fromEntries(ENDS.map((field) => [field, row[field]])) });
  for (const [field, time] of ends) record[field] = wrap(field, time);
}

/** Who gives an event another beginning or end sees it there at once, also if it took whole days before. */
export function completeTimes(record: RecordData, type: string): void {
  const known = knownRow(record);
  if (!known || !["Event", packageEvent()].includes(type)) return;
  const isWholeDay = fieldOf(type, "IsAllDayEvent");
  if (String(storedPart(record[isWholeDay])) === "true" && known[isWholeDay] !== "true") return; // ticked on the page
  const fields = ENDS.map((field) => fieldOf(type, field));
  const [start, end] = fields.map((field) => String(storedPart(record[field]) ?? ""));
  if (!start || !end || (start === known[fields[0]!] && end === known[fields[1]!])) return;
  for (const [field, value] of Object.entries(timesOf(type, start, end))) if (field in known) record[field] = value;
}
