import { Model, type ModelField } from "#toolkit/toolkit";

/** A day of a month, or half an hour of a day. */
export interface Cell {
  date: Date;
  today: boolean;
  unselectable: boolean;
  selected: boolean;
  prevMonth: boolean;
  nextMonth: boolean;
  weekend: boolean;
}

export class CalendarCellRecord extends Model {
  static override readonly fields: readonly ModelField[] = [
    { name: "date", type: "date" },
    ...["today", "unselectable", "selected", "prevMonth", "nextMonth", "weekend"].map((name) => ({
      name,
      type: "boolean",
    })),
    { name: "timeSlots" },
  ];
}
