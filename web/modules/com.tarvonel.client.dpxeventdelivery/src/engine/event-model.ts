/*
 * Holds one calendar's latest answer in two forms: the raw rows, and row models wrapped around
 * them. DeliveryEngineImpl creates the model, gives it to its root as the data model and hands
 * each fresh answer to processData, which replaces both forms in one synchronous pass. The getters
 * then only read what is there, so before the first load the lists are empty and the name map is
 * undefined. Row models get this object as their parent, through which a user row finds the
 * current user info.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type {
  CalendarSettings,
  CalendarUser,
  EventData,
  EventRow,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";
import {
  DPXEventDetailModel,
  DPXEventTaskModel,
  DPXEventUserInfoModel,
  DPXEventUserModel,
  type TaskRow,
} from "./event-rows.ts";

/** The data that the calendar read last. Each load refills the same object. */
export class DPXEventModel extends BaseObject {
  /**
   * May include rows without a start or an end; __eventModels leaves those out.
   */
  __eventData: EventRow[] = [];
  __taskData: TaskRow[] = [];
  __userData: CalendarUser[] = [];
  __userInfo: UserInfo = {};
  __settings?: CalendarSettings;
  __recordIdName?: Record<string, string>;
  __sfEventFieldAndFieldType?: Record<string, string>;
  __klorEventFieldAndFieldType?: Record<string, string>;

  __eventModels: DPXEventDetailModel[] = [];
  __taskModels: DPXEventTaskModel[] = [];
  __userModels: DPXEventUserModel[] = [];
  /**
   * Starts from an empty row, so that getUserInfo has an object to return before the first load.
   */
  __userInfoModel = DPXEventUserInfoModel.create(this, {});

  constructor(readonly engine: DeliveryEngineImpl) {
    super();
  }

  /**
   * Nothing is merged with the load before: a list that the answer lacks becomes empty, and
   * missing settings or names become undefined.
   */
  processData(data: EventData & { tasks?: TaskRow[] }): void {
    this.__eventData = data.events ?? [];
    this.__taskData = data.tasks ?? [];
    this.__userData = data.users ?? [];
    this.__userInfo = data.userinfo ?? {};
    this.__settings = data.settings;
    this.__recordIdName = data.recordIdName;
    this.__sfEventFieldAndFieldType = data.sfEventFieldAndFieldType;
    this.__klorEventFieldAndFieldType = data.klorEventFieldAndFieldType;

    // lastingRows filters __eventData, so this must follow the assignments above. Models handed
    // out earlier keep their old rows; a screen has to fetch them again after a load.
    this.__eventModels = this.lastingRows.map((row) => DPXEventDetailModel.create(this, row));
    this.__taskModels = this.__taskData.map((row) => DPXEventTaskModel.create(this, row));
    this.__userModels = this.__userData.map((row) => DPXEventUserModel.create(this, row));
    this.__userInfoModel = DPXEventUserInfoModel.create(this, this.__userInfo);
  }

  /** The events that a calendar can show. */
  get lastingRows(): EventRow[] {
    // Null and empty times both fail this test. getCalendarData reads the same getter, so the
    // cards and the event models cover the same events.
    return this.__eventData.filter(({ StartDateTime, EndDateTime }) => StartDateTime && EndDateTime);
  }

  getEvents(): DPXEventDetailModel[] {
    return this.__eventModels;
  }

  getTasks(): DPXEventTaskModel[] {
    return this.__taskModels;
  }

  getUsers(): DPXEventUserModel[] {
    return this.__userModels;
  }

  getUserInfo(): DPXEventUserInfoModel {
    return this.__userInfoModel;
  }

  getEventById(eventId: string): DPXEventDetailModel | undefined {
    return this.__eventModels.find((event) => event.getId() === eventId);
  }

  getEventsByUser(userId: string): DPXEventDetailModel[] {
    return this.__eventModels.filter((event) => event.getOwnerId() === userId);
  }

  getTasksByEvent(eventId: string): DPXEventTaskModel[] {
    const event = this.getEventById(eventId);
    // A task has no event id, so the two are joined by the order: a task whose Work_Order__c is
    // "a0W1" belongs to each event whose WhatId is "a0W1". An unknown event gives an empty list.
    return event ? this.__taskModels.filter((task) => task.getRelatedId() === event.getWhatId()) : [];
  }

  getRecordIdName(): Record<string, string> | undefined {
    return this.__recordIdName;
  }

  getSFEventFieldAndFieldType(): Record<string, string> | undefined {
    return this.__sfEventFieldAndFieldType;
  }

  getKLOREventFieldAndFieldType(): Record<string, string> | undefined {
    return this.__klorEventFieldAndFieldType;
  }

  getSFEventSubjectSetting(): string | null | undefined {
    return this.__settings?.sfEventSubjectSetting;
  }

  getKLOREventSubjectSetting(): string | null | undefined {
    // The settings spell this key "Subjet", so it can't be changed here alone.
    return this.__settings?.klorEventSubjetSetting;
  }
}

KLOR.Package("com.tarvonel.client.dpxeventdelivery.engine").Class("DPXEventModel", DPXEventModel);
