import { KLORModel } from "#toolkit/shared/data";
import type { ModelField } from "#toolkit/toolkit";
import type { CalendarEventRecord } from "./event-record.ts";

/** Where an event stands on a calendar. */
export interface EventBar {
  /** The internal id of the event's record. */
  EventID: string;
  /** On days and weeks the time at which the event first takes part in a slot. */
  Date: Date;
  /** How many dates or slots in a row it covers. */
  BarLength: number;
  /** Its place among the bars of its date, from 0. On days and weeks, the part of the day's width on its left. */
  BarPosition: number;
  /** On days and weeks, which part of the day's width it takes. */
  BarWidth: number;
  Colour?: string;
  Record: CalendarEventRecord;
}

export class EventBarRecord extends KLORModel {
  static override readonly fields: readonly ModelField[] = [
    { name: "EventID", type: "string" },
    { name: "Date", type: "date" },
    { name: "BarLength", type: "int" },
    { name: "BarPosition", type: "number" },
    { name: "BarWidth", type: "number" },
    { name: "Colour", type: "string" },
    { name: "Record" },
  ];

  get bar(): EventBar {
    return this.data as unknown as EventBar;
  }
}
