/** What journeys and measurements stand on: a browser, and pages served from a folder. */
import fastifyStatic from "@fastify/static";
import fastify from "fastify";
import { type Browser, chromium } from "playwright-core";
import { findChromium } from "../tools/chromium.mjs";

export function openBrowser(): Promise<Browser> {
  return chromium.launch({ executablePath: findChromium() });
}

export interface ServedFolder {
  address: string;
  close(): Promise<void>;
}

export async function serveFolder(folder: string): Promise<ServedFolder> {
  // Without forced closing, close() would wait for connections that a browser still keeps open.
  const server = fastify({ forceCloseConnections: true });
  await server.register(fastifyStatic, { root: folder, cacheControl: false });
  // Port 0 lets the system pick a free port, so several folders can be served at once; the result
  // has no slash at its end.
  const address = await server.listen({ host: "127.0.0.1", port: 0 });
  return { address: `${address}/`, close: async () => void (await server.close()) };
}
