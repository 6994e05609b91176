import { afterAll, afterEach, beforeEach } from "vitest";
import { FilledDevice } from "./filled-device.ts";

/**
 * One device for all tests of a file, since a first sync takes longer than most of them. Nobody knows where a failed test has
 * left it, so the next one begins with another: `take` gets each of them. A test that needs what another has done fails with it.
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
