import { vi } from "vitest";
import type { SyncStep } from "../sync-step.ts";

interface Moment {
  by: string;
  isMeant(...given: unknown[]): boolean;
  work(goOn: () => unknown): unknown;
}

/** What is still to come, by function. */
const moments = new Map<unknown, Moment[]>();

/**
 * Does something in place of a function, at the moment in which a step of this name next calls it. `goOn` is the call itself.
 * The test has to watch the function's file: `vi.mock(import("…"), { spy: true })`. Calls within that file go unnoticed.
 */
export function atNextCall<Given extends unknown[], Answer>(
  called: (step: SyncStep, ...given: Given) => Answer,
  by: string,
  work: (goOn: () => Answer) => Answer,
  isMeant: (...given: Given) => boolean = () => true,
): void {
  const watched = vi.mocked(called);
  const left = moments.get(called) ?? [];
  moments.set(called, left);
  left.push({ by, work, isMeant } as Moment);
  const inPlace = (step: SyncStep, ...given: Given): Answer => {
    const goOn = () => {
      watched.mockReset(); // to the function itself
      try {
        return called(step, ...given);
      } finally {
        if (left.length > 0) watched.mockImplementation(inPlace as never);
      }
    };
    const at = left.findIndex((moment) => moment.by === step.getName() && moment.isMeant(...given));
    return at < 0 ? goOn() : (left.splice(at, 1)[0]!.work(goOn) as Answer);
  };
  watched.mockImplementation(inPlace as never);
}
