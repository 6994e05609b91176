/*
 * Checks, on a fake clock, that `findBy` rejects when its command stays silent.
 */
import { expect, test, vi } from "vitest";
import { EventBus, findBy } from "./event-bus.ts";

test("a search command that never answers doesn't keep the screen blocked", async () => {
  vi.useFakeTimers();
  EventBus.getInstance().bind("ASTERWELL.FIND_SILENTLY", () => {});
  // Attached before the clock moves, since the rejection would otherwise go unhandled.
  const found = expect(findBy("FIND_SILENTLY", { text: "pump" })).rejects.toThrow("never said");
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  await found;
  vi.useRealTimers();
});
