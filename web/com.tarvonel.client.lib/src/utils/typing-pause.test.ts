/*
 * Types a letter every 100 ms on a fake clock, so the 500 ms pause never comes until typing stops.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { TypingPause } from "./typing-pause.ts";

it("ends after three seconds for somebody who never stops typing", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const pause = new TypingPause(500);
  const stored: number[] = [];
  for (let letter = 1; letter <= 70; letter++) {
    pause.wait(() => stored.push(letter));
    vi.advanceTimersByTime(100);
  }
  vi.advanceTimersByTime(1000);
  // Letter 30, typed at 2900 ms, gets only the remaining 100 ms. The count restarts with letters
  // 31 and 61.
  expect(stored).toEqual([30, 60, 70]);
});
