// Builds what the web view loads into dist/web, laid out as it is served, and the programs of platform/ into dist/platform.
//
// The framework and every module become one file each, in three forms that a page chooses between: readable as "debug", compact
// as "min" and "micro". A class that several modules use is only in the file of the module that it belongs to.
import { createHash } from "node:crypto";
import { cpSync, existsSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { css } from "./icons.mjs";
import { buildSnippets, snippets } from "./snippets.mjs";

const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
const WEB = join(ROOT, "web");
const DIST = resolve(ROOT, process.env["DIST"] ?? "dist");
const BUILT = join(DIST, "built");
const FRAMEWORK = "com.tarvonel.client.lib/src/framework.ts";
/** Programs that are never installed at a customer's. */
const MEASURING = ["bench/bench.ts", "bench/machine-org.ts"];

/** The name of a module's built file in each load version. */
const LOAD_VERSIONS = {
  debug: (/** @type {string} */ entry) => `${entry}.js`,
  min: (/** @type {string} */ entry) => `${entry}-min.js`,
  micro: (/** @type {string} */ entry) => `${dirname(entry)}/__all__-min.js`,
};

if (process.argv.includes("--if-changed") && isUpToDate()) process.exit(0);

const begun = new Date();
rmSync(DIST, { recursive: true, force: true });
copyPagesAndResources();
copyPlainModules();
const [readable, programs] = await Promise.all([
  buildModules("debug"),
  buildPrograms(),
  buildModules("min"),
  buildModules("micro"),
  buildPageScripts(),
  ...["external", "native-bridge"].map(buildBridge),
  writeSnippets(),
]);
completeConfigurations(/** @type {import("vite").Rolldown.RolldownOutput} */ (readable));
writeFileSync(BUILT, digestOf(/** @type {import("vite").Rolldown.RolldownOutput} */ (programs)));
utimesSync(BUILT, begun, begun); // what was saved since then may be missing

function isUpToDate() {
  if (!existsSync(BUILT)) return false;
  const built = statSync(BUILT).mtimeMs;
  return ["web", "platform", "bench", "tools", "package-lock.json", "package.json"]
    .flatMap((place) => withContents(join(ROOT, place)))
    .every((place) => statSync(place).mtimeMs < built);
}

function copyPagesAndResources() {
  cpSync(WEB, join(DIST, "web"), { recursive: true, filter: (file) => !/\.(ts|css)$/.test(file) });
  for (const id of ["ui.modernloader", "ui.components.touch", "asterwell.ui.components"]) {
    const languages = join(DIST, "web/modules", `com.tarvonel.client.${id}`, "resources/lang");
    cpSync(join(ROOT, "platform/toolkit/languages"), languages, { recursive: true });
  }
}

/** Modules written as plain scripts are served as they are. Their classes wait for the activator, so any order will do. */
function copyPlainModules() {
  const isPlain = (/** @type {string} */ id) =>
    existsSync(join(WEB, "modules", id, "src")) && !existsSync(join(WEB, "modules", id, "src/module.ts"));
  for (const id of readdirSync(join(WEB, "modules")).filter(isPlain)) {
    const folder = join(DIST, "web/modules", id);
    cpSync(join(WEB, "modules", id), folder, { recursive: true });
    const source = join(folder, "src");
    for (const name of readdirSync(source).filter((each) => each.endsWith(".js") && !each.endsWith("-min.js"))) {
      cpSync(join(source, name), join(source, name.replace(/\.js$/, "-min.js")), { force: false });
    }
    const all = join(source, "__all__-min.js");
    if (existsSync(all)) continue;
    /** @type {{ scripts: (string | { name: string, location: string })[] }} */
    const { scripts } = readJson(join(WEB, "modules", id, "manifest/module.json"));
    const texts = scripts.map((script) => {
      const file = typeof script === "string" ? join("modules", id, "src", script) : join(script.location, script.name);
      return readFileSync(join(WEB, file), "utf8");
    });
    writeFileSync(all, texts.join("\n;\n"));
  }
}

/**
 * Puts the manifests into each configuration, so that a page doesn't have to ask for each, and a list of all files that its
 * modules need, so that a page can have them fetched early.
 * @param {import("vite").Rolldown.RolldownOutput} built
 */
function completeConfigurations({ output }) {
  const built = modules();
  const imports = new Map(output.map((file) => [file.fileName, "imports" in file ? file.imports : []]));
  for (const file of readdirSync(WEB).filter((name) => name.endsWith("config.json"))) {
    /** @type {{ modules: { id: string }[] }} */
    const configuration = readJson(join(WEB, file));
    const own = configuration.modules.filter(({ id }) => built.includes(id));
    const files = new Set(own.map(({ id }) => `modules/${id}/src/module.js`));
    for (const needed of files) for (const each of imports.get(needed) ?? []) files.add(each);
    const modules = configuration.modules.map((module) => (own.includes(module) ? withManifest(module) : module));
    writeFileSync(join(DIST, "web", file), JSON.stringify({ ...configuration, modules, files: [...files] }));
  }
  // the configuration of pages that don't name one
  cpSync(join(DIST, "web/dpxconsole-largemodern-config.json"), join(DIST, "web/config.json"));
}

/** @param {{ id: string }} module */
function withManifest(module) {
  return { ...module, manifest: readJson(join(WEB, "modules", module.id, "manifest/module.json")) };
}

/**
 * By this a program that runs knows whether the pages are still meant for it.
 * @param {import("vite").Rolldown.RolldownOutput} programs
 */
function digestOf({ output }) {
  const digest = createHash("sha256");
  const measuring = MEASURING.map(programName);
  for (const file of output) if ("code" in file && !measuring.includes(file.name)) digest.update(file.code);
  return digest.digest("hex");
}

/** @param {string} file */
function readJson(file) {
  return JSON.parse(readFileSync(file, "utf8"));
}

/** Builds the framework and the modules. @param {keyof typeof LOAD_VERSIONS} version */
function buildModules(version) {
  const entries = [FRAMEWORK, ...modules().map((id) => `modules/${id}/src/module.ts`)];
  return buildWeb(entries, {
    minify: version !== "debug",
    output: {
      entryFileNames: (/** @type {{ name: string }} */ entry) => LOAD_VERSIONS[version](entry.name),
      chunkFileNames: ({ name }) => {
        const place = name.includes("/") ? name : `libraries/${name}`;
        return version === "debug" ? `${place}.js` : `${place}-${version}.js`;
      },
      codeSplitting: { groups: [{ name: ownerOf, debugName: "owner", includeDependenciesRecursively: false }] },
    },
  });
}

/** Builds the scripts and the style sheet that pages load directly. The scripts import the framework only at run time. */
function buildPageScripts() {
  const scripts = readdirSync(WEB).filter((file) => file.endsWith(".ts") && !/\.(test|d)\.ts$/.test(file));
  return buildWeb([...scripts, "com.tarvonel.client.lib/src/bootstrap.ts", "start.css"], {
    minify: false,
    output: {
      entryFileNames: "[name].js",
      chunkFileNames: "pages/[name].js",
      assetFileNames: ({ names: [name = ""] }) => (name.endsWith(".css") ? name : "assets/[name]-[hash][extname]"),
    },
  });
}

/** Builds the container's script for pages: one file, which runs before all others. @param {string} name */
function buildBridge(name) {
  return build({
    root: ROOT,
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    build: {
      outDir: join(DIST, "web"),
      emptyOutDir: false,
      target: "es2023",
      minify: false,
      lib: {
        entry: join(ROOT, `platform/container/page/${name}.ts`),
        formats: ["iife"],
        name: "container",
        fileName: () => `${name}.js`,
      },
    },
  });
}

/** @param {string[]} entries @param {{ minify: boolean, output: import("vite").Rolldown.OutputOptions }} form */
function buildWeb(entries, { minify, output }) {
  return build({
    root: ROOT,
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    css,
    build: {
      outDir: join(DIST, "web"),
      emptyOutDir: false,
      modulePreload: false,
      target: "es2023",
      minify,
      sourcemap: true,
      chunkSizeWarningLimit: 10_000,
      rolldownOptions: {
        input: Object.fromEntries(entries.map((file) => [file.replace(/\.ts$/, ""), join(WEB, file)])),
        preserveEntrySignatures: "allow-extension",
        checks: { pluginTimings: false },
        output,
      },
    },
  });
}

/** Writes the snippets as customers put them into their org. */
async function writeSnippets() {
  for (const [name, text] of Object.entries(await buildSnippets())) {
    writeFileSync(join(DIST, "web/snippets", `${name}.js`), text);
  }
}

/** Builds the container, the org and the measurements, which run in Node. */
function buildPrograms() {
  const programs = ["platform/start.ts", "platform/org/main.ts", ...MEASURING];
  return build({
    root: ROOT,
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    plugins: [snippets],
    build: {
      ssr: true,
      outDir: join(DIST, "platform"),
      target: "node20",
      sourcemap: true,
      rolldownOptions: {
        checks: { pluginTimings: false },
        input: Object.fromEntries(programs.map((file) => [programName(file), join(ROOT, file)])),
        output: { entryFileNames: "[name].js", chunkFileNames: "shared/[name].js" },
      },
    },
  });
}

/** Returns "org" for "platform/org/main.ts", which becomes dist/platform/org.js. @param {string} file */
function programName(file) {
  return basename(file) === "main.ts" ? basename(dirname(file)) : basename(file, ".ts");
}

/** The built file that gets a source file's code: its module's, the framework's, or its library's. @param {string} id */
function ownerOf(id) {
  const file = relative(ROOT, id);
  const [, module] = /^web\/modules\/([^/]+)\//.exec(file) ?? [];
  if (module) return `modules/${module}/src/module`;
  // only the framework uses Day.js, and every page needs the framework
  if (/^(web\/com\.tarvonel\.client\.lib|node_modules\/dayjs)\//.test(file)) return FRAMEWORK.replace(/\.ts$/, "");
  if (file.startsWith("platform/toolkit/")) return "toolkit/toolkit";
  const [, library = "shared"] = /node_modules\/(@[^/]+|[^/]+)/.exec(file) ?? [];
  return `libraries/${library.replace("@", "")}`;
}

function modules() {
  return readdirSync(join(WEB, "modules")).filter((id) => existsSync(join(WEB, "modules", id, "src/module.ts")));
}

/**
 * Also names the folders: their dates tell of files that were deleted, or moved here with an old date.
 * @param {string} place @returns {string[]}
 */
function withContents(place) {
  if (!statSync(place).isDirectory()) return [place];
  const contents = readdirSync(place, { withFileTypes: true }).flatMap((entry) =>
    entry.isDirectory() ? withContents(join(place, entry.name)) : [join(place, entry.name)],
  );
  return [place, ...contents];
}
