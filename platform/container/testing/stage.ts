/*
 * Sets up everything that a test of the container needs: a scripted org, a folder with small pages
 * and the built bridge scripts, the container itself and a Chromium page that opens its entrance.
 * `open` comes first and ends by calling `start`; after that, `stop` and `start` play a restart,
 * in which the org, the browser and the data folder stay the same. `close` ends it all and deletes
 * the folder. Commands travel from the test into the page, through the bridge to the container,
 * and back as a reply.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { expect } from "vitest";
import { type Container, type Options, startContainer } from "#container/container";
import { ScriptedOrg } from "#container/testing/scripted-org";
import { findChromium } from "../../../tools/chromium.mjs";

/** The smallest pages that use the container as the application does. */
const PAGES = {
  "offline-index.html": "external.js",
  "asterwell-index.html": "external.js",
  "android-index.html": "native-bridge.js",
  "unified-index.html": "native-bridge.js",
};
/**
 * Runs inside the pages. `execute` cuts long parameters into pieces of 100,000 characters that
 * share one RequestId: 250,000 characters go out as three commands, numbered 1 to 3, the last with
 * 50,000. The promise resolves when `nativeCallback` gets a reply with that id, so replies may
 * come in any order.
 */
const LISTENERS = `
  const waiting = new Map();
  let last = 0;
  globalThis.nativeCallback = (reply) => waiting.get(reply.RequestId)(reply);
  globalThis.execute = (Type, MethodName, parameters) => new Promise((resolve) => {
    const RequestId = "id" + ++last;
    waiting.set(RequestId, resolve);
    const text = JSON.stringify(parameters);
    const TotalPages = Math.ceil(text.length / 100000);
    for (let CurrentPage = 1; CurrentPage <= TotalPages; CurrentPage++) {
      const ParameterString = text.slice((CurrentPage - 1) * 100000, CurrentPage * 100000);
      const command = { MethodName, Type, RequestId, jsCallback: "nativeCallback", ParameterString, TotalPages, CurrentPage };
      external.execute(JSON.stringify(command));
    }
  });
  globalThis.call = (service, action, ...args) => new Promise((resolve, reject) =>
    nativeBridge.call(service, action, args, resolve, (reason) => reject(new Error(JSON.stringify(reason)))));
  globalThis.messages = [];
  globalThis.isReady = false;
  globalThis.takeMessage = (message) => messages.push(message);
  document.addEventListener("deviceready", () => { globalThis.isReady = true; });
`;

/**
 * These exist only in the web page. They are declared here so that functions handed to
 * `page.evaluate` pass the type check.
 */
declare global {
  function execute(type: string, method: string, parameters: object): Promise<Reply>;
  function call(service: string, action: string, ...args: unknown[]): Promise<never>;
  var messages: string[];
  var isReady: boolean;
}

export interface Reply {
  Status: boolean;
  Result: string;
  Permission?: string;
}

/** A container with an org to sign in to, seen through a real web view. */
export class Stage {
  /** Links and files that were handed to other programs of the machine. */
  readonly opened: string[] = [];
  org!: ScriptedOrg;
  container!: Container;
  page!: Page;
  #browser!: Browser;
  #folder!: string;

  constructor(private readonly form: Options["form"]) {}

  async open(): Promise<void> {
    this.#folder = await mkdtemp(join(tmpdir(), "container-"));
    this.org = await ScriptedOrg.start();
    this.#browser = await chromium.launch({ executablePath: findChromium() });
    // The pages have to be in place, and the org has to listen, before `start` hands the folder
    // and the address to the container.
    await layOut(join(this.#folder, "web"));
    await this.start();
  }

  get dataFolder(): string {
    return join(this.#folder, "data");
  }

  /** Starts the container and opens the application as the technician does. */
  async start(form = this.form): Promise<void> {
    this.container = await startContainer({
      form,
      org: { address: this.org.address, clientId: "client" },
      dataFolder: this.dataFolder,
      webFolder: join(this.#folder, "web"),
      // Nothing is really opened; the test reads the targets from `opened`.
      open: async (target) => void this.opened.push(target),
    });
    // Each start gets a new context, so cookies and local storage of the browser begin empty, and
    // what survives a restart comes from the data folder. The time zone differs from the one in
    // the org's identity answer, which is Europe/Berlin.
    const context = await this.#browser.newContext({ locale: "de-DE", timezoneId: "Asia/Kolkata" });
    this.page = await context.newPage();
    await this.page.goto(this.container.entrance);
  }

  /** Leads the window away from the application, and waits until the container knows it. */
  async leave(): Promise<void> {
    await this.page.goto("about:blank");
    // The container may learn of the closed page a little after the browser has left it, hence the
    // polling.
    await expect.poll(() => this.container.openPages).toBe(0);
  }

  async stop(): Promise<void> {
    await this.page.context().close();
    await this.container.stop();
  }

  async close(): Promise<void> {
    await this.stop();
    await this.#browser.close();
    this.org.stop();
    // Comes last, when the container that works in this folder has stopped.
    await rm(this.#folder, { recursive: true });
  }

  /** Sends a command as the application's pages do. */
  async execute(type: string, method: string, parameters: object = {}): Promise<Reply> {
    // The page may still be loading or signing in; until the listeners have run, `execute` would
    // be undefined there.
    await this.page.waitForFunction(() => "execute" in globalThis);
    // The function runs in the browser and can't see this method's variables, so they are passed
    // along as one argument that can be serialized.
    return this.page.evaluate(([type, method, parameters]) => execute(type, method, parameters), [
      type,
      method,
      parameters,
    ] as const);
  }
}

async function layOut(folder: string): Promise<void> {
  await mkdir(folder);
  for (const [name, bridge] of Object.entries(PAGES)) {
    const scripts = `<script src="${bridge}"></script><script>${LISTENERS}</script>`;
    await writeFile(
      join(folder, name),
      `<!doctype html><meta charset="utf-8"><title>Application</title>${scripts}<body>`,
    );
  }
  // Both builds write into the folder that already holds the pages, so neither may empty it first.
  await Promise.all(
    ["external", "native-bridge"].map((name) =>
      build({
        configFile: false,
        publicDir: false,
        logLevel: "error",
        build: {
          outDir: folder,
          emptyOutDir: false,
          lib: {
            entry: resolve(`platform/container/page/${name}.ts`),
            formats: ["iife"],
            name: "container",
            // The pages load the scripts by exactly these names; by default, the name would also
            // contain the format.
            fileName: () => `${name}.js`,
          },
        },
      }),
    ),
  );
}
