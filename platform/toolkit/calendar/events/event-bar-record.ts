import { KLORModel } from "#toolkit/shared/data";
import type { ModelField } from "#toolkit/toolkit";
import type { CalendarEventRecord } from "./event-record.ts";

/** The place of an event on a calendar. */
export interface EventBar {
  /** The internal id of the event's record. */
  EventID: string;
  /** On days and weeks, the time of the first slot that the event touches. */
  Date: Date;
  /** The number of consecutive dates or slots that it covers. */
  BarLength: number;
  /**
   * Its position among the bars of its date, from 0. On days and weeks, its distance from the left edge, as a share of the
   * day's width.
   */
  BarPosition: number;
  /** On days and weeks, its share of the day's width. */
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

/** Other modules pass on the records of a store as they are. */
export function barOf(bar: EventBar | EventBarRecord): EventBar {
  return bar instanceof EventBarRecord ? bar.bar : bar;
}
