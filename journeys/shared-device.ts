import { afterAll, afterEach, beforeEach } from "vitest";
import { FilledDevice } from "./filled-device.ts";

/**
 * Shares one device between all tests of a file, since a first sync takes longer than most of them. A failed test may leave the
 * device in any state, so the next test starts with a new one. `take` is called with each device.
 */
export function shareDevice(form: "tablet" | "phone" | "laptop", take: (filled: FilledDevice) => unknown): void {
  let filled: FilledDevice | undefined;
  const throwAway = async () => {
    const last = filled;
    filled = undefined;
    await last?.throwAway();
  };
  beforeEach(async () => {
    if (filled) return;
    filled = await FilledDevice.start(form);
    await take(filled);
  });
  afterEach(async ({ task }) => {
    if (task.result?.state !== "fail") return;
    const screen = await filled?.device.page.locator("body").ariaSnapshot().catch(String);
    for (const error of task.result.errors ?? []) error.message += `\nOn the screen:\n${screen}`;
    await throwAway();
  });
  afterAll(throwAway);
}
