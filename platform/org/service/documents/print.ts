import { findChromium } from "../../../../tools/chromium.mjs";

/** Prints a document that comes from a device. Its scripts don't run, and nothing is loaded for it. */
export async function print(html: string): Promise<Buffer> {
  const executablePath = findChromium();
  if (!executablePath) throw new Error("A PDF needs Chromium, and this machine has none");
  const { chromium } = await import("playwright-core"); // too large to be read before the first document
  const browser = await chromium.launch({ executablePath });
  try {
    const context = await browser.newContext({ javaScriptEnabled: false, offline: true });
    const page = await context.newPage();
    await page.setContent(html);
    return await page.pdf({ format: "A4", preferCSSPageSize: true, printBackground: true });
  } finally {
    await browser.close();
  }
}
