/*
 * Serves the bench pages with a Vite development server and lets one browser page import them and
 * time their drawing. Each widget is drawn in turn with the bare rows of the same module, and the
 * middle of the ratios is reported. Afterwards forms are opened in that page, and the browser's
 * own counters before and after are compared.
 */
import { createServer } from "vite";
import { openBrowser, openPage } from "../journeys/browser.ts";
import type { Measurement } from "./bench.ts";
import { middleOf } from "./median.ts";

/**
 * Types only, which vanish when compiled: the modules themselves are loaded in the page and not
 * here.
 */
type Rows = typeof import("./pages/rows.ts");
type Times = import("./pages/rows.ts").Times;
type Drawing = () => Promise<Times>;

const PAGE = "/bench/pages/rows.ts";
const TREE = "/bench/pages/tree.ts";
const ROUNDS = 20;
/** The first rounds only warm up the browser. */
const WARM = 5;

/**
 * Draws a grid and a tree of 50,000 rows, compared with the bare virtualiser, and counts what is left in memory of a form that
 * was opened a hundred times.
 */
export async function measureWidgets(): Promise<Measurement[]> {
  // Port 0 lets the system choose a free one, so the address has to be read from the server once
  // it listens.
  const server = await createServer({ logLevel: "error", server: { host: "127.0.0.1", port: 0 } });
  await server.listen();
  const browser = await openBrowser();
  try {
    const page = await openPage(browser, { viewport: { width: 1180, height: 820 } });
    await page.goto(`${server.resolvedUrls!.local[0]}bench/pages/index.html`);
    await page.evaluate((address) => import(address), PAGE);
    // The place is the name of an exported function. Each module passed here must also export
    // inBareRows, since against draws both from the same address.
    const draw = (address: string, place: string) =>
      page.evaluate(async ([address, place]) => ((await import(address)) as Record<string, Drawing>)[place]!(), [
        address,
        place,
      ] as const);
    // in turn, so that a machine that is busy for a while slows both
    const against = async (address: string, place: string) => {
      const ratios: Times[] = [];
      for (let round = 0; round < ROUNDS; round++) {
        // The awaits run one after the other, so the two drawings never overlap.
        const [ours, bare] = [await draw(address, place), await draw(address, "inBareRows")];
        // Rounds 0 to 4 are thrown away, which leaves 15 ratios.
        if (round >= WARM) ratios.push({ paint: ours.paint / bare.paint, scroll: ours.scroll / bare.scroll });
      }
      return {
        paint: middleOf(ratios.map(({ paint }) => paint)),
        scroll: middleOf(ratios.map(({ scroll }) => scroll)),
      };
    };

    // The counters come from the DevTools protocol, which Playwright offers for Chromium only.
    const developer = await page.context().newCDPSession(page);
    await developer.send("Performance.enable");
    const count = async () => {
      // Collects before reading, so that nodes which are merely waiting for the collector are not
      // counted as kept.
      for (let pass = 0; pass < 3; pass++) await developer.send("HeapProfiler.collectGarbage");
      const { metrics } = await developer.send("Performance.getMetrics");
      const of = (wanted: string) => metrics.find(({ name }) => name === wanted)!.value;
      return of("Nodes") + of("JSEventListeners");
    };
    const openForms = (times: number) =>
      page.evaluate(async ([address, times]) => ((await import(address)) as Rows).openForms(times), [
        PAGE,
        times,
      ] as const);

    const grid = await against(PAGE, "inOurGrid");
    const tree = await against(TREE, "inOurTree");
    // What the first forms leave behind for good belongs to the starting count. After that, 1,000
    // before and 1,100 after a hundred more would give 1.1, above the goal of 1.
    await openForms(20);
    const before = await count();
    await openForms(100);
    return [
      { name: "first paint of a grid with 50,000 rows against its bare virtualiser", ratio: grid.paint, goal: 1.3 },
      { name: "scrolling through it", ratio: grid.scroll, goal: 1.3 },
      { name: "first paint of a tree with 50,000 open nodes against the same", ratio: tree.paint, goal: 1.3 },
      { name: "scrolling through it", ratio: tree.scroll, goal: 1.3 },
      { name: "elements and listeners after a hundred forms", ratio: (await count()) / before, goal: 1 },
    ];
  } finally {
    await browser.close();
    await server.close();
  }
}
