import { readFile } from "node:fs/promises";
import type { Files } from "#container/files";
import { findChromium } from "../../tools/chromium.mjs";

/** Any address will do: it lets the document name the application's files by their paths. */
const DOCUMENT = "http://document.invalid/";

/** How long a picture from elsewhere may keep the document waiting. */
const PATIENCE = 10_000;

/** Prints a document with its pictures. Its scripts don't run: it may hold texts from anywhere. */
export async function renderPdf(html: string, files: Files, locale: string): Promise<Buffer> {
  const executablePath = findChromium();
  if (!executablePath) throw new Error("A PDF needs Chromium, and this machine has none");
  const { chromium } = await import("playwright-core"); // too large to be read before the first document
  const browser = await chromium.launch({ executablePath });
  try {
    const context = await browser.newContext({ javaScriptEnabled: false, locale });
    const page = await context.newPage();
    await page.route(`${DOCUMENT}**`, async (route) => {
      const path = new URL(route.request().url()).pathname;
      if (path === "/") return route.fulfill({ contentType: "text/html; charset=utf-8", body: html });
      try {
        return await route.fulfill({ body: await readFile(files.locate(path)) });
      } catch {
        return route.abort(); // no such file, or an address that names none
      }
    });
    await page.goto(DOCUMENT, { waitUntil: "commit" });
    await page.waitForLoadState("load", { timeout: PATIENCE }).catch(() => undefined);
    return await page.pdf({
      format: usesLetterPaper(locale) ? "Letter" : "A4",
      preferCSSPageSize: true,
      printBackground: true,
    });
  } finally {
    await browser.close();
  }
}

function usesLetterPaper(locale: string): boolean {
  return ["US", "CA", "MX", "PH"].includes(new Intl.Locale(locale).maximize().region ?? "");
}
