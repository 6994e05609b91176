import { KLOR, withFallback } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { fieldsOf } from "../utils/data/fields/event-fields.ts";
import { getRecord } from "../utils/data/reading/read-record.ts";
import { noteOwnForm, notingDispute } from "../utils/data/writing/disputes.ts";
import { execQuery } from "../utils/query.ts";
import { isMovingClosed, timesOf } from "./event-times.ts";
import { logChange } from "./log-change.ts";
import { logger } from "./logger.ts";
import type { EventFailure } from "./requests.ts";

type Move = Ask<"DPXEVENTDELIVERY.UPDATE_EVENT_DATE">;

const FAILURE: EventFailure = { error: "The event could not be moved." };

/** Moves an event. If it was an all-day event, it becomes one with times. */
export class UpdateEventDate extends Operation<"DPXEVENTDELIVERY.UPDATE_EVENT_DATE"> {
  protected override async perform({ recordId, startDate, endDate, shown }: Move): Promise<EventFailure | undefined> {
    if (!recordId || !startDate || !endDate) {
      logger().error("Cannot update date on event record. Missing all required request data");
      return undefined;
    }
    const record = await withFallback(getRecord({ Id: recordId }), () => undefined);
    if (!record) {
      logger().error(`Cannot update date on event record. Record not found for: ${recordId}`);
      return FAILURE;
    }
    const objectName = record.getTableName()!;
    if (await isMovingClosed(objectName, recordId)) return { error: "Only the office can move this event." };
    const values = timesOf(objectName, startDate, endDate);
    for (const [field, value] of Object.entries(values)) {
      if (record.getFieldDef(field)) record.setValue(field, value); // some orgs hide or lack the less important ones
    }
    const ends = fieldsOf(objectName, { StartDateTime: startDate, EndDateTime: endDate });
    // a sync may have brought other times in the meantime: then the technician is asked which ones are right
    const overwriting = { Id: String(record.Id), objectName, values: ends as Record<string, string> };
    const queryArray = notingDispute({ ...overwriting, known: shown?.stored ?? {} });
    if (queryArray.length > 0) await execQuery({ queryArray });
    const { isInsert, change } = await record.writeRecord();
    // the next move may begin before the calendar shows this one
    noteOwnForm({ Id: record.Id, LastModifiedDate: record["LastModifiedDate"], ...ends });
    await logChange(change ? { [isInsert ? "insertRecords" : "updateRecords"]: [change] } : {});
    return undefined;
  }

  protected override recover(reason: unknown, { recordId }: Move): EventFailure {
    logger().error(`Cannot update date on event record ${recordId}: ${reason}`);
    return FAILURE;
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations").Class(
  "UpdateEventDate",
  UpdateEventDate,
);
