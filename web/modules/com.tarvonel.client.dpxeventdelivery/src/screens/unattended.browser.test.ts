/*
 * Drives whileUnattended with fake time through touches, a long sleep and the abort of its signal.
 */
import { afterEach, expect, it, vi } from "vitest";
import { whileUnattended } from "./unattended.ts";

const MINUTE = 60_000;

afterEach(() => vi.useRealTimers());

it("tells while nobody is at the screen, and when a tablet wakes up", () => {
  vi.useFakeTimers();
  const tell = vi.fn();
  const life = new AbortController();
  whileUnattended(tell, life.signal);
  // Twice the pause of 15 minutes goes by, but the last touch is never more than a minute old.
  for (let minute = 0; minute < 30; minute++) {
    window.dispatchEvent(new Event("pointerdown"));
    vi.advanceTimersByTime(MINUTE);
  }
  expect(tell).not.toHaveBeenCalled();
  // Setting the clock fires no timers, so the first call comes from the visibility event alone;
  // two more minutes then make three.
  vi.setSystemTime(Date.now() + 480 * MINUTE); // timers stand still while the device sleeps
  document.dispatchEvent(new Event("visibilitychange"));
  expect(tell).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(2 * MINUTE);
  expect(tell).toHaveBeenCalledTimes(3);
  life.abort();
  vi.advanceTimersByTime(60 * MINUTE);
  expect(tell).toHaveBeenCalledTimes(3);
});
