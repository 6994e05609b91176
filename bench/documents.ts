/*
 * Fills a template in a browser page and divides the time by that of a template literal which
 * writes the same markup. Vite serves the page and its module, and the median of 15 rounds is
 * reported.
 */
import { createServer } from "vite";
import { openBrowser, openPage } from "../journeys/browser.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";

type Documents = typeof import("./pages/documents.ts");

const PAGE = "/bench/pages/documents.ts";

/** Makes the service report of a large order, for which the customer stands waiting beside the technician. */
export async function measureDocuments(): Promise<Measurement[]> {
  const server = await createServer({ logLevel: "error", server: { host: "127.0.0.1", port: 0 } });
  await server.listen();
  const browser = await openBrowser();
  try {
    const page = await openPage(browser);
    await page.goto(`${server.resolvedUrls!.local[0]}bench/pages/index.html`);
    const run = () =>
      page.evaluate(async (address) => {
        // Awaited before either function runs, so loading the module is not part of their work.
        const { fillTemplate, writeByHand } = (await import(address)) as Documents;
        const [[filled, markup], [written, wanted]] = [fillTemplate(), writeByHand()];
        // The times compare only if both ways write the same text. The message is cut, as the
        // whole markup would flood the console.
        if (markup !== wanted) throw new Error(`The template says something else: ${markup.slice(0, 2000)}`);
        return filled / written;
      }, PAGE);
    const name = "a template with 500 lines of 8 expressions against a template literal";
    return [{ name, ratio: await median(15, run), goal: 5 }];
  } finally {
    await browser.close();
    await server.close();
  }
}
