import type { Dayjs } from "dayjs";
import { BaseObject } from "#lib/api/object";
import { readDisplayedTime, readTypedTime } from "#lib/datetimeutils/displayed-time";
import { Duration } from "#lib/datetimeutils/duration";
import {
  convertDevicePattern,
  convertFormat,
  isTwelveHourFormat,
  readStatedTime,
  SAVED_DATE,
  SAVED_DATETIME,
} from "#lib/datetimeutils/formats";
import { changeTexts, dayjs, findLocale, type LocaleTexts, setWeekStart } from "#lib/datetimeutils/locales";
import {
  fixedOffset,
  formatOffset,
  fromClock,
  NamedZone,
  parseOffset,
  type TimeZone,
} from "#lib/datetimeutils/time-zone";
import { KLOR } from "#lib/utils";

/** A date, or a text in storage form or ISO 8601. */
export type DateValue = string | number | Date | Dayjs | null | undefined;

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const MACRO_DAYS: Record<string, number> = { yesterday: -1, today: 0, tomorrow: 1 };
/** People type times by either clock, whichever one their device shows. */
const EITHER_CLOCK = ["HH:mm", "h:mm A"];
const UNITS = ["years", "months", "days", "hours", "minutes", "seconds"] as const;

/**
 * The only class that knows how the technician writes dates, and which time zone they live in. It converts the times of
 * records, which are in UTC, to the user's time and back.
 *
 * Inside this class, a clock's time is the number of milliseconds at which a clock in UTC would show the same. So days can be
 * counted without regard to summer time.
 */
export class DatetimeUtil extends BaseObject {
  /** Minutes east of UTC, as last set. */
  static _timeZone = -new Date().getTimezoneOffset();
  /** The name of the user's zone, or empty when only its offset is known. */
  static _timeZoneStr = "";

  static #zone: TimeZone = fixedOffset(DatetimeUtil._timeZone);
  static #locale = "en";
  static #dateFormat = SAVED_DATE;
  static #timeFormat = "HH:mm";
  static #longDateFormat = "LL";
  static #amPm?: [am: string, pm: string];

  /** Chooses the locale, if there is one of that name, and changes some of its texts. */
  static setLocale(locale?: string | LocaleTexts, texts?: LocaleTexts): void {
    const changes = typeof locale === "string" ? texts : (texts ?? locale);
    if (typeof locale === "string") DatetimeUtil.#chooseLocale(locale);
    if (DatetimeUtil.#amPm) DatetimeUtil.setAmPmText(...DatetimeUtil.#amPm);
    if (changes) changeTexts(DatetimeUtil.#locale, changes);
  }

  static #chooseLocale(name: string): void {
    const found = findLocale(name);
    if (!found) return;
    setWeekStart(found, name);
    DatetimeUtil.#locale = found;
  }

  static getLocale(): string {
    return DatetimeUtil.#locale;
  }

  /** Sets the user's own words for morning and afternoon, which apply in every locale. */
  static setAmPmText(am: string, pm: string): void {
    DatetimeUtil.#amPm = [am, pm];
    changeTexts(DatetimeUtil.#locale, { meridiem: (hour: number) => (hour < 12 ? am : pm) });
  }

  static setDateFormat(format?: string | null): void {
    if (format) DatetimeUtil.#dateFormat = format;
  }

  static setTimeFormat(format?: string | null): void {
    if (format) DatetimeUtil.#timeFormat = format;
  }

  static setLongDateFormat(format?: string | null): void {
    if (format) DatetimeUtil.#longDateFormat = format;
  }

  static getDefaultDateFormat(): string {
    return DatetimeUtil.#dateFormat;
  }

  static getDefaultTimeFormat(): string {
    return DatetimeUtil.#timeFormat;
  }

  static getDefaultLongDateFormat(): string {
    return DatetimeUtil.#longDateFormat;
  }

  static getDefaultDatetimeFormat(): string {
    return `${DatetimeUtil.#dateFormat} ${DatetimeUtil.#timeFormat}`;
  }

  /** The user's format for a field of this kind. */
  static getDisplayDatetimeFormat(kind?: string | null): string {
    return isDateOnly(kind) ? DatetimeUtil.#dateFormat : DatetimeUtil.getDefaultDatetimeFormat();
  }

  /** The format in which a field of this kind is stored. */
  static getSaveFormat(kind?: string | null): string {
    return isDateOnly(kind) ? SAVED_DATE : SAVED_DATETIME;
  }

  static isFormat24HourTime(format?: string | null): 12 | 24 {
    return isTwelveHourFormat(format ?? "") ? 12 : 24;
  }

  static setTimezoneOffset(offset: number | string): void {
    DatetimeUtil._timeZone = minutesOf(offset);
    DatetimeUtil._timeZoneStr = "";
    DatetimeUtil.#zone = fixedOffset(DatetimeUtil._timeZone);
  }

  static setTimezone(name: string): void {
    try {
      DatetimeUtil.#zone = new NamedZone(name);
      DatetimeUtil._timeZoneStr = name;
    } catch {
      KLOR.getLoggingService().getLogger().warning(`There is no time zone ${name}; its offset is used instead`);
      DatetimeUtil.setTimezoneOffset(DatetimeUtil._timeZone);
    }
  }

  static getTimezoneOffset(): number {
    return DatetimeUtil._timeZone;
  }

  static getTimezone(): string {
    return DatetimeUtil._timeZoneStr;
  }

  static getLocalUTCOffsetString(): string {
    return formatOffset(-new Date().getTimezoneOffset());
  }

  static parseOffsetString(text: string): number {
    return parseOffset(text);
  }

  /** Converts a text from server time to the user's time, or back. The offset is only used if the user's zone has no name. */
  static convertToTimezone(date: string, offset?: number | string | null, toServer = false): string {
    const stated = readStatedTime(date);
    if (!stated) return "";
    const isGiven = offset !== undefined && offset !== null && !DatetimeUtil._timeZoneStr;
    const zone = isGiven ? fixedOffset(minutesOf(offset)) : DatetimeUtil.#zone;
    const time = stated.clock - (stated.offset ?? 0);
    return saved(toServer ? fromClock(time, zone) : time + zone.offsetAt(time));
  }

  /** Writes a value's time as it is stated, whatever its zone. The time of a date is read on the device's clock. */
  static getFormattedDatetime(value: DateValue, format?: string | null): string {
    return DatetimeUtil.#write(DatetimeUtil.#clockOf(value), format);
  }

  /** Writes a value's time in UTC. A text without a zone is in server time already. */
  static getFormattedUTCDatetime(value: DateValue, format?: string | null): string {
    return DatetimeUtil.#write(DatetimeUtil.#timeOf(value), format);
  }

  static dateObjFormatter(date: DateValue, dateOnly = false): string {
    console.warn(
      "DatetimeUtils.dateObjFormatter is deprecated! Please use getFormattedDatetime in combination with getSaveFormat instead",
    );
    return DatetimeUtil.getFormattedDatetime(date, dateOnly ? SAVED_DATE : SAVED_DATETIME);
  }

  /** Returns the server time for a date that shows the user's time. A text is in server time already. */
  static convertDatetimeForSave(value: DateValue): string {
    if (typeof value === "string") return DatetimeUtil.getFormattedUTCDatetime(value, SAVED_DATETIME);
    const clock = DatetimeUtil.#clockOf(value);
    return Number.isNaN(clock) ? "" : saved(fromClock(clock, DatetimeUtil.#zone));
  }

  static getCurrentDatetime(format?: string | null): string {
    return DatetimeUtil.#write(DatetimeUtil.#userClock(), format);
  }

  static getCurrentDatetimeGMT(format?: string | null): string {
    return DatetimeUtil.#write(Date.now(), format || SAVED_DATETIME);
  }

  /** The current time in UTC, ready to be stored. */
  static getTimestampWithSaveFormat(): string {
    return DatetimeUtil.getCurrentDatetimeGMT();
  }

  /** The meaning of "Now", "Today", "Yesterday" or "Tomorrow". The days are the user's and begin at 00:00; "Now" is in UTC. */
  static macroDrivenDatetime(
    macro: string | null | undefined,
    dateFormat?: string | null,
    timeFormat?: string | null,
    displayMode?: string | null,
    sample?: string | null,
  ): string {
    const name = macro?.toLowerCase() ?? "";
    const days = MACRO_DAYS[name];
    let clock = name === "now" ? Date.now() : DatetimeUtil.#userClock();
    if (days !== undefined) clock = (Math.floor(clock / DAY) + days) * DAY;

    const date = dateFormat || DatetimeUtil.#dateFormat;
    const isDate = displayMode ? displayMode === "date" : Boolean(sample) && sample!.length <= 12;
    return DatetimeUtil.#write(clock, isDate ? date : `${date} ${timeFormat || DatetimeUtil.#timeFormat}`);
  }

  /** Returns a date that shows the text's time on the device's clock. */
  static parseDate(text: DateValue): Date {
    return deviceDate(DatetimeUtil.#clockOf(text));
  }

  /** Returns the moment that a text in UTC means. */
  static parseGMTDate(value: DateValue): Date {
    return new Date(DatetimeUtil.#timeOf(value));
  }

  /**
   * Returns the moment at which the user's clock shows a time. When the clocks go back, one hour comes twice: then `known`
   * decides which one is meant.
   */
  static momentOf(shown: DateValue, known?: Date): Date {
    return new Date(fromClock(DatetimeUtil.#clockOf(shown), DatetimeUtil.#zone, known?.getTime()));
  }

  /**
   * Reads what somebody types: a date and time by the format, a day alone (which begins at midnight), or a time alone (on the
   * day of `known`, or today). Returns it in storage form, or an empty text if it is none of these. A year may have two digits;
   * the last two digits of the year of `known` mean that year.
   */
  static readTyped(text: string, format: string, known?: Date): string {
    const hasTime = format.includes(DatetimeUtil.#timeFormat);
    const withTimes = hasTime ? EITHER_CLOCK.map((time) => format.replace(DatetimeUtil.#timeFormat, () => time)) : [];
    const formats = [format, DatetimeUtil.#dateFormat, ...withTimes];
    const whole = readTypedTime(text, formats, DatetimeUtil.#locale, known?.getFullYear());
    const clock = Number.isNaN(whole) && hasTime ? DatetimeUtil.#onDay(DatetimeUtil.#timeOfDayIn(text), known) : whole;
    return Number.isNaN(clock) ? "" : saved(clock);
  }

  /** Reads a time of day that somebody types by either clock, and returns it as "14:30", or else an empty text. */
  static readTimeOfDay(text: string): string {
    const time = DatetimeUtil.#timeOfDayIn(text);
    return Number.isNaN(time) ? "" : saved(time).slice(11, 16);
  }

  static #timeOfDayIn(text: string): number {
    if (!/\d\d\D*$/.test(text)) return Number.NaN; // 7.5 is a day in May, even where times are written with a point
    return readDisplayedTime(text, [DatetimeUtil.#timeFormat, ...EITHER_CLOCK], DatetimeUtil.#locale) % DAY;
  }

  static #onDay(time: number, moment = new Date()): number {
    const clock = moment.getTime() + DatetimeUtil.#zone.offsetAt(moment.getTime());
    return Math.floor(clock / DAY) * DAY + time;
  }

  /** The start of the day on the device's clock, so that the date is the same wherever the technician is. */
  static parseDateOnly(value: DateValue, format?: string | null): Date {
    const isForeign = typeof value === "string" && format && format !== SAVED_DATE;
    const clock = isForeign ? readDisplayedTime(value, [format], DatetimeUtil.#locale) : DatetimeUtil.#clockOf(value);
    return deviceDate(Math.floor(clock / DAY) * DAY);
  }

  static isValidDate(value: unknown): value is Date {
    return value instanceof Date && !Number.isNaN(value.getTime());
  }

  /** Whether two values are on the same day. */
  static isSame(first: DateValue, second: DateValue): boolean {
    return Math.floor(DatetimeUtil.#clockOf(first) / DAY) === Math.floor(DatetimeUtil.#clockOf(second) / DAY);
  }

  /** Adds an amount to a time. A text that isn't a time is returned unchanged. */
  static manipulateDatetime(datetime: string, unit: string, amount: number): string {
    const clock = DatetimeUtil.#clockOf(datetime);
    if (Number.isNaN(clock)) return datetime;
    const known = UNITS.find((each) => each === unit);
    return known ? dayjs.utc(clock).add(amount, known).format(SAVED_DATETIME) : saved(clock);
  }

  static getDurationBetween(start: DateValue, end: DateValue): Duration {
    return new Duration(DatetimeUtil.#clockOf(end) - DatetimeUtil.#clockOf(start));
  }

  /** Writes "Today, 14:30" for a time less than `timespan` days away, otherwise the plain date and time. */
  static humanizeRelativeDate(datetime: DateValue, timespan?: number | null): string {
    const span = timespan ?? 7;
    if (span > 7) throw new Error("DatetimeUtils.humanizeRelativeDate: timespan for humanized dates too long");
    const clock = DatetimeUtil.#clockOf(datetime);
    const today = Math.floor(DatetimeUtil.#userClock() / DAY);
    const daysAgo = Math.trunc((today * DAY - clock) / DAY);
    if (Number.isNaN(clock) || daysAgo >= span || daysAgo < -span) return DatetimeUtil.getFormattedDatetime(datetime);
    const daysAhead = Math.floor(clock / DAY) - today;
    if (Math.abs(daysAhead) >= 7) return DatetimeUtil.#write(clock, "L"); // a weekday alone would mean a nearer day
    const time = DatetimeUtil.#write(clock, DatetimeUtil.#timeFormat);
    return `${DatetimeUtil.#nameOfDay(clock, daysAhead)}, ${time}`;
  }

  static convertFormatToFormat(format: string | null | undefined, tokens: Record<string, string>): string {
    return convertFormat(format ?? "", tokens);
  }

  static convertFormatToJSFormat(pattern?: string | null): string {
    return convertDevicePattern(pattern ?? "");
  }

  /** Returns the format unchanged, since the screen toolkit understands our formats. */
  static convertFormatForExt(format: string): string {
    return format;
  }

  static #nameOfDay(clock: number, daysAhead: number): string {
    if (Math.abs(daysAhead) > 1) return DatetimeUtil.#write(clock, "dddd");
    const words = new Intl.RelativeTimeFormat(DatetimeUtil.#locale, { numeric: "auto" }).format(daysAhead, "day");
    return KLOR.string.capitalize(words);
  }

  static #userClock(): number {
    const now = Date.now();
    return now + DatetimeUtil.#zone.offsetAt(now);
  }

  static #write(clock: number, format?: string | null): string {
    if (Number.isNaN(clock)) return "";
    return format === SAVED_DATETIME
      ? saved(clock)
      : dayjs(clock, { utc: true, locale: DatetimeUtil.#locale }).format(
          format || DatetimeUtil.getDefaultDatetimeFormat(),
        );
  }

  /** The time that the value states, on a clock in its own zone. */
  static #clockOf(value: DateValue): number {
    if (typeof value === "string") return readStatedTime(value)?.clock ?? DatetimeUtil.#readDisplayed(value);
    if (dayjs.isDayjs(value)) return value.valueOf() + value.utcOffset() * MINUTE;
    if (value === null || value === undefined) return Number.NaN;
    const date = new Date(value);
    return date.getTime() - date.getTimezoneOffset() * MINUTE;
  }

  static #timeOf(value: DateValue): number {
    if (typeof value !== "string") return value === null || value === undefined ? Number.NaN : value.valueOf();
    const stated = readStatedTime(value);
    return stated ? stated.clock - (stated.offset ?? 0) : DatetimeUtil.#readDisplayed(value);
  }

  static #readDisplayed(text: string): number {
    return readDisplayedTime(
      text,
      [DatetimeUtil.getDefaultDatetimeFormat(), DatetimeUtil.#dateFormat],
      DatetimeUtil.#locale,
    );
  }
}

function isDateOnly(kind?: string | null): boolean {
  return /^date(only)?$/i.test(kind ?? "");
}

function minutesOf(offset: number | string): number {
  return typeof offset === "number" ? offset || 0 : parseOffset(offset);
}

/** Writes a time in storage form. This is by far the most frequent form, so it avoids the slower library. */
function saved(clock: number): string {
  return new Date(clock).toISOString().slice(0, 19).replace("T", " ");
}

function deviceDate(clock: number): Date {
  const shown = new Date(clock);
  return new Date(
    shown.getUTCFullYear(),
    shown.getUTCMonth(),
    shown.getUTCDate(),
    shown.getUTCHours(),
    shown.getUTCMinutes(),
    shown.getUTCSeconds(),
    shown.getUTCMilliseconds(),
  );
}

KLOR.Package("com.tarvonel.client.lib.datetimeutils").Class("DatetimeUtil", DatetimeUtil);
