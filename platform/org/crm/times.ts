/** A moment as records hold it: "2026-01-31T09:00:00.000+0000". As text it sorts by time. */
export type Moment = string;

/** Records are dated to the second. */
export function momentAt(milliseconds: number): Moment {
  return `${new Date(milliseconds).toISOString().slice(0, 19)}.000+0000`;
}

/** By how many milliseconds the org's clock is ahead of the machine's. */
let ahead = 0;

/** The org's clock, in milliseconds. */
export function clock(): number {
  return Date.now() + ahead;
}

export function now(): Moment {
  return momentAt(clock());
}

/** Moves the org's clock forward, so that tests needn't wait: changes within the same second can't be told apart. */
export function passSeconds(count = 1): void {
  ahead += count * 1000;
}

/** Reads a moment with its zone, or without one as GMT: "2026-01-31 09:00:00". */
export function readMoment(text: string): Moment | undefined {
  const withZone = /([Z+]|-\d\d:?\d\d)/.test(text.slice(19)) ? text : `${text.replace(" ", "T")}Z`;
  const milliseconds = Date.parse(withZone);
  return Number.isNaN(milliseconds) ? undefined : momentAt(milliseconds);
}

/** The moment as the sync service writes it: "2026-01-31 09:00:00" in GMT. */
export function syncTime(moment: Moment): string {
  return moment.slice(0, 19).replace("T", " ");
}
