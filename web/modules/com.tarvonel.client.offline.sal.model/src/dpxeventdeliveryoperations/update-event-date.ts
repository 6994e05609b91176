import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { getRecord } from "../utils/data/read-record.ts";
import { timesOf } from "./event-times.ts";
import { logChange } from "./log-change.ts";
import { logger } from "./logger.ts";
import type { EventFailure } from "./requests.ts";

type Move = Ask<"DPXEVENTDELIVERY.UPDATE_EVENT_DATE">;

/** Moves an event. One that took whole days has times from now on. */
export class UpdateEventDate extends Operation<"DPXEVENTDELIVERY.UPDATE_EVENT_DATE"> {
  protected override async perform({ recordId, startDate, endDate }: Move): Promise<undefined> {
    if (!recordId || !startDate || !endDate) {
      logger().error("Cannot update date on event record. Missing all required request data");
      return;
    }
    const record = await getRecord({ Id: recordId });
    const values = timesOf(record.getTableName()!, startDate, endDate);
    for (const [field, value] of Object.entries(values)) {
      if (record.getFieldDef(field)) record.setValue(field, value); // some orgs hide or lack the less important ones
    }
    const { isInsert, change } = await record.writeRecord();
    await logChange(change ? { [isInsert ? "insertRecords" : "updateRecords"]: [change] } : {});
  }

  protected override recover(reason: unknown, { recordId }: Move): EventFailure {
    logger().error(`Cannot update date on event record ${recordId}: ${reason}`);
    return { error: "The event could not be moved." };
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations").Class(
  "UpdateEventDate",
  UpdateEventDate,
);
