/*
 * Looks for a work order's appointments in two tables with one query and turns the time found into
 * texts for the card. perform picks the row and shown formats it; no row, a row without a time and
 * a failure all end as false.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { packageName } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { allIdsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { VisitTime } from "../requests.ts";

type Question = Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT">;

/** Answers when the first appointment for the order begins, whether that is still to come or over. */
export class GetEvent extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT"> {
  protected override async perform({ workOrderId }: Question): Promise<VisitTime | false> {
    const [events, order, time, start] = ["KLOR_Event__c", "WhatId__c", "ActivityDateTime__c", "StartDateTime__c"].map(
      packageName,
    );
    // ORDER BY and LIMIT apply to the whole union, so one row comes back for both tables together.
    const query = `SELECT ActivityDateTime, StartDateTime FROM Event WHERE WhatId IN (?)
      UNION SELECT ${time}, ${start} FROM ${events} WHERE ${order} IN (?)
      ORDER BY StartDateTime LIMIT 1`;
    const ids = allIdsOf(workOrderId);
    // The ids are bound twice, once for each half of the union.
    const [event] = await execQuery<{ ActivityDateTime: string | null }>({ query, queryBinds: [ids, ids] });
    return event?.ActivityDateTime ? shown(event.ActivityDateTime) : false;
  }

  protected override recover(): false {
    return false;
  }
}

function shown(serverTime: string): VisitTime {
  // Converted before formatting, since near midnight the user's day can differ from the server's.
  const userTime = DatetimeUtil.convertToTimezone(serverTime);
  return {
    time: DatetimeUtil.getFormattedDatetime(userTime, DatetimeUtil.getDefaultTimeFormat()),
    date: DatetimeUtil.getFormattedDatetime(userTime, `ddd ${DatetimeUtil.getDefaultDateFormat()}`),
  };
}
