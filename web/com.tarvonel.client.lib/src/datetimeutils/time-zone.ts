const MINUTE = 60_000;
const QUARTER = 15 * MINUTE;
const DAY = 24 * 60 * MINUTE;

/** How many milliseconds the user's clock is ahead of UTC at a moment. */
export interface TimeZone {
  offsetAt(time: number): number;
}

/** A zone with the same offset all year. */
export function fixedOffset(minutes: number): TimeZone {
  return { offsetAt: () => minutes * MINUTE };
}

/**
 * A zone with summer time. Asking the platform is slow, so each offset is remembered, and one answer serves a whole day unless
 * the clocks change on it.
 */
export class NamedZone implements TimeZone {
  readonly #format: Intl.DateTimeFormat;
  readonly #offsets = new Map<number, number>();

  /** Throws a RangeError if there is no zone of that name. */
  constructor(name: string) {
    this.#format = new Intl.DateTimeFormat("en-US", { timeZone: name, timeZoneName: "longOffset" });
  }

  offsetAt(time: number): number {
    const day = Math.floor(time / DAY) * DAY;
    const offset = this.#ask(day);
    if (offset === this.#ask(day + DAY)) return offset;
    return this.#ask(Math.floor(time / QUARTER) * QUARTER); // clocks only change at a full quarter of an hour
  }

  #ask(time: number): number {
    let offset = this.#offsets.get(time);
    if (offset === undefined) {
      const text = this.#format.format(time);
      offset = parseOffset(text.slice(text.indexOf("GMT"))) * MINUTE;
      this.#offsets.set(time, offset);
    }
    return offset;
  }
}

/**
 * Returns the moment in UTC at which the user's clock shows this time. When the clocks go back, one hour comes twice: then it
 * is the one with the same offset as `known`, or the first one. In an hour that the clocks skip, the old offset still counts.
 */
export function fromClock(clock: number, zone: TimeZone, known?: number): number {
  const kept = known === undefined ? undefined : zone.offsetAt(known);
  if (kept !== undefined && zone.offsetAt(clock - kept) === kept) return clock - kept;
  const [before, after] = [zone.offsetAt(clock - DAY), zone.offsetAt(clock + DAY)];
  const isChanged = zone.offsetAt(clock - before) === after && zone.offsetAt(clock - after) === after;
  return clock - (isChanged ? after : before);
}

/** Reads an offset such as "-07:30" or "0730" at the end of a text, as minutes east of UTC; 0 if there is none. */
export function parseOffset(text: string): number {
  const signed = /[-+]/.test(text) ? text : `+${text}`;
  const [, sign, hours, minutes] = /.*([-+])(\d\d):?(\d\d)?/.exec(signed) ?? [];
  const offset = Number(hours ?? 0) * 60 + Number(minutes ?? 0);
  return sign === "-" ? -offset : offset;
}

/** Writes 330 as "+05:30". */
export function formatOffset(minutes: number): string {
  const amount = Math.abs(minutes);
  const twoDigits = (number: number) => String(number).padStart(2, "0");
  return `${minutes < 0 ? "-" : "+"}${twoDigits(Math.floor(amount / 60))}:${twoDigits(amount % 60)}`;
}
