/** The browser for journeys and measurements, and a server for the files of a folder. */
import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join, normalize } from "node:path";
import { type Browser, type BrowserContext, type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { findChromium } from "../tools/chromium.mjs";

export function openBrowser(): Promise<Browser> {
  const { CHROMIUM_SWITCHES } = process.env;
  return chromium.launch({ executablePath: findChromium(), args: CHROMIUM_SWITCHES?.split(" ") });
}

/** A page with some parts of its driver that aren't public. */
interface DrivenPage extends Page {
  _connection: {
    toImpl(page: Page): { delegate: { _mainFrameSession: { _client: { send(method: string): Promise<unknown> } } } };
  };
}

/**
 * Turns the browser's reports of network traffic to its driver on or off. They repeat every message between page and container,
 * which took a fifth of the work of a first sync. Only while they are on can a test wait for a page's requests, or answer them.
 */
export async function reportRequests(page: Page, isOn: boolean): Promise<void> {
  const { delegate } = (page as DrivenPage)._connection.toImpl(page);
  await delegate._mainFrameSession._client.send(isOn ? "Network.enable" : "Network.disable");
}

/** Opens a page without these reports, as users have it. */
export async function openPage(browser: Browser | BrowserContext, options?: BrowserContextOptions): Promise<Page> {
  const page = await browser.newPage(options);
  await reportRequests(page, false);
  return page;
}

export interface ServedFolder {
  address: string;
  close(): void;
}

const TYPES: Record<string, string> = { ".html": "text/html", ".js": "text/javascript", ".json": "application/json" };

/** Serves the files of a folder from memory, so that measurements aren't about the disk. */
export async function serveFolder(folder: string): Promise<ServedFolder> {
  const files = new Map<string, Promise<Buffer>>();
  const server = createServer(async ({ url = "" }, reply) => {
    const path = normalize(decodeURIComponent(new URL(url, "http://localhost").pathname));
    if (!files.has(path)) files.set(path, readFile(join(folder, path)));
    try {
      const body = await files.get(path);
      reply.setHeader("Content-Type", TYPES[extname(path)] ?? "application/octet-stream").end(body);
    } catch {
      reply.writeHead(404).end();
    }
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    close: () => {
      server.close();
      server.closeAllConnections();
    },
  };
}
