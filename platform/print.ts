import type { Page } from "playwright-core";
import { findChromium } from "../tools/chromium.mjs";

/** Any address will do: it lets a document name its pictures by their paths. */
const DOCUMENT = "http://document.invalid/";

/** What comes from a template stands behind these rules, and can change them. */
const RULES = `
  @page { margin: 15mm; }
  body { margin: 0; min-width: min-content; } /* a wide Arabic table would begin beyond the left edge */
  img { max-width: 100vw; }
  h1, h2, h3, h4 { break-after: avoid; }
  /* the total of all would stand below the lines of each page; one that is written above them would stay there */
  tfoot:not(:has(~ tbody)) { display: table-row-group; }
  tr:not(:has(tr)), img, div:has(> [id="image-signature-div"]) { break-inside: avoid; }`;

/** Pixels that fit on any paper. */
const NARROW = 400;

export interface PrintSettings {
  format: "A4" | "Letter";
  locale?: string;
  /** Finds a picture that the document names by its path. */
  readPicture?(path: string): Promise<Buffer | undefined>;
}

/** Makes a PDF of a document. It may hold texts from anywhere: its scripts don't run, and nothing else is loaded for it. */
export async function printDocument(html: string, { format, locale, readPicture }: PrintSettings): Promise<Buffer> {
  const executablePath = findChromium();
  if (!executablePath) throw new Error("A PDF needs Chromium, and this machine has none");
  const { chromium } = await import("playwright-core"); // too large to be read before the first document
  const browser = await chromium.launch({ executablePath });
  try {
    const context = await browser.newContext({ javaScriptEnabled: false, ...(locale && { locale }) });
    const page = await context.newPage();
    const title = `<title>${headingOf(html)}</title>`; // viewers show it, or else the address
    let rules = RULES;
    await page.route("**/*", async (route) => {
      const address = route.request().url();
      const body = `<!doctype html><meta charset="utf-8">${title}<style>${rules}</style>${html}`;
      if (address === DOCUMENT) return route.fulfill({ contentType: "text/html; charset=utf-8", body });
      const isOwn = readPicture && address.startsWith(DOCUMENT);
      const picture = isOwn && (await readPicture(new URL(address).pathname).catch(() => undefined));
      return picture ? route.fulfill({ body: picture, contentType: typeOf(picture) }) : route.abort();
    });
    await page.goto(DOCUMENT);
    rules += shrinkToPaper(await leastWidthOf(page));
    await page.goto(DOCUMENT);
    return await page.pdf({ format, preferCSSPageSize: true, printBackground: true });
  } finally {
    await browser.close();
  }
}

/** How wide a document is at least: because of a wide table, or of places to sign beside each other. */
async function leastWidthOf(page: Page): Promise<number> {
  await page.setViewportSize({ width: NARROW, height: NARROW });
  const tools = await page.context().newCDPSession(page); // the page itself runs no scripts
  return (await tools.send("Page.getLayoutMetrics")).cssContentSize.width;
}

/** What lies beyond the paper's edge would be missing. Only the page being printed knows the paper: the template may choose it. */
function shrinkToPaper(width: number): string {
  const shrunk = width * 1.05; // lines and small letters don't shrink as much as the rest
  return `body { zoom: min(1, tan(atan2(100vw, ${shrunk}px))); }`; // CSS has no other way to divide lengths
}

/** Browsers know any picture by its first bytes but a drawing, which is text. */
function typeOf(picture: Buffer): string | undefined {
  return /^\s*</.test(picture.toString("utf8", 0, 100).replace("\uFEFF", "")) ? "image/svg+xml" : undefined;
}

function headingOf(html: string): string {
  const [, heading = "Document"] = /<h[1-6]\b[^>]*>(.*?)<\/h[1-6]>/is.exec(html) ?? [];
  return heading.replace(/<[^>]*>/g, "");
}
