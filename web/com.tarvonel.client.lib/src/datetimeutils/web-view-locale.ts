import { READING_MARKS } from "#lib/datetimeutils/formats";

type Options = Intl.DateTimeFormatOptions;
type Style = "long" | "short";

const MONTHS = Array.from({ length: 12 }, (_, month) => Date.UTC(2023, month, 5));
/** Starts with Sunday. */
const WEEKDAYS = Array.from({ length: 7 }, (_, day) => Date.UTC(2023, 0, 1 + day));

/** Month names, weekday names and formats of a language, taken from the web view; undefined if it doesn't know the language. */
export function localeOfWebView(language: string) {
  if (!isKnown(language)) return undefined;

  const partsOf = (date: number, options: Options) =>
    new Intl.DateTimeFormat(language, {
      ...options,
      calendar: "gregory",
      numberingSystem: "latn",
      timeZone: "UTC",
    }).formatToParts(date);
  const names = (dates: number[], part: "month" | "weekday", options: Options) =>
    dates.map((date) => partsOf(date, options).find(({ type }) => type === part)?.value ?? "");
  const format = (options: Options) => partsOf(MONTHS[0]!, options).map(tokenOf).join("").replace(READING_MARKS, "");

  /**
   * Many languages write a month's name differently after a day. If the short names are only numbers, the long ones are used.
   */
  const months = (style: Style): ReturnType<typeof monthNames> => {
    const alone = names(MONTHS, "month", { month: style });
    if (style === "short" && isNumber(alone[0]!)) return months("long");
    const afterDay = names(MONTHS, "month", { month: style, day: "numeric" });
    return monthNames(alone, isNumber(afterDay[0]!) ? alone : afterDay);
  };

  const weekdays = names(WEEKDAYS, "weekday", { weekday: "long" });
  /** Calendars have room for two letters, but in Arabic, Hebrew and Thai several days begin with the same two. */
  const beginAlike = new Set(weekdays.map((name) => name.slice(0, 2))).size < weekdays.length;

  return {
    name: language,
    months: months("long"),
    monthsShort: months("short"),
    weekdays,
    weekdaysShort: names(WEEKDAYS, "weekday", { weekday: "short" }),
    weekdaysMin: beginAlike ? names(WEEKDAYS, "weekday", { weekday: "narrow" }) : undefined,
    formats: {
      LT: format({ hour: "numeric", minute: "2-digit" }),
      L: format({ year: "numeric", month: "2-digit", day: "2-digit" }),
      LL: format({ year: "numeric", month: "long", day: "numeric" }),
    },
  };
}

interface WeekInfo {
  /** 1 for Monday to 7 for Sunday. */
  firstDay: number;
}

/** Older web views have only the property, newer ones the method. */
interface Region extends Intl.Locale {
  weekInfo?: WeekInfo;
  getWeekInfo?(): WeekInfo;
}

/** 0 means Sunday. Undefined for names that only some devices know, and in web views that are too old. */
export function firstDayOfWeek(name: string): number | undefined {
  try {
    const locale: Region = new Intl.Locale(name.replaceAll("_", "-"));
    const week = locale.getWeekInfo?.() ?? locale.weekInfo;
    return week && week.firstDay % 7;
  } catch {
    return undefined;
  }
}

function monthNames(alone: string[], afterDay: string[]) {
  const nameIn = (date: { month(): number }, wanted: string) => (/D/.test(wanted) ? afterDay : alone)[date.month()];
  return Object.assign(nameIn, { s: alone, f: afterDay }); // the library uses these lists to read dates
}

function isNumber(text: string): boolean {
  return /^\d+$/.test(text);
}

function isKnown(language: string): boolean {
  try {
    return Intl.DateTimeFormat.supportedLocalesOf(language).length > 0;
  } catch {
    return false; // not the name of a language
  }
}

/** The token of our formats for one part of the sample date, which is the fifth of January at midnight. */
function tokenOf({ type, value }: Intl.DateTimeFormatPart): string {
  switch (type) {
    case "year":
      return "YYYY";
    case "month":
      return isNumber(value) ? "MM" : "MMMM";
    case "day":
      return value.length === 1 ? "D" : "DD";
    case "hour":
      return value === "12" ? "h" : "H";
    case "minute":
      return "mm";
    case "dayPeriod":
      return "A";
    default:
      return /\p{L}/u.test(value) ? `[${value}]` : value;
  }
}
