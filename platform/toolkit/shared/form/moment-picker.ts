import { DatetimeUtil } from "#lib/datetimeutils";
import { userNow } from "#toolkit/calendar/days";
import type { Accessors, Defaults, PickerOptions } from "#toolkit/toolkit";
import { KLORPicker } from "./small-fields.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.datetimepicker": typeof MomentPicker;
  }
}

/** The settings that a field passes on to its picker. The pickers of tablets and phones each use some of them. */
export const PICKER_SETTINGS = [
  "minuteInterval",
  "yearFrom",
  "yearTo",
  "useTitles",
  "dateText",
  "dayText",
  "monthText",
  "yearText",
  "hourText",
  "minuteText",
  "ampmText",
] as const;

export interface MomentPickerOptions extends PickerOptions {
  /** A moment, or with `dateOnly` a day on the device's clock. */
  value?: Date | string | number;
  dateOnly?: boolean;
  /** Decides between 12 and 24 hours, and in which order a phone shows day, month and year. */
  format?: string;
  minuteInterval?: number;
  /** The first and the last year that can be chosen. */
  yearFrom?: number;
  yearTo?: number;
  /** On phones, where day, hour and minutes roll side by side: whether they have headings, and which. */
  useTitles?: boolean;
  dateText?: string;
  dayText?: string;
  monthText?: string;
  yearText?: string;
  hourText?: string;
  minuteText?: string;
  ampmText?: string;
  /** How many days before and after today can be rolled to. */
  rangeBefore?: number;
  rangeAfter?: number;
  /** Decides between 12 and 24 hours in place of the format. */
  useAmPm?: boolean;
}

/** A time as the slots of a phone's picker show it. */
export interface Slots {
  /** Midnight of the day. By default, it is today. */
  date?: Date | number | null;
  /** By default, it is nine in the morning. */
  hour?: number | null;
  minute?: number | null;
  ampm?: "AM" | "PM" | null;
}

/**
 * A picker for a date and time, or for a day, on the user's clock. Tablets and phones each have their own, under the same name
 * "klor.datetimepicker".
 */
export interface MomentPicker extends Accessors<Pick<MomentPickerOptions, "dateOnly" | "useAmPm">> {}
export abstract class MomentPicker extends KLORPicker<MomentPickerOptions> {
  static override readonly options: Defaults<MomentPicker> = {
    ...KLORPicker.options,
    dateOnly: false,
    format: undefined,
    useAmPm: undefined,
  };

  /** The value that the picker was given. */
  #moment: unknown;
  /** A date whose time on the device's clock is what the user's clock shows. */
  protected __local!: Date;

  protected override __takeMember(name: string, value: unknown): void {
    if (name !== "value") super.__takeMember(name, value);
  }

  getFormat(): string {
    return (this.readOption("format") as string | undefined) ?? DatetimeUtil.getDefaultDatetimeFormat();
  }

  /** Starts with a value. Without one, the picker starts with the current time, or with the user's current day. */
  protected __take(value: unknown): void {
    this.#moment = value || (this.getDateOnly() ? userNow() : new Date());
    this.__local = this.#toLocal(this.#moment);
  }

  #toLocal(value: unknown): Date {
    if (this.getDateOnly()) return DatetimeUtil.parseDateOnly(value as Date);
    const moment = DatetimeUtil.parseGMTDate(value as Date);
    const saved = DatetimeUtil.getFormattedUTCDatetime(moment, DatetimeUtil.getSaveFormat("datetime"));
    return DatetimeUtil.parseDate(DatetimeUtil.convertToTimezone(saved));
  }

  /** Whether the picker shows another time than it was given. */
  protected get __isMoved(): boolean {
    return this.__local.getTime() !== this.#toLocal(this.#moment).getTime();
  }

  /** Returns exactly the given moment if nothing was changed: when clocks go back in autumn, they show the same time twice. */
  override getValue(): Date {
    if (this.getDateOnly()) return new Date(this.__local);
    const given = DatetimeUtil.parseGMTDate(this.#moment as Date);
    return this.__isMoved ? DatetimeUtil.momentOf(this.__local, given) : given;
  }

  setValue(value?: Date | string | number | Slots | null): void {
    this.__take(isSlots(value) ? this.#momentIn(value) : value);
    this.__showTime();
  }

  #momentIn({ date, hour, minute, ampm }: Slots): Date {
    const hours = ampm ? ((hour ?? 9) % 12) + (ampm === "PM" ? 12 : 0) : (hour ?? 9);
    const shown = new Date(new Date(date ?? userNow()).setHours(hours, minute ?? 0, 0, 0));
    return this.getDateOnly() ? shown : DatetimeUtil.momentOf(shown);
  }

  protected get __is24Hours(): boolean {
    const useAmPm = this.getUseAmPm();
    return useAmPm === undefined ? DatetimeUtil.isFormat24HourTime(this.getFormat()) === 24 : !useAmPm;
  }

  /** Shows `__local` in all parts of the picker. */
  protected abstract __showTime(): void;
}

function isSlots(value: unknown): value is Slots {
  return value !== null && typeof value === "object" && !(value instanceof Date);
}
