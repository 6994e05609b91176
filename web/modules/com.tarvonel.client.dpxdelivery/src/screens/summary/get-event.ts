import { DatetimeUtil } from "#lib/datetimeutils";
import { packageName } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { allIdsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { VisitTime } from "./requests.ts";

type Question = Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT">;

interface Appointment {
  ActivityDateTime: string | null;
  StartDateTime: string | null;
  ActivityDate: string | null;
  IsAllDayEvent: string | null;
}

/** Answers when the first appointment for the order begins, whether that is still to come or over. */
export class GetEvent extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT"> {
  protected override async perform({ workOrderId }: Question): Promise<VisitTime | false> {
    const columns = ["ActivityDateTime", "ActivityDate", "StartDateTime", "IsAllDayEvent"];
    const own = columns.map((column) => packageName(`${column}__c`));
    const query = `SELECT ${columns} FROM Event WHERE WhatId IN (?)
      UNION SELECT ${own} FROM ${packageName("KLOR_Event__c")} WHERE ${packageName("WhatId__c")} IN (?)
      ORDER BY StartDateTime LIMIT 1`;
    const ids = allIdsOf(workOrderId);
    const [event] = await execQuery<Appointment>({ query, queryBinds: [ids, ids] });
    const begin = event?.ActivityDateTime || event?.StartDateTime; // the server fills the first one
    return event && begin ? shown(begin, event) : false;
  }

  protected override recover(): false {
    return false;
  }
}

/** A whole day is the same day in every zone, and begins at no hour. */
function shown(begin: string, { IsAllDayEvent, ActivityDate }: Appointment): VisitTime {
  const dateFormat = `ddd ${DatetimeUtil.getDefaultDateFormat()}`;
  if (IsAllDayEvent === "true") {
    return { time: "", date: DatetimeUtil.getFormattedDatetime(ActivityDate || begin, dateFormat) };
  }
  const userTime = DatetimeUtil.convertToTimezone(begin);
  return {
    time: DatetimeUtil.getFormattedDatetime(userTime, DatetimeUtil.getDefaultTimeFormat()),
    date: DatetimeUtil.getFormattedDatetime(userTime, dateFormat),
  };
}
