/*
 * Compares two ways to the same kind of screen: the signed-in application reloading without a
 * network, and a small page built from the calendar alone. The device must sign in and show its
 * calendar while it still has a connection, and only then is the network switched off. Both pages
 * are timed by the same probe, and the median of fifteen ratios is reported.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Page } from "playwright-core";
import { build } from "vite";
import { startOrg } from "#org/org";
import { openBrowser, openPage, serveFolder } from "../journeys/browser.ts";
import { Device } from "../journeys/device.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";

/** Opens the application without a connection up to its first screen, compared with a page that only draws that screen. */
export async function measureRestart(): Promise<Measurement[]> {
  const folder = await mkdtemp(join(tmpdir(), "restart-"));
  // The folder is served while still empty; `buildScreen` fills it before the first visit.
  const [org, browser, web] = await Promise.all([startOrg(), openBrowser(), serveFolder(folder)]);
  const device = new Device(browser, "tablet", org.address);
  try {
    await device.start();
    await device.signIn();
    await device.page.locator(".event-bar").first().waitFor(); // the calendar is there
    device.container.switches.noNetwork = true;
    const restart = async () => {
      await device.page.reload();
      return timeOfFirstScreen(device.page);
    };

    await buildScreen(folder);
    // The same viewport gives both pages the same area to lay out.
    const alone = await openPage(browser, { viewport: device.page.viewportSize() });
    const draw = async () => {
      await alone.goto(`${web.address}index.html`);
      return timeOfFirstScreen(alone);
    };
    // in turn, so that a busy machine slows both alike
    const ratio = await median(15, async () => (await restart()) / (await draw()));
    return [{ name: "restart without a connection against a page with only its first screen", ratio, goal: 2 }];
  } finally {
    // The device goes first, as it still uses the browser and the org that are closed next.
    await device.throwAway();
    await Promise.all([browser.close(), org.stop(), rm(folder, { recursive: true })]);
    web.close();
  }
}

function timeOfFirstScreen(page: Page): Promise<number> {
  // In the page, `performance.now()` counts from the start of the navigation, so the result covers
  // loading as well as drawing.
  return page.evaluate(
    () =>
      new Promise<number>((done) => {
        const look = () => {
          const [title, event] = [".dpxevent-nav-title", ".event-bar"].map((part) => document.querySelector(part));
          // An event must exist, and the title must be the topmost element at its own middle. A
          // title that is still missing or covered by something else means another look in the
          // next frame.
          if (event && title?.contains(document.elementFromPoint(...middleOf(title)))) done(performance.now());
          else requestAnimationFrame(look);
        };
        const middleOf = (element: Element): [number, number] => {
          const { x, y, width, height } = element.getBoundingClientRect();
          return [x + width / 2, y + height / 2];
        };
        // Called last, because `look` uses `middleOf`, which can't be read before its line has
        // run.
        look();
      }),
  );
}

async function buildScreen(folder: string): Promise<void> {
  // The fixed name `screen.js` is what the handwritten page below refers to. The input path is
  // resolved from the working directory, so the benchmark has to start in the folder that contains
  // `bench`.
  await build({
    configFile: false,
    logLevel: "error",
    build: {
      outDir: folder,
      emptyOutDir: false,
      rolldownOptions: { input: resolve("bench/pages/day.ts"), output: { entryFileNames: "screen.js" } },
    },
  });
  const page =
    '<!doctype html><meta charset="utf-8"><title>Calendar</title><body><script type="module" src="screen.js"></script>';
  await writeFile(join(folder, "index.html"), page);
}
