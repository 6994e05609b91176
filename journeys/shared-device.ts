import { afterAll, afterEach, beforeEach } from "vitest";
import { FilledDevice } from "./filled-device.ts";

/**
 * One device for all tests of a file, since a first sync takes longer than most of them. After a failed test nobody knows in which
 * state the device is, so the next test begins with a new one. `take` is called with each of them.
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
    if (task.result?.state === "fail") await throwAway();
  });
  afterAll(throwAway);
}
