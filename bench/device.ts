import type { Page } from "playwright-core";
import { FilledDevice } from "../journeys/filled-device.ts";

/** Measures on the page of a tablet that has just been filled, and clears everything away afterwards. */
export function onTablet<Result>(measure: (page: Page) => Promise<Result>): Promise<Result> {
  return onDevice("tablet", measure);
}

/** The same on a phone. */
export function onPhone<Result>(measure: (page: Page) => Promise<Result>): Promise<Result> {
  return onDevice("phone", measure);
}

async function onDevice<Result>(form: "tablet" | "phone", measure: (page: Page) => Promise<Result>): Promise<Result> {
  const filled = await FilledDevice.start(form);
  try {
    const { page } = filled.device;
    await page.locator(".event-bar").first().waitFor(); // the calendar is there
    return await measure(page);
  } finally {
    await filled.throwAway();
  }
}
