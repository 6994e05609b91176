import type { Page } from "playwright-core";
import { startOrg } from "#org/org";
import { Device } from "../journeys/device.ts";
import { openBrowser } from "../journeys/stage.ts";

/** Measures on the page of a tablet that has just been filled, and clears everything away afterwards. */
export async function onTablet<Result>(measure: (page: Page) => Promise<Result>): Promise<Result> {
  const [org, browser] = await Promise.all([startOrg(), openBrowser()]);
  const device = new Device(browser, "tablet", org.address);
  try {
    await device.start();
    await device.signIn();
    await device.page.locator(".event-bar").first().waitFor(); // the calendar is there
    return await measure(device.page);
  } finally {
    await device.throwAway();
    await browser.close();
    await org.stop();
  }
}
