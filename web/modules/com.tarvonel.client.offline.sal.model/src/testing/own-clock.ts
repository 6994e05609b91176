import { passSeconds } from "#org/crm/times";

const OrdinaryDate = Date;
const MINUTE = 60_000;
/** By how many milliseconds the clocks of technicians are fast: one is right, and one is a whole day late. */
export const WRONG_CLOCKS = [0, 10 * MINUTE, -25 * MINUTE, 180 * MINUTE, -1500 * MINUTE];

/** Makes the clock of this process fast, each time by as many milliseconds as `ahead` returns. */
export function adjustClock(ahead: () => number): void {
  globalThis.Date = class extends OrdinaryDate {
    constructor(...given: unknown[]) {
      super(...((given.length > 0 ? given : [Date.now()]) as [number]));
    }

    static override now(): number {
      return OrdinaryDate.now() + ahead();
    }
  } as DateConstructor;
}

let deviceIsAhead = 0;

/** Sets by how many milliseconds the clock of the device at work is fast. That of the org, in the same process, stays right. */
export function setDeviceClock(ahead: number): void {
  if (ahead === deviceIsAhead) return;
  if (Date === OrdinaryDate) adjustClock(() => deviceIsAhead);
  passSeconds((deviceIsAhead - ahead) / 1000);
  deviceIsAhead = ahead;
}
