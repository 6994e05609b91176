/** How dates, times and numbers are written where the technician works. */
export interface Region {
  locale: string;
  timeZone: string;
}

export type PatternLength = "short" | "long" | "full";
export type PatternSelector = "time" | "date" | "date and time";

/** The application uses this calendar and these digits, whatever is usual in the region. */
const OURS = { calendar: "gregory", numberingSystem: "latn" };

/** Every part has one digit, so that a pattern shows where it wants two. */
const SAMPLE = new Date(2001, 1, 5, 6, 7, 8);

/** A pattern in the usual letters, such as "M/d/yy, h:mm a". */
export function datePattern({ locale }: Region, length: PatternLength, selector: PatternSelector): string {
  const format = new Intl.DateTimeFormat(locale, {
    ...OURS,
    dateStyle: selector === "time" ? undefined : length,
    timeStyle: selector === "date" ? undefined : length,
  });
  const hour = format.resolvedOptions().hour12 ? "h" : "H";
  return format
    .formatToParts(SAMPLE)
    .map((part) => lettersOf(part, hour))
    .join("");
}

function lettersOf({ type, value }: Intl.DateTimeFormatPart, hour: string): string {
  switch (type) {
    case "year":
      return value.length === 2 ? "yy" : "yyyy";
    case "month":
      return /^\d+$/.test(value) ? "M".repeat(value.length) : "MMMM";
    case "day":
      return "d".repeat(value.length);
    case "weekday":
      return "EEEE";
    case "hour":
      return hour.repeat(value.length);
    case "minute":
      return "mm";
    case "second":
      return "ss";
    case "dayPeriod":
      return "a";
    case "timeZoneName":
      return "z";
    case "era":
      return "G";
    default:
      return /\p{L}/u.test(value) ? `'${value}'` : value.replace(/\s/g, " ");
  }
}

export function separators({ locale }: Region): { grouping: string; decimal: string } {
  const parts = new Intl.NumberFormat(locale, { ...OURS, minimumFractionDigits: 1 }).formatToParts(1_234_567);
  const textOf = (type: string) => parts.find((part) => part.type === type)?.value.replace(/\s/g, " ") ?? "";
  return { grouping: textOf("group"), decimal: textOf("decimal") };
}

/** How far the zone's clocks are ahead of UTC now, as "+05:30". A device without a time zone shows UTC. */
export function offsetOf({ timeZone }: Region, at = new Date()): string {
  if (timeZone === "Etc/Unknown") return "+00:00"; // the web view reports this name for it, but doesn't accept it
  const name = new Intl.DateTimeFormat("en", { timeZone, timeZoneName: "longOffset" })
    .formatToParts(at)
    .find(({ type }) => type === "timeZoneName")!.value;
  return name === "GMT" ? "+00:00" : name.slice("GMT".length);
}
