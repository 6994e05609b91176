/*
 * Checks in a real browser that finishing the monitor leaves the spinner's endless animation idle,
 * which removing the element from the page would not do by itself.
 */
import { expect, it } from "vitest";
import type { Configuration } from "./client.ts";
import { MiniSplash } from "./mini-splash.ts";
import { LoadProgressMonitor } from "./progress.ts";

it("leaves nothing turning once the application has started", () => {
  const monitor = new LoadProgressMonitor();
  new MiniSplash(monitor, { "app-config": { "klor-enable-bootstrap-spinner": true } } as unknown as Configuration);
  const [turning] = document.querySelector(".spinner")!.getAnimations();
  expect(turning!.playState).toBe("running");

  monitor.finish();
  expect(turning!.playState).toBe("idle");
});
