/** How many milliseconds a zone's clocks are ahead of GMT at that moment. */
export function offsetOf(zone: string, milliseconds: number): number {
  const parts = Object.fromEntries(
    formatFor(zone)
      .formatToParts(milliseconds)
      .map(({ type, value }) => [type, value]),
  );
  const { year, month, day, hour, minute, second } = parts;
  const local = Date.UTC(Number(year), Number(month) - 1, Number(day), Number(hour), Number(minute), Number(second));
  return local - Math.floor(milliseconds / 1000) * 1000;
}

/** The moment at which the clocks of a zone show this time: "2026-01-31T08:00:00". */
export function momentIn(zone: string, local: string): number {
  const asGmt = Date.parse(`${local}Z`);
  const guess = asGmt - offsetOf(zone, asGmt);
  return asGmt - offsetOf(zone, guess);
}

/** "2026-01-31T08:00:00" on the clocks of a zone. */
export function localTime(zone: string, milliseconds: number): string {
  return new Date(milliseconds + offsetOf(zone, milliseconds)).toISOString().slice(0, 19);
}

const formats = new Map<string, Intl.DateTimeFormat>();

function formatFor(timeZone: string): Intl.DateTimeFormat {
  const existing = formats.get(timeZone);
  if (existing) return existing;
  const parts = { year: "numeric", month: "numeric", day: "numeric", hour: "numeric", minute: "numeric" } as const;
  const format = new Intl.DateTimeFormat("en-US", { timeZone, ...parts, second: "numeric", hourCycle: "h23" });
  formats.set(timeZone, format);
  return format;
}
