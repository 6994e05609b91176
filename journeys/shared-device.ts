import { afterAll, afterEach, beforeEach } from "vitest";
import { FilledDevice } from "./filled-device.ts";

/**
 * One device for all tests of a file, each of which leaves it at the home screen. Nobody knows where one that failed has left
 * it, so the next test begins with another device: `take` gets each of them.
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
