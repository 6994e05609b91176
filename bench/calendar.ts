/*
 * Serves the bench pages with Vite and drives a calendar in a browser with touch. It counts the
 * frames during the same swipes over an empty calendar and over a full one, then has the page draw
 * a day and its fixed markup. Each call imports the page's module by its address again and gets
 * the same instance, so what one call opens is still there for the next.
 */
import { createServer } from "vite";
import { openBrowser, openPage } from "../journeys/browser.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";

type Calendar = typeof import("./pages/calendar.ts");

const PAGE = "/bench/pages/calendar.ts";
const EVENTS = 500;
const SWIPES = 8;

/** Swipes from week to week, with many events and with none, and draws a full day, compared with its events as fixed markup. */
export async function measureCalendar(): Promise<Measurement[]> {
  const server = await createServer({ logLevel: "error", server: { host: "127.0.0.1", port: 0 } });
  await server.listen();
  const browser = await openBrowser();
  try {
    const page = await openPage(browser, { viewport: { width: 1180, height: 820 }, hasTouch: true });
    await page.goto(`${server.resolvedUrls!.local[0]}bench/pages/index.html`);
    // Loads the module ahead of the measurements, so that they don't include Vite's work on it.
    await page.evaluate((address) => import(address), PAGE);
    const finger = await page.context().newCDPSession(page);
    // Moves the finger 700 pixels to the left at 2000 pixels a second, which takes about 350 ms.
    const swipe = { x: 900, y: 400, xDistance: -700, speed: 2000, gestureSourceType: "touch" } as const;

    const framesOver = async (events: number) => {
      await page.evaluate(async ([address, events]) => ((await import(address)) as Calendar).openWeeks(events), [
        PAGE,
        events,
      ] as const);
      const count = () => page.evaluate(async (address) => ((await import(address)) as Calendar).countFrames(), PAGE);
      // Read after the weeks have opened, so that only frames from the swipes are in the
      // difference.
      const before = await count();
      for (let swipes = 0; swipes < SWIPES; swipes++) {
        // Started together with the swipe, so that each swipe gets at least a full second,
        // including the movement after the finger has left.
        const end = page.waitForTimeout(1000);
        await finger.send("Input.synthesizeScrollGesture", swipe);
        await end;
      }
      return (await count()) - before;
    };
    const drawDay = () => page.evaluate(async (address) => ((await import(address)) as Calendar).drawDay(), PAGE);
    // The empty calendar is the dividend, since more frames are better: 480 frames without events
    // and 400 with them give 1.2.
    const empty = await framesOver(0);
    return [
      { name: `frames lost while swiping over ${EVENTS} events`, ratio: empty / (await framesOver(EVENTS)), goal: 1 },
      {
        name: "events of a full day against their fixed markup",
        ratio: await median(15, async () => {
          const { ours, markup } = await drawDay();
          return ours / markup;
        }),
        goal: 1.5,
      },
    ];
  } finally {
    await browser.close();
    await server.close();
  }
}
