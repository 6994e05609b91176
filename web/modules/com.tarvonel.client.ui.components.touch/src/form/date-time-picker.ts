import { DatetimeUtil } from "#lib/datetimeutils";
import { translate } from "#toolkit/core/texts";
import { MomentPicker } from "#toolkit/shared/form/moment-picker";
import { MonthChoice } from "#toolkit/shared/form/month-choice";
import { type Defaults, define } from "#toolkit/toolkit";
import { PickerSlot } from "./picker-slot.ts";

/** One of the rolling slots: a day, an hour, the minutes. */
interface Part {
  title: string;
  /** The slot's share of the width. */
  flex: number;
  values: () => number[];
  textOf?: (value: number) => string;
  read: (time: Date) => number;
  write: (time: Date, value: number) => void;
  goFar?: () => void;
}

const THIS_YEAR = new Date().getFullYear();

/**
 * A picker for a date and time, or for a day, with rolling slots. A slot also contains the given value if it wouldn't offer it
 * otherwise, such as 10:07 among steps of five minutes, so that a time changes only if somebody changes it. Done fires "change"
 * (picker, date), unless nothing was changed.
 */
export class KLORDateTimePicker extends MomentPicker {
  static override readonly options: Defaults<KLORDateTimePicker> = { ...MomentPicker.options, layout: "hbox" };

  #slots: [Part, PickerSlot][] = [];
  #isEmpty = false;
  #given!: Date;
  /** The given day, or a day in the month that was chosen since. The slot offers the days around it. */
  #near!: Date;
  /** The day of the month that was given or chosen. It is kept while a shorter month rolls by. */
  #day = 1;
  /** The time of day that was given or chosen. It is kept while a day rolls by on which the clock skips it. */
  #time: [hours: number, minutes: number] = [0, 0];

  override initialize(): void {
    const parts = this.getDateOnly() ? this.#partsOfDay() : this.#partsOfMoment();
    this.#slots = parts.map((part) => [part, this.add<PickerSlot>(this.#createSlot(part))]);
    super.initialize();
    this.setValue(this.__settings.value);
    this.__floating.side = "bottom";
    this.on("show", this.#centerSlots, this, { own: true });
    const finish = ({ key, target }: KeyboardEvent) =>
      key === "Enter" && !(target as Element).matches("button") && this.onDoneButtonTap();
    this.innerElement.addEventListener("keydown", finish, { signal: this.__lifetime });
  }

  #centerSlots(): void {
    for (const [, slot] of this.#slots) slot.__center();
  }

  #createSlot({ title, flex, textOf = String, write, goFar }: Part): PickerSlot {
    const slot = PickerSlot.create({ title, hasTitle: this.__settings.useTitles, flex, textOf, goFar });
    slot.on("slotpick", (_slot, value: number) => {
      write(this.__local, value);
      this.__showTime(slot); // some months have fewer days, and one day has no hour from two to three
    });
    return slot;
  }

  /**
   * Without a value the picker starts with the exact minute. If it started with the last step of five minutes, work that has
   * just begun would end before its start.
   */
  protected override __take(value: unknown): void {
    super.__take(value);
    this.#isEmpty = !value;
    if (this.#isEmpty) this.__local.setSeconds(0, 0);
    this.#given = new Date(this.__local);
    this.#near = this.#given;
    this.#day = this.__local.getDate();
    // if the clocks skip midnight, the day begins at one o'clock
    const isMidnight = startOfDay(this.__local) === this.__local.getTime();
    this.#time = isMidnight ? [0, 0] : [this.__local.getHours(), this.__local.getMinutes()];
  }

  /** Shows the time in all slots but the one that is still rolling. */
  protected __showTime(moved?: PickerSlot): void {
    for (const [{ values, read }, slot] of this.#slots) if (slot !== moved) slot.__take(values(), read(this.__local));
  }

  override onDoneButtonTap(): void {
    if (this.#isEmpty || this.__isMoved) super.onDoneButtonTap();
    else this.hide();
  }

  #partsOfMoment(): Part[] {
    const { minuteInterval = 5, rangeBefore = 60, rangeAfter = 365, ampmText = "AM/PM" } = this.__settings;
    const { dateText, hourText, minuteText } = this.__settings;
    const date: Part = {
      title: dateText ?? translate("IPAD006_TAG231", "Date"),
      flex: 3,
      values: () =>
        withOwn(
          daysAround(new Date(), rangeBefore, rangeAfter),
          startOfDay(this.#near),
          daysAround(this.#near, 30, 30),
        ),
      textOf: (day) => DatetimeUtil.getFormattedDatetime(new Date(day), "LL"),
      read: startOfDay,
      write: (time, value) => {
        const day = new Date(value);
        this.#day = day.getDate();
        time.setFullYear(day.getFullYear(), day.getMonth(), this.#day);
        time.setHours(...this.#time);
      },
      goFar: () => MonthChoice.open(this.element, this.__local, (month) => this.#goTo(month)),
    };
    const hour: Part = {
      title: hourText ?? translate("IPAD006_TAG233", "Hour"),
      flex: 1,
      values: () => (this.__is24Hours ? range(0, 23) : range(1, 12)),
      read: (time) => (this.__is24Hours ? time.getHours() : time.getHours() % 12 || 12),
      write: (time, value) => this.#setHour(time, this.__is24Hours ? value : (value % 12) + 12 * halfOfDay(time)),
    };
    const minute: Part = {
      title: minuteText ?? translate("IPAD006_TAG234", "Minute"),
      flex: 1,
      values: () => withOwn(range(0, 59, minuteInterval), this.#given.getMinutes()),
      textOf: (value) => String(value).padStart(2, "0"),
      read: (time) => time.getMinutes(),
      write: (time, value) => this.#setHour(time, time.getHours(), value),
    };
    const half: Part = {
      title: ampmText,
      flex: 1,
      values: () => [0, 1],
      textOf: (value) => DatetimeUtil.getFormattedDatetime(new Date(2000, 0, 1, 12 * value), "A"),
      read: halfOfDay,
      write: (time, value) => this.#setHour(time, (time.getHours() % 12) + 12 * value),
    };
    return this.__is24Hours ? [date, hour, minute] : [date, hour, minute, half];
  }

  #goTo(month: Date): void {
    this.#moveToMonth(this.__local, month.getFullYear(), month.getMonth());
    this.__local.setHours(...this.#time);
    this.#near = new Date(this.__local);
    this.__showTime();
  }

  #setHour(time: Date, hours: number, minutes = time.getMinutes()): void {
    time.setHours(hours, minutes, 0, 0);
    this.#time = [time.getHours(), time.getMinutes()];
  }

  /** The slots of a day, in the order in which the user writes dates. */
  #partsOfDay(): Part[] {
    const { yearFrom = THIS_YEAR - 5, yearTo = THIS_YEAR + 5, dayText, monthText, yearText } = this.__settings;
    const day: Part = {
      title: dayText ?? translate("IPAD006_TAG232", "Day"),
      flex: 1,
      values: () => range(1, daysOfMonth(this.__local.getFullYear(), this.__local.getMonth())),
      read: (time) => time.getDate(),
      write: (time, value) => {
        this.#day = value;
        time.setDate(value);
      },
    };
    const month: Part = {
      title: monthText ?? translate("IPAD006_TAG235", "Month"),
      flex: 2,
      values: () => range(0, 11),
      textOf: (value) => DatetimeUtil.getFormattedDatetime(new Date(2000, value, 1), "MMMM"),
      read: (time) => time.getMonth(),
      write: (time, value) => this.#moveToMonth(time, time.getFullYear(), value),
    };
    const year: Part = {
      title: yearText ?? translate("IPAD006_TAG236", "Year"),
      flex: 1,
      values: () => withOwn(range(yearFrom, yearTo), this.#given.getFullYear()),
      read: (time) => time.getFullYear(),
      write: (time, value) => this.#moveToMonth(time, value, time.getMonth()),
    };
    const format = this.getFormat();
    const parts: [token: string, part: Part][] = [
      ["D", day],
      ["M", month],
      ["Y", year],
    ];
    return parts.sort(([one], [other]) => format.indexOf(one) - format.indexOf(other)).map(([, part]) => part);
  }

  /** January 31 and a month later is the last day of February, and another month later March 31. */
  #moveToMonth(time: Date, year: number, month: number): void {
    time.setFullYear(year, month, Math.min(this.#day, daysOfMonth(year, month)));
  }
}

function range(first: number, last: number, step = 1): number[] {
  return Array.from({ length: Math.floor((last - first) / step) + 1 }, (_, index) => first + index * step);
}

/** Adds a value that isn't in the list, together with its neighbours. */
function withOwn(values: number[], own: number, neighbours = [own]): number[] {
  return values.includes(own) ? values : [...new Set([...values, ...neighbours])].sort((one, other) => one - other);
}

function startOfDay(time: Date): number {
  return new Date(time).setHours(0, 0, 0, 0);
}

/** Returns midnights. They are computed from dates, since some days have 23 or 25 hours. */
function daysAround(time: Date, before: number, after: number): number[] {
  const [year, month, day] = [time.getFullYear(), time.getMonth(), time.getDate()];
  return range(-before, after).map((distance) => new Date(year, month, day + distance).getTime());
}

function halfOfDay(time: Date): number {
  return time.getHours() < 12 ? 0 : 1;
}

function daysOfMonth(year: number, month: number): number {
  return new Date(year, month + 1, 0).getDate();
}

define(
  "com.tarvonel.client.ui.components.touch.controls.form.KLORDateTimePicker",
  "klor.datetimepicker",
  KLORDateTimePicker,
);
