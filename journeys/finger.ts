import type { Locator, Page } from "playwright-core";

/** Longer than the application waits until a touch is a long one. */
const HOLD = 900;
const STEPS = 10;

/** Holds an appointment until it can be moved, and drops it some pixels further down; without any, it is only held. */
export async function holdAndDrag(page: Page, appointment: Locator, distance = 0): Promise<void> {
  await appointment.tap({ trial: true }); // waits until its day has come to rest
  const { x, y } = await appointment.evaluate((bar) => {
    const { x, y } = bar.getBoundingClientRect();
    const view = bar.closest(".calendar-view")!.getBoundingClientRect();
    return { x, y: Math.max(y, view.y) }; // one of a whole day begins above the screen
  });
  await dragFrom(page, { x: x + 100, y: y + 20 }, distance);
}

/** Holds whatever stands there, and drops it some pixels further down. */
export async function dragFrom(page: Page, { x, y }: { x: number; y: number }, distance: number): Promise<void> {
  const screen = await page.context().newCDPSession(page);
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", by = 0) =>
    screen.send("Input.dispatchTouchEvent", {
      type,
      touchPoints: type === "touchEnd" ? [] : [{ x, y: y + by }],
    });
  await touch("touchStart");
  await page.waitForTimeout(HOLD);
  for (let step = 1; distance && step <= STEPS; step++) await touch("touchMove", (distance * step) / STEPS);
  await touch("touchEnd");
  await screen.detach();
}
