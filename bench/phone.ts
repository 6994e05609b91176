import type { Page } from "playwright-core";
import type { RecordHome } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/home";
import type { Measurement } from "./bench.ts";
import { onPhone } from "./device.ts";
import { median } from "./median.ts";

/** How much slower than this machine a cheap phone is. */
const SLOWDOWN = 4;

/**
 * Opens a work order on a phone, compared with the time that its widgets take to draw the same data from memory. The rest is the way
 * to the database, and the change of screens.
 */
export function measurePhone(): Promise<Measurement[]> {
  return onPhone(async (page) => {
    const browser = await page.context().newCDPSession(page);
    await browser.send("Emulation.setCPUThrottlingRate", { rate: SLOWDOWN });
    const ratio = await median(9, () => measureOpening(page));
    return [{ name: "work order on a cheap phone from the tap to its drawn page", ratio, goal: 2.7 }];
  });
}

async function measureOpening(page: Page): Promise<number> {
  const opening = page.evaluate(timeOpening);
  await page.locator(".event-bar").filter({ hasText: "Northfield Dairy" }).first().tap();
  const opened = await opening;
  await page.waitForTimeout(1500); // let the page finish what else it loads
  const drawn = await page.evaluate(timeDrawing);
  await page.waitForTimeout(500);
  return opened / drawn;
}

/** Measures from the moment when the finger leaves the screen. */
async function timeOpening(): Promise<number> {
  const console = KLOR.getCurrentApplication() as unknown as { getCurrentView(): RecordHome };
  const before = console.getCurrentView();
  const start = await new Promise<number>((tapped) => {
    addEventListener("pointerup", () => tapped(performance.now()), { capture: true, once: true });
  });
  const nextFrame = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  while (console.getCurrentView() === before || console.getCurrentView().isApplicationBlocked()) await nextFrame();
  return performance.now() - start;
}

/** Draws the same screen again, from data in memory. */
async function timeDrawing(): Promise<number> {
  const console = KLOR.getCurrentApplication() as unknown as { getCurrentView(): RecordHome };
  const view = console.getCurrentView();
  const start = performance.now();
  const copy = view.console.createView("home") as RecordHome;
  view.parent!.add(copy);
  view.hide();
  copy.show();
  copy.setOptions(view.getOptions());
  copy.__ready();
  copy.onDataUpdated({ data: view.dataModel } as Parameters<RecordHome["onDataUpdated"]>[0]);
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  const time = performance.now() - start;
  copy.destroy();
  KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!.back();
  return time;
}
