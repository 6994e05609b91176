const MINUTE = 60_000;
const QUARTER = 15 * MINUTE;
const DAY = 24 * 60 * MINUTE;

/** How the user's clock differs from UTC, in milliseconds, at a point in time. */
export interface TimeZone {
  offsetAt(time: number): number;
}

/** A clock that always differs by the same. */
export function fixedOffset(minutes: number): TimeZone {
  return { offsetAt: () => minutes * MINUTE };
}

/** A zone with its summer times. Asking the platform takes long: one question serves each day on which the clock isn't changed. */
export class NamedZone implements TimeZone {
  readonly #format: Intl.DateTimeFormat;
  readonly #offsets = new Map<number, number>();

  /** Throws a RangeError for a name that no zone has. */
  constructor(name: string) {
    this.#format = new Intl.DateTimeFormat("en-US", { timeZone: name, timeZoneName: "longOffset" });
  }

  offsetAt(time: number): number {
    const day = Math.floor(time / DAY) * DAY;
    const offset = this.#ask(day);
    if (offset === this.#ask(day + DAY)) return offset;
    return this.#ask(Math.floor(time / QUARTER) * QUARTER); // clocks are changed at a full quarter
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
 * UTC of what the user's clock shows: the first time that it does, or in an hour that comes twice the one in which the clock
 * is set as it was at `known`. A time that the clock skips is read as if it had not.
 */
export function fromClock(clock: number, zone: TimeZone, known?: number): number {
  const kept = known === undefined ? undefined : zone.offsetAt(known);
  if (kept !== undefined && zone.offsetAt(clock - kept) === kept) return clock - kept;
  const [before, after] = [zone.offsetAt(clock - DAY), zone.offsetAt(clock + DAY)];
  const isChanged = zone.offsetAt(clock - before) === after && zone.offsetAt(clock - after) === after;
  return clock - (isChanged ? after : before);
}

/** Minutes east of UTC of a text that ends with an offset such as "-07:30" or "0730"; 0 without one. */
export function parseOffset(text: string): number {
  const signed = /[-+]/.test(text) ? text : `+${text}`;
  const [, sign, hours, minutes] = /.*([-+])(\d\d):?(\d\d)/.exec(signed) ?? [];
  const offset = Number(hours ?? 0) * 60 + Number(minutes ?? 0);
  return sign === "-" ? -offset : offset;
}

/** "+05:30" for 330. */
export function formatOffset(minutes: number): string {
  const amount = Math.abs(minutes);
  const twoDigits = (number: number) => String(number).padStart(2, "0");
  return `${minutes < 0 ? "-" : "+"}${twoDigits(Math.floor(amount / 60))}:${twoDigits(amount % 60)}`;
}
