/**
 * Takes pictures of the gallery as a tablet, a phone and a laptop show it, one for each screenful:
 * `node gallery/screenshots.mjs FOLDER`
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import { findChromium } from "../tools/chromium.mjs";

/**
 * A screen without `file` shows `index.html`. The name becomes the start of each picture's file
 * name, so two screens with one name would overwrite each other's pictures.
 */
const SCREENS = [
  { name: "tablet", width: 1180, height: 820, hasTouch: true },
  { name: "upright", width: 820, height: 1180, hasTouch: true },
  { name: "phone", width: 390, height: 844, hasTouch: true, file: "phone.html" },
  { name: "explorer", width: 1180, height: 820, hasTouch: true, file: "explorer.html" },
  { name: "laptop", width: 1440, height: 900, hasTouch: false },
];

const folder = process.argv[2] ?? "/tmp/gallery";
await mkdir(folder, { recursive: true });
/**
 * Port 0 lets the system pick a free port, so the address is known only after `listen` and is read
 * from `resolvedUrls`.
 */
const server = await createServer({ logLevel: "error", server: { host: "127.0.0.1", port: 0 } });
await server.listen();
const browser = await chromium.launch({ executablePath: findChromium() });
try {
  for (const { name, width, height, hasTouch, file = "index.html" } of SCREENS) {
    const page = await browser.newPage({ viewport: { width, height }, hasTouch });
    await page.goto(`${server.resolvedUrls?.local[0]}gallery/${file}`);
    // Takes the last scrolling area that holds a field set.
    const content = page
      .locator("[data-scroll]")
      .filter({ has: page.locator(".x-field-set") })
      .last();
    // Rounds up: 2000 pixels of content in an area of 820 make three pictures. The last scroll
    // stops at the end of the content, so picture three repeats part of picture two.
    const screenfuls = await content.evaluate((element) => Math.ceil(element.scrollHeight / element.clientHeight));
    for (let screenful = 0; screenful < screenfuls; screenful++) {
      await content.evaluate((element, past) => element.scrollTo(0, past * element.clientHeight), screenful);
      await page.waitForTimeout(200);
      await page.screenshot({ path: join(folder, `${name}-${screenful + 1}.png`) });
    }
    await page.close();
  }
} finally {
  await browser.close();
  await server.close();
}
