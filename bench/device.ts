import type { Page } from "playwright-core";
import type { Device } from "../journeys/device.ts";
import { FilledDevice } from "../journeys/filled-device.ts";

/** Measures on the page of a tablet that has just been filled, and clears everything away afterwards. */
export function onTablet<Result>(measure: (page: Page) => Promise<Result>): Promise<Result> {
  return onFilledDevice("tablet", ({ page }) => measure(page));
}

/** The same on a phone. */
export function onPhone<Result>(measure: (page: Page) => Promise<Result>): Promise<Result> {
  return onFilledDevice("phone", ({ page }) => measure(page));
}

export async function onFilledDevice<Result>(
  form: "tablet" | "phone",
  measure: (device: Device) => Promise<Result>,
): Promise<Result> {
  const filled = await FilledDevice.start(form);
  try {
    const { device } = filled;
    await device.page.locator(".event-bar").first().waitFor(); // the calendar is there
    return await measure(device);
  } finally {
    await filled.throwAway();
  }
}
