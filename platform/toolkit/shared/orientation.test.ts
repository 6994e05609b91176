/*
 * Checks that holdLandscape still resolves when the plugin calls neither callback; fake timers run
 * out its waiting time without a real delay.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { holdLandscape } from "./orientation.ts";

it("goes on although the device never says that it has turned its screen", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("KLORPlugin", { setOrientation: () => {} });
  onTestFinished(() => void vi.useRealTimers().unstubAllGlobals());
  const turned = holdLandscape();
  await vi.runAllTimersAsync();
  await expect(turned).resolves.toBeUndefined();
});
