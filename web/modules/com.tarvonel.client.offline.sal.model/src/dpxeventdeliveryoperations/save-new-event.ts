/*
 * Stores a new calendar event on the device and answers with its id, or with a sentence for the
 * technician if planning is closed or the save fails. The request is first turned into field
 * values for its kind of object, then written along with its draft, and the resulting insert is
 * logged last. A failure on the way ends in recover, whose error takes the place of the id.
 */
import { KLOR, packageName } from "#lib/utils";
import { type Answer, type Ask, Operation, type Waiting } from "#modules/com.tarvonel.client.mvc/src/api";
import { getUserInfo } from "../utils/colleagues.ts";
import { fieldsOf } from "../utils/data/fields/event-fields.ts";
import type { RecordData } from "../utils/data/writing/column-values.ts";
import { writeTyped } from "../utils/data/writing/write-together.ts";
import { isPlanningClosed } from "./event-times.ts";
import { logChange } from "./log-change.ts";
import { logger } from "./logger.ts";
import type { EventFailure, NewEvent, NewEventAnswer } from "./requests.ts";

type Name = "DPXEVENTDELIVERY.SAVE_NEW_EVENT";

/** Adds an event to the calendar of the technician who is signed in. */
export class SaveNewEvent extends Operation<Name> {
  /** Ignores requests of other types, which are for other operations. */
  override performAsync(request: Ask<Name>, waiting?: Waiting<Answer<Name>>): void {
    if (request.type === "create") super.performAsync(request, waiting);
  }

  protected override async perform(event: NewEvent): Promise<NewEventAnswer> {
    const { objectName } = event;
    if (await isPlanningClosed(objectName)) return { error: "Only the office can plan events." };
    const data = recordOf(event);
    // recordOf sets no Id, so the answer below relies on this write having put one on the same
    // data object. Reading data.Id any earlier would give undefined.
    const { insertRecords } = await writeTyped({ data, type: objectName }, event.draft);
    await logChange({ insertRecords });
    return { recordId: data.Id!, objectName };
  }

  protected override recover(reason: unknown): EventFailure {
    logger().error(`Cannot insert event record. ${reason}`);
    return { error: "The event could not be saved." };
  }
}

function recordOf({ objectName, subject, description, startDateTime, endDateTime, whatId }: NewEvent): RecordData {
  const { UserId, UserTechId } = getUserInfo();
  // The two kinds keep the subject in different fields: "Visit" becomes Subject on an "Event" but
  // Name on the package's object. Only the latter gets its technician and owner here.
  const own =
    objectName === "Event"
      ? { Subject: subject }
      : { Name: subject, [packageName("Technician__c")]: UserTechId, OwnerId: UserId };
  const shared = fieldsOf(objectName, {
    Description: description,
    StartDateTime: startDateTime,
    EndDateTime: endDateTime,
    WhatId: whatId,
  });
  return { ...own, ...shared };
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations").Class("SaveNewEvent", SaveNewEvent);
