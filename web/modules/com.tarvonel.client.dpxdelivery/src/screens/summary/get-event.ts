import { DatetimeUtil } from "#lib/datetimeutils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import {
  readEvents,
  type StoredEvent,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations/event-rows";
import type { VisitTime } from "./requests.ts";

type Question = Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT">;

type Appointment = StoredEvent & Record<"ActivityDateTime" | "StartDateTime" | "ActivityDate", string | null>;

/** Returns when the order's first appointment starts, even if it is over. */
export class GetEvent extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT"> {
  protected override async perform({ workOrderId = "" }: Question): Promise<VisitTime | false> {
    const events = (await readEvents(workOrderId)) as Appointment[];
    const startOf = (event: Appointment) => event.StartDateTime ?? "";
    const [event] = events.toSorted((one, other) => startOf(one).localeCompare(startOf(other)));
    const begin = event?.ActivityDateTime || event?.StartDateTime; // only the server fills `ActivityDateTime`
    return event ? this.convertDisplayDate(begin, event) : false;
  }

  /** Formats a start time. A whole-day event has the same date in every time zone, and no time of day. */
  convertDisplayDate(
    begin?: string | null,
    { IsAllDayEvent, ActivityDate }: Partial<Appointment> = {},
  ): VisitTime | false {
    if (!begin) return false;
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

  protected override recover(): false {
    return false;
  }
}
