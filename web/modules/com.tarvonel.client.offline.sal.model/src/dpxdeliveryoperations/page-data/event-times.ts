/** Works out the times of events on pages, where the fields hold a time of day even for all-day events. */
import { Event } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { type DataRecord, wrap } from "#modules/com.tarvonel.client.data/src/impl";
import { type StoredEvent, withSharedNames } from "../../dpxeventdeliveryoperations/event-rows.ts";
import { timesOf, wholeDaysOf, withUserTimes } from "../../dpxeventdeliveryoperations/event-times.ts";
import type { DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { TransactionRecord } from "../../impl/page-data.ts";
import { fieldOf, isEvent, type SharedField } from "../../utils/data/fields/event-fields.ts";
import { storedStartOf } from "../../utils/data/mapping/date-words.ts";
import { type RecordData, storedPart } from "../../utils/data/writing/column-values.ts";
import type { StoredRow } from "../../utils/data/writing/compare-rows.ts";
import { noteOwnForm } from "../../utils/data/writing/disputes.ts";
import { asIfRead, knownRow, rememberRow } from "../../utils/records/row-as-read.ts";
import type { FieldValues } from "../../utils/sync-data/change.ts";

const ENDS = ["StartDateTime", "EndDateTime"] as const;
/** In minutes. An all-day event may start at any minute of its first day, so only a length beyond that day moves its end. */
const FIRST_DAY = 24 * 60 - 1;
/** In minutes, for events without an end, which no calendar would show. */
const USUAL_LENGTH = 60;

/**
 * Makes an all-day event last from midnight to midnight on the user's clock, as on the calendar. The CRM stores
 * midnights in GMT, which in America are the evening before.
 */
export function showWholeDays(record: TransactionRecord, type: string, row = knownRow(record as RecordData)): void {
  if (!isEvent(type) || row?.[fieldOf(type, "IsAllDayEvent")] !== "true") return;
  const days = withUserTimes(withSharedNames({ ...row, EventType: type } as StoredEvent));
  const ends = ENDS.map(
    (field) => [fieldOf(type, field), DatetimeUtil.convertToTimezone(days[field], undefined, true)] as const,
  );
  rememberRow(record as DataRecord, { ...row, ...Object.fromEntries(ends) } as StoredRow);
  const noted = ["Id", "LastModifiedDate", ...ends.map(([field]) => field)];
  noteOwnForm(Object.fromEntries(noted.map((field) => [field, row[field]])));
  for (const [field, time] of ends) record[field] = wrap(field, time);
}

/**
 * Works out the other times of an event when the technician has changed its start, its end or whether it lasts all day,
 * so that they see the result at once. For new events the server does this, except for all-day ones. Returns the record
 * to store.
 */
export function completeTimes(record: RecordData, type: string, isOpen: (field: string) => boolean): RecordData {
  if (!isEvent(type)) return record;
  const known = knownRow(record);
  const now = timesIn(record, type);
  const before = timesIn(known, type);
  const { start } = now;
  if (!start) return record;
  const isTurnedWhole = now.isWholeDay && !before.isWholeDay;
  let end = endByLength(now, known && before, isOpen(fieldOf(type, "EndDateTime")), isTurnedWhole) ?? now.end;
  if (!end && start !== before.start) {
    end = DatetimeUtil.manipulateDatetime(start, "minutes", now.minutes || USUAL_LENGTH);
  }
  if (!end) return record;
  const isMoved = known ? start !== before.start || end !== before.end : end !== now.end;
  if (now.isWholeDay === before.isWholeDay && !isMoved) return record;
  const takesDays = isTurnedWhole || (now.isWholeDay && areDays(start, end));
  const times = takesDays ? wholeDaysOf(type, start, end) : timesOf(type, start, end);
  const fitting = Object.entries(times).filter(([field]) => !known || field in known);
  const values = { ...record, ...Object.fromEntries(fitting) };
  if (!before.isWholeDay) return values;
  // in Britain, the midnight that ends a day on the page looks just like the CRM's own form of the next day
  const fields = ENDS.map((end) => fieldOf(type, end));
  const stored = wholeDaysOf(type, ...(fields.map((field) => String(known![field])) as [string, string]));
  return asIfRead(values, Object.fromEntries(fields.map((field) => [field, stored[field]])));
}

/** In server time. Missing times are empty texts. */
interface Times {
  start: string;
  end: string;
  minutes: number;
  isWholeDay: boolean;
}

function timesIn(record: object | undefined, type: string): Times {
  const values = { ...record } as FieldValues;
  const textOf = (field: SharedField) => String(storedPart(values[fieldOf(type, field)]) ?? "");
  return {
    start: textOf("StartDateTime"),
    end: textOf("EndDateTime"),
    minutes: Number(textOf("DurationInMinutes")),
    isWholeDay: textOf("IsAllDayEvent") === "true",
  };
}

/** Returns the event with the end that a save would work out, for rules to check. */
export function withWorkedOutEnd(
  record: TransactionRecord,
  type: string,
  isOpen: (field: string) => boolean,
): TransactionRecord {
  const now = timesIn(record, type);
  if (!isEvent(type) || !now.start) return record;
  const known = knownRow(record as RecordData);
  const endField = fieldOf(type, "EndDateTime");
  const end = endByLength(now, known && timesIn(known, type), isOpen(endField));
  return end ? { ...record, [endField]: end } : record;
}

/**
 * Whether the technician has made an event end before it starts. If it did so before they opened it, that must not
 * prevent other changes.
 */
export function isTurnedRound(record: TransactionRecord): boolean {
  const type = record.attributes?.type ?? "";
  if (!isEvent(type)) return false;
  const now = timesIn(record, type);
  const before = timesIn(knownRow(record as RecordData), type);
  const isMoved = now.start !== before.start || now.end !== before.end;
  if (!isMoved || now.end === "" || now.end >= now.start) return false;
  if (!now.isWholeDay) return true;
  return before.isWholeDay && !areDays(now.start, now.end); // an all-day event lasts at least one day
}

/**
 * Works out the end from the length if the technician has typed a length but no end, or has moved the start on a page
 * where they can't change the end.
 */
function endByLength(
  { start, end, minutes }: Times,
  before: Times | undefined,
  isEndOpen: boolean,
  countsDays = false,
) {
  const lasting = (length: number) => DatetimeUtil.manipulateDatetime(start, "minutes", length);
  // a mapping has set the new event's times, and the technician can't change the end on this page
  if (!before && end && end < start && !isEndOpen) return lasting(minutes || USUAL_LENGTH);
  if (end !== (before?.end ?? "")) return undefined;
  if (minutes > 0 && minutes !== before?.minutes) return lasting(minutes - (countsDays ? FIRST_DAY : 0));
  if (!before || !end || isEndOpen || start === before.start) return undefined;
  return lasting(DatetimeUtil.getDurationBetween(before.start, end).asMinutes());
}

/**
 * Updates a page that stays open after its save with the times that were stored. Since the fields show them, a
 * technician who changes one time sees the others.
 */
export function takeTimes(data: DPXDeliveryData, page: TransactionRecord, stored: RecordData, type: string): void {
  if (!isEvent(type)) return;
  const isOtherwise = ENDS.some(
    (end) => storedPart(page[fieldOf(type, end)]) !== storedPart(stored[fieldOf(type, end)]),
  );
  const fields = Object.keys(timesOf(type, "", "")).filter((field) => field in stored);
  const times = Object.fromEntries(fields.map((field) => [field, storedPart(stored[field])]));
  Object.assign(page, times);
  if (isOtherwise) showWholeDays(page, type, { ...knownRow(page as RecordData), ...times } as FieldValues);
  data.triggerEvent(new Event("MODEL_UPDATED", data, {}));
}

/** Whether an event with these ends lasts whole days. As soon as somebody sets another time of day, it doesn't. */
function areDays(...ends: string[]): boolean {
  return ends.every(isMidnight);
}

/** Whether a day starts at this time on the user's clock. If the clocks go forward at midnight, the day starts at one. */
function isMidnight(serverTime: string): boolean {
  const time = DatetimeUtil.convertToTimezone(serverTime);
  return time === DatetimeUtil.convertToTimezone(storedStartOf(time.split(" ")[0]!));
}
