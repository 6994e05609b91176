import { READING_MARKS } from "#lib/datetimeutils/formats";

type Options = Intl.DateTimeFormatOptions;
type Style = "long" | "short";

const MONTHS = Array.from({ length: 12 }, (_, month) => Date.UTC(2023, month, 5));
/** From Sunday on. */
const WEEKDAYS = Array.from({ length: 7 }, (_, day) => Date.UTC(2023, 0, 1 + day));

/** Month names, weekday names and formats of a language, as the web view knows them; nothing if it doesn't know it. */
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

  /** Many languages write a month otherwise when a day stands before it. Where short names are numbers, others take their place. */
  const months = (style: Style): ReturnType<typeof monthNames> => {
    const alone = names(MONTHS, "month", { month: style });
    if (style === "short" && isNumber(alone[0]!)) return months("long");
    const afterDay = names(MONTHS, "month", { month: style, day: "numeric" });
    return monthNames(alone, isNumber(afterDay[0]!) ? alone : afterDay);
  };

  const weekdays = names(WEEKDAYS, "weekday", { weekday: "long" });
  /** Calendars have room for two letters, with which all Arabic, Hebrew and Thai days begin alike. */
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

/** Older web views have the property, newer ones the method. */
interface Region extends Intl.Locale {
  weekInfo?: WeekInfo;
  getWeekInfo?(): WeekInfo;
}

/** From 0 for Sunday on. Nothing for names that only some devices have, and where the web view is too old to know. */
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
  return Object.assign(nameIn, { s: alone, f: afterDay }); // the library reads dates by these lists
}

function isNumber(text: string): boolean {
  return /^\d+$/.test(text);
}

function isKnown(language: string): boolean {
  try {
    return Intl.DateTimeFormat.supportedLocalesOf(language).length > 0;
  } catch {
    return false; // no name of a language
  }
}

/** What a part of the fifth of January at midnight stands for in a format. */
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
