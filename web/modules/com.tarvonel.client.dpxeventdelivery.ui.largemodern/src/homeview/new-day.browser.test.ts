/*
 * Checks with a false clock that a new day is told once, and only after a pause at the screen.
 */
import { afterEach, expect, it, vi } from "vitest";
import { onNewDay } from "./new-day.ts";

afterEach(() => vi.useRealTimers());

it("tells that a day has passed when nobody is at the screen, and once", () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 24, 23, 50) });
  const tell = vi.fn();
  const life = new AbortController();
  onNewDay(tell, life.signal);
  // Runs from 23:50 to 00:10 with a touch each minute, so the pause never reaches five minutes.
  for (let minute = 0; minute < 20; minute++) {
    window.dispatchEvent(new Event("pointerdown")); // works past midnight
    vi.advanceTimersByTime(60_000);
  }
  expect(tell).not.toHaveBeenCalled();
  vi.advanceTimersByTime(3 * 60 * 60_000);
  expect(tell.mock.calls.map(([yesterday]) => yesterday.getDate())).toEqual([24]);

  // The date remembered since the first call is the 25th.
  vi.setSystemTime(new Date(2026, 11, 26, 7)); // the tablet slept
  document.dispatchEvent(new Event("visibilitychange"));
  expect(tell.mock.calls.map(([yesterday]) => yesterday.getDate())).toEqual([24, 25]);
  life.abort();
  vi.advanceTimersByTime(24 * 60 * 60_000);
  expect(tell).toHaveBeenCalledTimes(2);
});
