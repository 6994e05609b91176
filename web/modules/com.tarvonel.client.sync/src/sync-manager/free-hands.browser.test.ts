/*
 * Drags a mouse by dispatched events, under a faked clock, to see when untilHandsAreFree resolves.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { untilHandsAreFree } from "./free-hands.ts";

it("waits while the mouse drags, and no longer once it moves with a button up of whose release nobody has heard", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const mouse = (type: string, buttons: number) => dispatchEvent(new PointerEvent(type, { buttons }));
  const goOn = vi.fn();
  mouse("pointerdown", 2);
  void untilHandsAreFree().then(goOn);
  const hasGoneOn = [];
  for (const buttons of [2, 0]) {
    // Twenty moves take 2000 ms, longer than the 1000 ms held after a release plus 250 ms until
    // the next look.
    for (let move = 0; move < 20; move++) {
      mouse("pointermove", buttons);
      await vi.advanceTimersByTimeAsync(100);
    }
    hasGoneOn.push(goOn.mock.calls.length > 0);
  }
  expect(hasGoneOn).toEqual([false, true]);
});
