/*
 * Sends 100,000 events to ten listeners in a browser page, first through a bus of the framework
 * and then through an EventTarget, and divides the two medians. Both functions are sent to the
 * page as source text, so they take their counts as an argument and use only what is global there.
 * Each run makes a new target and counts what its listeners hear.
 */
import { resolve } from "node:path";
import { openBrowser, openPage, serveFolder } from "../journeys/browser.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";

const EVENTS = 100_000;
const LISTENERS = 10;

/** Sends events through one of our buses, compared with the browser's own event target. */
export async function measureEvents(): Promise<Measurement[]> {
  const browser = await openBrowser();
  const web = await serveFolder(resolve("dist/web"));
  try {
    const page = await openPage(browser);
    await page.goto(`${web.address}config.json`); // any page will do
    // Has to load before throughBus runs, which needs the global KLOR.
    await page.addScriptTag({ type: "module", url: `${web.address}com.tarvonel.client.lib/src/framework.js` });
    const ours = await median(7, () => page.evaluate(throughBus, { events: EVENTS, listeners: LISTENERS }));
    const theirs = await median(7, () => page.evaluate(throughEventTarget, { events: EVENTS, listeners: LISTENERS }));
    return [
      { name: "100,000 events to ten listeners against the browser's event target", ratio: ours / theirs, goal: 1 },
    ];
  } finally {
    await browser.close();
    web.close();
  }
}

type Load = { events: number; listeners: number };

function throughBus({ events, listeners }: Load): number {
  // The import is only a type; the classes come from the package that the page has loaded.
  const api = KLOR.Package("com.tarvonel.client.lib.api") as unknown as typeof import("#lib/api");
  const bus = new api.EventDispatcher();
  let heard = 0;
  for (let count = 0; count < listeners; count++) bus.bind("TICK", () => void heard++, {});
  const start = performance.now();
  // Creating the event is timed here and in throughEventTarget alike.
  for (let count = 0; count < events; count++) bus.triggerEvent(new api.Event("TICK", bus));
  // 100,000 events make 1,000,000 calls. The check follows the loop directly, so it holds only if
  // the bus calls its listeners synchronously.
  if (heard !== events * listeners) throw new Error("Events were lost");
  return performance.now() - start;
}

function throughEventTarget({ events, listeners }: Load): number {
  const target = new EventTarget();
  let heard = 0;
  // Each pass makes a new function. An EventTarget ignores a listener that it already has, so a
  // shared one would be heard once per event instead of ten times.
  for (let count = 0; count < listeners; count++) target.addEventListener("TICK", () => void heard++);
  const start = performance.now();
  for (let count = 0; count < events; count++) target.dispatchEvent(new Event("TICK"));
  if (heard !== events * listeners) throw new Error("Events were lost");
  return performance.now() - start;
}
