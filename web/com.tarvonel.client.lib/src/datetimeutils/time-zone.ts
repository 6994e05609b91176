const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

/** How the user's clock differs from UTC, in milliseconds, at a point in time. */
export interface TimeZone {
  offsetAt(time: number): number;
}

/** A clock that always differs by the same. */
export function fixedOffset(minutes: number): TimeZone {
  return { offsetAt: () => minutes * MINUTE };
}

/** A zone with its summer times. Asking the platform takes long, so each day is asked for once. */
export class NamedZone implements TimeZone {
  readonly #format: Intl.DateTimeFormat;
  /** Days on which the clock isn't changed; on the others every time is asked for. */
  readonly #steadyDays = new Map<number, number | undefined>();

  /** Throws a RangeError for a name that no zone has. */
  constructor(name: string) {
    this.#format = new Intl.DateTimeFormat("en-US", { timeZone: name, timeZoneName: "longOffset" });
  }

  offsetAt(time: number): number {
    const day = Math.floor(time / DAY);
    if (!this.#steadyDays.has(day)) {
      const morning = this.#ask(day * DAY);
      this.#steadyDays.set(day, morning === this.#ask((day + 1) * DAY) ? morning : undefined);
    }
    return this.#steadyDays.get(day) ?? this.#ask(time);
  }

  #ask(time: number): number {
    const text = this.#format.format(time);
    return parseOffset(text.slice(text.indexOf("GMT"))) * MINUTE;
  }
}

/** UTC of what the user's clock shows. A time that the clock skips counts as the one after the change. */
export function fromClock(clock: number, zone: TimeZone): number {
  const guess = clock - zone.offsetAt(clock);
  return clock - zone.offsetAt(guess);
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
