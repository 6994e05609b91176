/** Rows of the calendar's data, for screens that read them through methods rather than by column name. */
import { BaseObject } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type {
  CalendarUser,
  EventRow,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { DPXEventModel } from "./event-model.ts";

/**
 * Pairs a row with the model that holds it. The subclasses' getters are arrow functions in fields:
 * they read the row when called, and keep their object even when passed on as callbacks.
 */
class RowModel<Row> extends BaseObject {
  constructor(
    protected readonly parent: DPXEventModel,
    protected readonly row: Row,
  ) {
    super();
  }
}

export class DPXEventDetailModel extends RowModel<EventRow> {
  getId = () => this.row.Id;
  getSubject = () => this.row.Subject;
  getRelatedName = () => this.row.RelatedName;
  getDescription = () => this.row.Description;
  getStartDateTime = () => this.parseDateValue(this.row.StartDateTime);
  getEndDateTime = () => this.parseDateValue(this.row.EndDateTime);
  getColor = () => this.row.Color;
  /**
   * Only the exact text "conflict" counts here, while the cards built by getCalendarData take any
   * truthy value.
   */
  getConflict = () => this.row.isRecordInConflict === "conflict";
  getWhatId = () => this.row.WhatId;
  getOwnerId = () => this.row.OwnerId;

  /** A `Date` whose local time on the device is the time on the user's clock. */
  parseDateValue<Value>(value: Value): Value | Date {
    // Null, undefined and values that are already dates come back unchanged.
    return typeof value === "string" ? DatetimeUtil.parseDate(value) : value;
  }
}

/** Tasks come from screens only; the calendar's own data have none. */
export interface TaskRow {
  Id: string;
  Task_Description__c?: string;
  Task_Completed__c?: unknown;
  Work_Order__c?: string;
}

export class DPXEventTaskModel extends RowModel<TaskRow> {
  getId = () => this.row.Id;
  getSubject = () => this.row.Task_Description__c;
  getCompleted = () => this.row.Task_Completed__c;
  /**
   * The order's id, which getTasksByEvent compares with an event's WhatId.
   */
  getRelatedId = () => this.row.Work_Order__c;
}

export class DPXEventUserModel extends RowModel<CalendarUser> {
  getId = () => this.row.Id;
  /**
   * A null name becomes an empty string, because getFullName would otherwise write the word
   * "null".
   */
  getFirstName = () => this.row.FirstName || "";
  getLastName = () => this.row.LastName || "";
  /**
   * The space depends on the first name: "Ann" and "Lee" give "Ann Lee", while an empty first name
   * gives just "Lee".
   */
  getFullName = () => `${this.getFirstName() && `${this.getFirstName()} `}${this.getLastName()}`;
  /**
   * The user info must be looked up at call time: processData creates the user models before it
   * replaces __userInfoModel, so a comparison made on creation would use the previous load's user.
   */
  getIsSelf = () => this.getId() === this.parent.getUserInfo().getId();
  getIsActive = () => this.getIsSelf();
}

/**
 * Before the first load the row is empty, and each of these getters gives undefined.
 */
export class DPXEventUserInfoModel extends RowModel<UserInfo> {
  getId = () => this.row.UserId;
  getDateFormat = () => this.row["DateFormat"];
  getTimeFormat = () => this.row["TimeFormat"];
  getTimezoneOffset = () => this.row["TimezoneOffset"];
}

const engine = KLOR.Package("com.tarvonel.client.dpxeventdelivery.engine");
engine.Class("DPXEventDetailModel", DPXEventDetailModel);
engine.Class("DPXEventTaskModel", DPXEventTaskModel);
engine.Class("DPXEventUserModel", DPXEventUserModel);
engine.Class("DPXEventUserInfoModel", DPXEventUserInfoModel);
