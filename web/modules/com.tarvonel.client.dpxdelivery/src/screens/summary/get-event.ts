import { DatetimeUtil } from "#lib/datetimeutils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import {
  readEvents,
  type StoredEvent,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations/event-rows";
import type { VisitTime } from "./requests.ts";

type Question = Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT">;

type Appointment = StoredEvent & Record<"ActivityDateTime" | "StartDateTime" | "ActivityDate", string | null>;

/** Answers when the first appointment for the order begins, whether that is still to come or over. */
export class GetEvent extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT"> {
  protected override async perform({ workOrderId = "" }: Question): Promise<VisitTime | false> {
    const events = (await readEvents(workOrderId)) as Appointment[];
    const startOf = (event: Appointment) => event.StartDateTime ?? "";
    const [event] = events.toSorted((one, other) => startOf(one).localeCompare(startOf(other)));
    const begin = event?.ActivityDateTime || event?.StartDateTime; // the server fills the first one
    return event ? this.convertDisplayDate(begin, event) : false;
  }

  /** How a moment reads. A whole day is the same day in every zone, and begins at no hour. */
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
