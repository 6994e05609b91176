import { rmSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { Device } from "#container/device";
import { lockFolder } from "#container/folder-lock";
import { Gate } from "#container/gate";
import { derive, openInstallation } from "#container/installation";
import { Laptop } from "#container/laptop/laptop";
import { Log } from "#container/log";
import type { Org } from "#container/logins";
import { listenOnLoopback } from "#container/loopback";
import { Network } from "#container/network";
import { type Opener, openWithSystem } from "#container/opener";
import { startPage } from "#container/own-pages";
import type { Page } from "#container/page";
import { Phone } from "#container/phone/phone";
import { type Revocable, Revocations } from "#container/revocations";
import { SealedFile } from "#container/sealed-file";
import { createServer, type Host, type MapScript } from "#container/server";
import { allOff, type Switches } from "#container/switches";

export interface Options {
  form?: "laptop" | "tablet" | "phone";
  org: Org;
  /** Holds everything that the technician's work leaves on this machine. The key to it is stored beside this folder. */
  dataFolder: string;
  /** The map service's script, which pages may load. Without it there are no maps. */
  mapScript?: MapScript;
  /** The port on loopback; 0 takes a free one. */
  port?: number;
  /** Where to write the file that opens the application, if not into the data folder. */
  entrance?: string;
  /** The folder with the built application. */
  webFolder?: string;
  /** How many minutes the org may be silent. */
  timeout?: number;
  /** Settings that pages ask for by name: "AppVersion", "EnvDefault", "EnvTag", "EnableUsageTracking". */
  settings?: Record<string, string>;
  /** Opens links and files outside the application. */
  open?: Opener;
  /** The kinds of links that open the customer's own programs. Of all others, only web pages, calls, messages and maps open. */
  programs?: readonly string[];
  /** What can happen to the device, as it is from the start. */
  switches?: Partial<Switches>;
  /** Called when the technician has closed the application. */
  onExit?: () => void;
}

export interface Container {
  /** The file that the web view has to open first. It is a file so that other users of the machine can't get in. */
  entrance: string;
  /** The origin of all pages after that. */
  origin: string;
  switches: Switches;
  /** How many pages are open. It may take a moment until a page that has gone no longer counts. */
  readonly openPages: number;
  /** Signs the technician out of a laptop, for a colleague. Phones and tablets have a button for it. */
  signOut(): Promise<void>;
  /** Presses the device's back key. */
  pressBack(): void;
  stop(): Promise<void>;
}

/** What laptops and phones have in common. */
export interface SharedParts {
  org: Org;
  gate: Gate;
  dataFolder: string;
  key: Buffer;
  deviceId: string;
  timeout: number;
  settings: Record<string, string>;
  network: Network;
  revocations: Revocations;
  device: Device;
  switches: Switches;
  log: Log;
  /** All pages that are open. */
  pages: Set<Page>;
  /** Closes the application of a page. */
  exit(page: Page): Promise<void>;
}

const SETTINGS = {
  AppVersion: "1.0.0",
  EnvDefault: "Production",
  EnvTag: "ContainerTags.TAG018",
  EnableUsageTracking: "false",
};

/**
 * Starts the native container: it serves the application's pages, and keeps their database, files and connection to the org.
 */
export async function startContainer(options: Options): Promise<Container> {
  const dataFolder = resolve(options.dataFolder);
  const unlock = lockFolder(dataFolder);
  if (!unlock) throw new Error(`Another container works on ${dataFolder}`);
  try {
    return await open({ ...options, dataFolder }, unlock);
  } catch (error) {
    unlock();
    throw error;
  }
}

async function open(options: Options, unlock: () => void): Promise<Container> {
  const { form = "laptop", org, dataFolder, port = 0, webFolder = "dist/web", timeout = 3, mapScript } = options;
  const switches = { ...allOff(), ...options.switches };
  const gate = new Gate();
  const pages = new Set<Page>();
  const installation = openInstallation(dataFolder);
  const network = new Network(org.address, switches);
  const revocable = new SealedFile<Revocable>(join(dataFolder, "revocable"), derive(installation.key, "revocable"));
  const shared: SharedParts = {
    org,
    gate,
    dataFolder,
    ...installation,
    timeout,
    settings: { ...SETTINGS, ...options.settings },
    network,
    revocations: new Revocations(org, network, revocable),
    device: new Device(switches, options.open ?? openWithSystem, options.programs),
    switches,
    log: new Log(join(dataFolder, "log")),
    pages,
    exit: async (page) => {
      await page.ask("close", null);
      if (pages.size <= 1) options.onExit?.();
    },
  };
  // an error in one place must not end everything else
  const note = (reason: unknown) =>
    shared.log.write(reason instanceof Error ? (reason.stack ?? reason.message) : `${reason}`);
  process.on("unhandledRejection", note);
  const host: Host = form === "laptop" ? new Laptop(shared) : new Phone(shared, form === "tablet");
  const server = await createServer(host, { ...shared, webFolder: resolve(webFolder), mapScript });
  gate.open(await listenOnLoopback(server, port));

  const { entrance = join(dataFolder, "start.html") } = options;
  rmSync(entrance, { force: true });
  writeFileSync(entrance, startPage(gate.origin, gate.secret), { mode: 0o600 });
  return {
    entrance: pathToFileURL(entrance).href,
    origin: gate.origin,
    switches,
    get openPages() {
      return pages.size;
    },
    signOut: async () => host.signOut?.(),
    pressBack: () => {
      for (const page of pages) page.send({ kind: "event", name: "backbutton" });
    },
    stop: async () => {
      rmSync(entrance, { force: true });
      await server.close();
      host.close();
      shared.revocations.stop();
      process.off("unhandledRejection", note);
      unlock();
    },
  };
}
