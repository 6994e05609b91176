import type { Browser, Page } from "playwright-core";
import { findChromium } from "../tools/chromium.mjs";

/** Any address will do: it lets a document name its pictures by their paths. */
const DOCUMENT = "http://document.invalid/";

/** What comes from a template stands behind these rules, and can change them. */
const RULES = `
  @page { margin: 15mm; }
  body {
    margin: 0;
    min-width: min-content; /* a wide Arabic table would begin beyond the left edge */
    overflow-wrap: break-word; /* a long word would cover the next column */
  }
  img, svg { max-width: 100vw; }
  img:not([src], [srcset], picture *) { display: none; } /* it would be drawn as a torn one */
  /* on paper nobody scrolls to the rest of what was typed or chosen */
  textarea, select[multiple] {
    box-sizing: border-box;
    field-sizing: content;
    height: auto !important;
    max-width: 100%;
  }
  textarea {
    min-width: calc(attr(cols type(<integer>), 20) * 1ch);
    min-height: calc(attr(rows type(<integer>), 2) * 1lh);
    resize: none;
  }
  h1, h2, h3, h4 { break-after: avoid; }
  /* the total of all would stand below the lines of each page; one that is written above them would stay there */
  tfoot:not(:has(~ tbody)) { display: table-row-group; }
  tr:not(:has(tr)), img, div:has(> [id="image-signature-div"]) { break-inside: avoid; }`;

/** Pixels that fit on any paper. */
const NARROW = 400;

/** Milliseconds until a picture from the web counts as missing: somebody waits for the document. */
const PATIENCE = 10_000;

/** Stands for a picture that is missing: it would be drawn as a torn one. */
const NOTHING = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>');

export interface PrintSettings {
  format: "A4" | "Letter";
  locale?: string;
  /** Finds a picture that the document names by its path. */
  readPicture?(path: string): Promise<Buffer | undefined>;
  /** Without a connection, pictures from the web are missing. */
  isOffline?: boolean;
}

/** Makes a PDF of a document. Its scripts don't run, and only pictures are loaded for it. */
export async function printDocument(html: string, settings: PrintSettings): Promise<Buffer> {
  const { format, locale } = settings;
  const executablePath = findChromium();
  if (!executablePath) throw new Error("A PDF needs Chromium, and this machine has none");
  const browser = await launch(executablePath);
  try {
    const context = await browser.newContext({ javaScriptEnabled: false, ...(locale && { locale }) });
    const page = await context.newPage();
    const title = `<title>${headingOf(html)}</title>`; // viewers show it, or else the address
    let rules = RULES;
    const pictures = new Map<string, Promise<Buffer | undefined>>(); // the page is opened twice
    const findOnce = (address: string) => {
      const picture = pictures.get(address) ?? findPicture(address, settings).catch(() => undefined);
      pictures.set(address, picture);
      return picture;
    };
    await page.route("**/*", async (route) => {
      const request = route.request();
      const address = request.url();
      const body = `<!doctype html><meta charset="utf-8">${title}<style>${rules}</style>${html}`;
      if (address === DOCUMENT) return route.fulfill({ contentType: "text/html; charset=utf-8", body });
      if (request.resourceType() !== "image") return route.abort();
      const picture = (await findOnce(address)) ?? NOTHING;
      return route.fulfill({ body: picture, contentType: typeOf(picture) });
    });
    await page.goto(DOCUMENT);
    rules += shrinkToPaper(await leastWidthOf(page));
    await page.goto(DOCUMENT);
    return await page.pdf({ format, preferCSSPageSize: true, printBackground: true });
  } finally {
    await browser.close();
  }
}

/** What comes from a template is shut into the browser's sandbox, except where it can't start: as root, and on some systems. */
async function launch(executablePath: string): Promise<Browser> {
  const { chromium } = await import("playwright-core"); // too large to be read before the first document
  const open = (chromiumSandbox: boolean) => chromium.launch({ executablePath, chromiumSandbox });
  return process.getuid?.() === 0 ? open(false) : open(true).catch(() => open(false));
}

async function findPicture(
  address: string,
  { readPicture, isOffline = false }: PrintSettings,
): Promise<Buffer | undefined> {
  if (address.startsWith(DOCUMENT)) return readPicture?.(new URL(address).pathname);
  if (isOffline) return undefined;
  const answer = await fetch(address, { signal: AbortSignal.timeout(PATIENCE) });
  const isPage = answer.headers.get("content-type")?.startsWith("text/html"); // to sign in, or with an excuse
  return answer.ok && !isPage ? Buffer.from(await answer.arrayBuffer()) : undefined;
}

/** The least width that a document needs, for example for a wide table, or for places to sign side by side. */
async function leastWidthOf(page: Page): Promise<number> {
  await page.setViewportSize({ width: NARROW, height: NARROW });
  const tools = await page.context().newCDPSession(page); // the page itself runs no scripts
  return (await tools.send("Page.getLayoutMetrics")).cssContentSize.width;
}

/** Shrinks a page that is too wide for the paper. CSS has to do it, since the template may choose the paper. */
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
