/** Finds errors that keep an event from being stored, and warnings that the technician may accept. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { DPXEventModel } from "#modules/com.tarvonel.client.dpxeventdelivery/src/engine";
import { serverTimes } from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens/calendar-data";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { translatePageWords } from "#toolkit/core/texts";

/** In server time, as records store it. These texts sort like the times. */
export interface EventTimes {
  start: string;
  end: string;
}

/** The longest event that the CRM accepts, in days. */
const LONGEST_CRM_EVENT = 14;
/** The longest event of the package, in days: its field for the length in minutes holds no more. */
const LONGEST_PACKAGE_EVENT = 69_000;

/** Finds times that are missing, in the wrong order, or too far apart for the object. */
export function findErrors({ start, end }: Partial<EventTimes>, objectName: string): string[] {
  if (!start || !end) {
    return [
      ...(start ? [] : [translatePageWords("Start datetime is required field.")]),
      ...(end ? [] : [translatePageWords("End datetime is required field.")]),
    ];
  }
  if (start >= end) return [translatePageWords("End time cannot be before start time.")];
  const days = DatetimeUtil.getDurationBetween(start, end).asDays();
  if (objectName === "Event") {
    return days > LONGEST_CRM_EVENT ? [translatePageWords("Event cannot be longer than 14 days.")] : [];
  }
  const tooLong = translatePageWords("Tarvonel Event cannot be longer than 69,000 days.");
  return days > LONGEST_PACKAGE_EVENT ? [tooLong] : [];
}

export function presentMinute(): string {
  return DatetimeUtil.getCurrentDatetimeGMT("YYYY-MM-DD HH:mm");
}

/**
 * An existing event doesn't overlap with itself. If an event begins in the minute in which the technician began to enter it, it
 * counts as past only once it is over: typing takes time.
 */
export function findWarnings(
  { start, end }: EventTimes,
  calendar: DPXEventModel,
  { eventId, begunAt }: { eventId?: string; begunAt?: string },
): string[] {
  const isPast = (begunAt && start.startsWith(begunAt) ? end : start) < presentMinute();
  const isTaken = calendar.__eventData.some((event) => {
    const other = serverTimes(event);
    return currentIdOf(event.Id) !== currentIdOf(eventId) && start <= other.end && end >= other.start;
  });
  return [
    ...(isPast ? [translatePageWords("You selected a time in the past.")] : []),
    ...(isTaken ? [translatePageWords("This will overlap with an existing event.")] : []),
  ];
}

/** Shows the errors, or asks about the warnings. Resolves to true if the event can be stored. */
export async function mayBeStored(errors: string[], warnings: string[]): Promise<boolean> {
  if (errors.length > 0) {
    await KLOR.Msg.alert({ text: errors.join("<BR>") });
    return false;
  }
  if (warnings.length === 0) return true;
  const question = translatePageWords("Are you sure you want to do this?");
  return (await KLOR.Msg.confirm({ text: [...warnings, question].join("<BR>") })) === "YES";
}
