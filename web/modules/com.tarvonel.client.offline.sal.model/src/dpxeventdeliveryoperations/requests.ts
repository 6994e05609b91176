import type { UserInfo } from "../utils/colleagues.ts";
import type { SavedDraft } from "../utils/draft.ts";
import type { Priority } from "./priorities.ts";

/**
 * An appointment, either the CRM's or the package's own, with the CRM's field names and with the details of its work
 * order or case that the calendar shows. It also has every column that the device stores for it.
 */
export interface EventRow {
  Id: string;
  /** The object: "Event", or the package's own. */
  EventType: string;
  Subject: string | null;
  Description: string | null;
  Location: string | null;
  /** On the user's clock. For an all-day event, the midnights at which it starts and ends. */
  StartDateTime: string;
  EndDateTime: string;
  IsAllDayEvent: string | null;
  /**
   * The times as they are stored, since the user's time is ambiguous in the hour when the clocks go back. Empty for
   * all-day events.
   */
  ServerStart?: string;
  ServerEnd?: string;
  OwnerId: string | null;
  /** The work order, case or other record that it is for. */
  WhatId: string | null;
  /** The name of that record, unless the subject is the same. */
  RelatedName?: string;
  WO_Name: string | null;
  AccountName: string | null;
  WO_SLA: string | null;
  WO_Street: string | null;
  WO_City: string | null;
  WO_State: string | null;
  WO_Zip: string | null;
  WO_Country: string | null;
  DrivingTime: number | string | null;
  /** "Other" for an event without a work order or case. */
  Priority: string | null;
  Color: string | null | undefined;
  /** The row as the device stores it. Another module's rows may lack it. */
  stored?: Readonly<Record<string, unknown>>;
  /** "conflict" or "error", if the last sync has left one open for the related record. */
  isRecordInConflict: string | null;
  [column: string]: unknown;
}

export type PriorityColors = Partial<Record<Priority, string | null>>;

export interface CalendarSettings {
  colors: PriorityColors;
  daysToGet: string | null;
  daysToDelete: string | null;
  /** The subjects of events, with field names in braces. */
  sfEventSubjectSetting: string | null;
  klorEventSubjetSetting: string | null;
}

export interface CalendarUser {
  Id: string;
  FirstName: string | null;
  LastName: string | null;
  [column: string]: unknown;
}

export interface EventData {
  events: EventRow[];
  users: CalendarUser[];
  userinfo: UserInfo;
  settings: CalendarSettings;
  /** The names of records that the subjects mention, by id. */
  recordIdName?: Record<string, string>;
  /** The types of the fields that the subjects name. */
  sfEventFieldAndFieldType?: Record<string, string>;
  klorEventFieldAndFieldType?: Record<string, string>;
}

/** The reason why something couldn't be stored, in words for the technician. */
export interface EventFailure {
  error: string;
}

export interface NewEvent {
  type: "create";
  /** "Event", or the package's own object. */
  objectName: string;
  /** In server time, as records store it. */
  startDateTime: string;
  endDateTime: string;
  subject: string;
  description: string;
  /** The record that the event is for. */
  whatId?: string;
  /** The stored draft of the input, which the save deletes. */
  draft?: SavedDraft;
}

/** Says either where the event is stored, or why it isn't. */
export type NewEventAnswer =
  { recordId: string; objectName: string; error?: undefined } | (Partial<EventFailure> & { recordId?: undefined });

export interface EventProcess {
  process_unique_id: string;
  object_name: string;
}

export interface MobileSetting {
  setting_id: string;
  value: string | null;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXEVENTDELIVERY.GET_EVENT_DATA": { ask: object | undefined; answer: EventData };
    /**
     * Moves an event; the times are in server time, as records store them. `shown` is the event as the technician saw
     * it. The answer has an `error` only if this fails.
     */
    "DPXEVENTDELIVERY.UPDATE_EVENT_DATE": {
      ask: { recordId: string; startDate: string; endDate: string; shown?: EventRow };
      answer: Partial<EventFailure> | undefined;
    };
    /** Has an `error` only if this fails. */
    "DPXEVENTDELIVERY.DELETE_EVENT_DATA": { ask: { recordId: string }; answer: Partial<EventFailure> | undefined };
    "DPXEVENTDELIVERY.SAVE_NEW_EVENT": { ask: NewEvent; answer: NewEventAnswer };
    /** The objects whose events can be edited on a page. */
    "DPXEVENTDELIVERY.GET_EDITABLE_OBJECTS": { answer: string[] };
    /** The page on which new events are created, if there is one. */
    "DPXEVENTDELIVERY.GET_FIRST_EVENT_PROCESS": { answer: { data: EventProcess[] } | null };
    "DPXEVENTDELIVERY.GET_PRIORITY_COLORS": { answer: PriorityColors | undefined };
    "DPXEVENTDELIVERY.RETRIEVE_MOBILE_SETTINGS": { ask: { settingIds: string[] }; answer: MobileSetting[] | undefined };
  }
}
