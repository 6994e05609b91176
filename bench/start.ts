/*
 * Creates a temporary folder with a copy of the built application and two pages, serves it, and
 * times both pages until each has set a mark called running. One page starts the client with a
 * configuration of many generated modules, the other loads the same scripts bundled into one. The
 * copy has to be there before layOut runs, since that reads the manifests of the runtime and the
 * application from it. The generated modules are synthetic, so their number and size can be
 * changed by the two constants.
 */
import { cp, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Page } from "playwright-core";
import { build } from "vite";
import { openBrowser, openPage, serveFolder } from "../journeys/browser.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";

const MODULES = 60;
/** About as many as a real module of the application has. */
const CLASSES_A_MODULE = 40;

/** Opens a page up to the running application, compared with one prebuilt script of the same size. */
export async function measureStart(): Promise<Measurement[]> {
  const folder = await mkdtemp(join(tmpdir(), "start-"));
  const browser = await openBrowser();
  const web = await serveFolder(folder);
  try {
    // The path is relative to the working directory, and the application must have been built
    // there before.
    await cp(resolve("dist/web"), folder, { recursive: true });
    await layOut(folder);
    // Every opening gets a page of its own, which is closed again so that it doesn't burden the
    // next one.
    const open = async (file: string) => {
      const page = await openPage(browser);
      const time = await timeUntilRunning(page, `${web.address}${file}`);
      await page.close();
      return time;
    };
    // in turn, since a busy machine slows both
    const ratio = await median(15, async () => (await open("modules.html")) / (await open("single.html")));
    return [{ name: `start with ${MODULES} modules against one script`, ratio, goal: 1.5 }];
  } finally {
    // The browser goes first and the folder last, when nothing is served from it any more.
    await browser.close();
    web.close();
    await rm(folder, { recursive: true });
  }
}

async function timeUntilRunning(page: Page, address: string): Promise<number> {
  await page.goto(address);
  return page.evaluate(
    () =>
      new Promise<number>((done) => {
        // The mark's startTime counts from the start of the navigation and was fixed when the mark
        // was set. Asking only every 5 ms therefore adds nothing to the result.
        const check = () => {
          const [running] = performance.getEntriesByName("running");
          if (running) done(running.startTime);
          else setTimeout(check, 5);
        };
        // Asked at once, since the mark may already be there when goto returns.
        check();
      }),
  );
}

/** Writes a page with many small modules, and one with a single script that holds the same code. */
async function layOut(folder: string): Promise<void> {
  const ids = Array.from({ length: MODULES }, (_, number) => `bench.module${number}`);
  const place = (id: string, file: string) => join(folder, "modules", id, file);
  for (const id of ids) {
    await mkdir(place(id, "manifest"), { recursive: true });
    await mkdir(place(id, "src"), { recursive: true });
    await writeFile(place(id, "manifest/module.json"), JSON.stringify(manifestOf(id)));
    await writeFile(place(id, "src/module-min.js"), codeOf(id));
  }

  // This order is used for the configuration and for the bundle alike, with the application's two
  // modules ahead of the generated ones.
  const modules = ["com.tarvonel.client.runtime", "com.tarvonel.client.app", ...ids];
  // Reads from the folder, so the generated manifests have to be written before this is called.
  const manifestIn = async (id: string) => JSON.parse(await readFile(place(id, "manifest/module.json"), "utf8"));
  const configuration = {
    title: "Start",
    modules: await Promise.all(
      modules.map(async (id) => ({ id, codebase: "modules", manifest: await manifestIn(id) })),
    ),
    "app-config": {
      "application-id": "application",
      "enable-cache": true,
      "klor-logging-preferences": { targets: {} },
    },
  };
  // The load version is set before the bootstrap script, and the listener is bound before run, so
  // the event can't pass unheard. The configuration is written into the page itself and needs no
  // request of its own.
  await writeFile(
    join(folder, "modules.html"),
    pageWith(`<link rel="modulepreload" href="com.tarvonel.client.lib/src/framework-min.js">
      <script>__KLOR_LOAD_VERSION__ = "min"</script>
      <script src="com.tarvonel.client.lib/src/bootstrap.js"></script>
      <script type="module">
        const client = KLOR.getClient();
        client.bind("APPLICATION_CREATED", () => performance.mark("running"));
        client.run({ configType: "local", loadVersion: "min", data: ${JSON.stringify(configuration)} });
      </script>`),
  );

  // The framework comes first because the module scripts call KLOR.Package as soon as they run.
  const parts = [
    "com.tarvonel.client.lib/src/framework-min.js",
    ...modules.map((id) => `modules/${id}/src/module-min.js`),
  ];
  // Imports are carried out in their order and before the statement after them, so the mark is set
  // when all parts have run.
  await writeFile(
    join(folder, "single.js"),
    `${parts.map((part) => `import "./${part}";`).join("\n")}\nperformance.mark("running");`,
  );
  // The project's own Vite configuration is kept out. Without minifying, the bundle's code stays
  // close in size to that of the separate files. The output folder is relative to the root, hence
  // single/single.js in the page.
  await build({
    root: folder,
    configFile: false,
    logLevel: "error",
    build: {
      outDir: "single",
      minify: false,
      rolldownOptions: { input: join(folder, "single.js"), output: { entryFileNames: "single.js" } },
    },
  });
  await writeFile(join(folder, "single.html"), pageWith('<script type="module" src="single/single.js"></script>'));
}

function pageWith(scripts: string): string {
  return `<!doctype html><meta charset="utf-8"><title>Start</title><body>${scripts}`;
}

/**
 * The activator named here has to match the class Module that codeOf defines in the package of the
 * same id.
 */
function manifestOf(id: string): object {
  return {
    id,
    version: "1.0.0",
    name: id,
    description: "",
    "module-activator": `${id}.Module`,
    scripts: ["module.js"],
    depends: [],
    declares: [{ id }],
    defines: [{ type: id, id, config: {} }],
    services: [],
  };
}

/**
 * With 60 modules of 40 classes, the page defines 2,400 classes besides the activators.
 */
function codeOf(id: string): string {
  const classes = Array.from(
    { length: CLASSES_A_MODULE },
    (_, number) => `  here.Class("Screen${number}", class extends api.EventDispatcher {
    constructor(options) { super(); this.options = { title: "Screen ${number} of ${id}", ...options }; }
    show() { this.triggerEvent(new api.Event("SHOWN", this, this.options)); return this; }
    hide() { this.triggerEvent(new api.Event("HIDDEN", this, this.options)); return this; }
  });`,
  );
  // The braces keep api and here local to each script; as top-level constants of classic scripts
  // they would clash from the second module on.
  return `{
  const api = KLOR.Package("com.tarvonel.client.lib.api");
  const here = KLOR.Package("${id}");
  here.Class("Module", class extends api.ModuleActivator {});
${classes.join("\n")}
}`;
}
