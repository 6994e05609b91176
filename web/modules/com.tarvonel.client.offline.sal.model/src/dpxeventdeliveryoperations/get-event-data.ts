/*
 * Collects the events, users and settings of the calendar in one answer. The reads run in three
 * rounds, since each needs ids or settings from the one before: first settings, events and users,
 * then field types, related records and conflicts, and finally the names of all records mentioned.
 * After that, each event is joined in memory with what was found for it.
 */
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { getUserInfo, type UserInfo } from "../utils/colleagues.ts";
import { packageEvent } from "../utils/data/fields/event-fields.ts";
import { readCalendarSettings } from "./calendar-settings.ts";
import { readEvents, type StoredEvent } from "./event-rows.ts";
import { withUserTimes } from "./event-times.ts";
import { logger } from "./logger.ts";
import {
  type ById,
  type RelatedRecord,
  readConflicts,
  readNames,
  readRelatedRecords,
  readRows,
} from "./related-records.ts";
import type { CalendarUser, EventData, EventRow, PriorityColors } from "./requests.ts";
import { readFieldTypes } from "./subject-fields.ts";

/**
 * Returns everything that the calendar shows. Fails if the events can't be read, so that this doesn't look like an
 * empty calendar.
 */
export class GetEventData extends Operation<"DPXEVENTDELIVERY.GET_EVENT_DATA"> {
  protected override async perform(): Promise<EventData> {
    const userinfo = getUserInfo();
    if (!userinfo["TimezoneOffset"]) logger().error("User Info: missing user timezone offset; Location TimeZone");
    const [settings, events, users] = await Promise.all([readCalendarSettings(), readEvents(), readUsers(userinfo)]);
    const relatedIds = idsIn(events, ["WhatId"]);
    const [sfEventFieldAndFieldType, klorEventFieldAndFieldType, related, conflicts] = await Promise.all([
      readFieldTypes("Event", settings.sfEventSubjectSetting),
      readFieldTypes(packageEvent(), settings.klorEventSubjetSetting),
      readRelatedRecords(relatedIds),
      readConflicts(relatedIds),
    ]);

    // Records without an account add nothing, as flatMap drops the empty list.
    const accountIds = relatedIds.flatMap((id) => related.get(id)?.account || []);
    // Both objects' field types are merged; if a field name occurs in both, the type from the
    // package's event counts.
    const types = Object.entries({ ...sfEventFieldAndFieldType, ...klorEventFieldAndFieldType });
    const mentioned = (wanted: string) => types.filter(([, type]) => type === wanted).map(([field]) => field);
    const mentionedIds = idsIn(events, mentioned("reference"));
    // Accounts are known only once the related records are read, so the names can't be fetched
    // earlier. The Set keeps an id that is both related and mentioned from being asked for twice.
    const names = await readNames([...new Set([...relatedIds, ...accountIds, ...mentionedIds])]);

    // Later spreads win, so the joined columns replace columns of the same name in the stored
    // event.
    const rows = events.map((event) => ({
      ...withUserTimes(event, mentioned("datetime")),
      ...relatedColumns(event, related.get(event.WhatId), names),
      ...priorityOf(related.get(event.WhatId), settings.colors),
      isRecordInConflict: conflicts.get(event.WhatId) ?? null,
    }));
    // Events that lack a start or an end after the conversion are left out.
    return {
      events: rows.filter(({ StartDateTime, EndDateTime }) => StartDateTime && EndDateTime),
      users,
      userinfo,
      settings,
      ...(mentionedIds.length > 0 && { recordIdName: namesById(mentionedIds, names) }),
      sfEventFieldAndFieldType,
      klorEventFieldAndFieldType,
    };
  }
}

type RelatedColumns = Pick<
  EventRow,
  "WO_Name" | "WO_SLA" | "WO_Street" | "WO_City" | "WO_State" | "WO_Country" | "WO_Zip" | "AccountName" | "RelatedName"
>;

/**
 * The query returns at most ten users, so the technician may not be among them and is then added
 * from the user info. Without a UserId, the list stays as read.
 */
async function readUsers({ UserId, UserName = "" }: UserInfo): Promise<CalendarUser[]> {
  const users = await readRows<CalendarUser>({ query: sql`SELECT * FROM User LIMIT 10` });
  if (!UserId || users.some(({ Id }) => Id === UserId)) return users;
  return [...users, { Id: UserId, FirstName: UserName, LastName: "" }];
}

/**
 * Collects the distinct, non-empty values of the given fields across all events.
 */
function idsIn(events: readonly StoredEvent[], fields: readonly string[]): string[] {
  const ids = events.flatMap((event) => fields.map((field) => event[field])).filter((id) => id);
  return [...new Set(ids)] as string[];
}

function relatedColumns(event: StoredEvent, related: RelatedRecord | undefined, names: ById<string>): RelatedColumns {
  // Null means that there is no related record, an empty text that the record lacks this value.
  const shown = (value?: string) => (related ? (value ?? "") : null);
  const relatedName = names.get(event.WhatId);
  return {
    WO_Name: shown(related?.name),
    [event.EventType === "Event" ? "WO_AccountId" : "AccountId"]: shown(related?.account),
    WO_SLA: shown(related?.serviceLevel),
    WO_Street: shown(related?.street),
    WO_City: shown(related?.city),
    WO_State: shown(related?.state),
    WO_Country: shown(related?.country),
    WO_Zip: shown(related?.zip),
    AccountName: names.get(related?.account) ?? null,
    ...(relatedName && relatedName !== event.Subject && { RelatedName: relatedName }),
  };
}

/**
 * An event without a related record has the priority "Other". A record without a priority gets
 * null, which matches no color, so it falls back to the color of "Other" while its Priority stays
 * null.
 */
function priorityOf(related: RelatedRecord | undefined, colors: PriorityColors): Pick<EventRow, "Priority" | "Color"> {
  const Priority = related ? (related.priority ?? null) : "Other";
  return { Priority, Color: colors[Priority as keyof PriorityColors] || colors.Other };
}

/**
 * Ids whose name wasn't found are left out.
 */
function namesById(ids: readonly string[], names: ById<string>): Record<string, string> {
  return Object.fromEntries(ids.flatMap((id) => (names.get(id) ? [[id, names.get(id)!]] : [])));
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations").Class("GetEventData", GetEventData);
