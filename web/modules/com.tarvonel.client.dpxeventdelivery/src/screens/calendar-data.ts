/** Turns the events that were read into the form that the calendar's cards show. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { packageName } from "#lib/utils";
import type { DPXEventModel } from "#modules/com.tarvonel.client.dpxeventdelivery/src/engine";
import type { EventRow } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";
import { translate } from "#toolkit/core/texts";
import { splitIntoDays } from "./event-days.ts";
import { buildSubject } from "./event-subject.ts";

/**
 * All events that the engine has read and that have a time. An event that passes midnight appears once for each of its days.
 */
export function getCalendarData(model: DPXEventModel): CalendarEvent[] {
  return model.lastingRows.flatMap((row) => splitIntoDays(calendarEvent(row, subjectOf(row, model))));
}

function calendarEvent(row: EventRow, techSubject: string) {
  const { StartDateTime: start, EndDateTime: end } = row;
  const server = serverTimes(row);
  return {
    id: row.Id,
    event_id: row.Id,
    priority: row.Priority ?? undefined,
    account: row.AccountName ?? undefined,
    start,
    orignalStartDate: server.start,
    end,
    orignalEndDate: server.end,
    title: row.AccountName || row.WO_Name || "",
    subject: row.Subject || "",
    techSubject,
    event: row.Description ?? undefined,
    location: [row.WO_City, row.WO_State].filter(Boolean).join(", "),
    place: row.Location ?? undefined,
    address: {
      street: row.WO_Street || "",
      city: row.WO_City || "",
      state: row.WO_State || "",
      zipcode: row.WO_Zip || "",
      country: row.WO_Country || "",
    },
    css: row.Color ?? undefined,
    what_id: row.WhatId ?? undefined,
    isRecordInConflict: Boolean(row.isRecordInConflict),
    hasSLA: Boolean(row.WO_SLA),
    woName: nameOfWork(row),
    duration: DatetimeUtil.getDurationBetween(start, end).asMinutes(),
    eventObject: row.EventType,
  } satisfies CalendarEvent;
}

/** An order created on this device has an empty name until the server gives it one, but it is still an order. */
function nameOfWork({ WO_Name: name }: EventRow): string {
  return name === "" ? translate("IPAD022_TAG011", "New Record") : (name ?? "");
}

/** The event's times in server time. A whole-day event begins and ends with the user's day. */
export function serverTimes(row: EventRow): { start: string; end: string } {
  return {
    start: row.ServerStart ?? serverTime(row.StartDateTime),
    end: row.ServerEnd ?? serverTime(row.EndDateTime),
  };
}

function serverTime(userTime: string): string {
  return DatetimeUtil.convertToTimezone(userTime, undefined, true);
}

function subjectOf(row: EventRow, model: DPXEventModel): string {
  const names = model.getRecordIdName();
  switch (row.EventType) {
    case "Event":
      return buildSubject(row, model.getSFEventSubjectSetting(), names, model.getSFEventFieldAndFieldType());
    case packageName("KLOR_Event__c"):
      return buildSubject(row, model.getKLOREventSubjectSetting(), names, model.getKLOREventFieldAndFieldType());
    default:
      return "";
  }
}
