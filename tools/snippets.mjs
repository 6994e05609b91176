// Stored snippets: each script in web/snippets becomes one plain text, as an org stores it and sends it to its devices.
// Programs and tests get the texts by name: `import snippets from "stored-snippets"`.
import { readdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";

const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
const SNIPPETS = join(ROOT, "web/snippets");
const MODULE = "stored-snippets";

/** "name-Code" is stored in two pieces. The first one ends with this file. */
const END_OF_FIRST_PIECE = "get-price/travel.ts";

/** @type {import("vite").Plugin} */
export const snippets = {
  name: MODULE,
  resolveId: (id) => (id === MODULE ? `\0${MODULE}` : undefined),
  load: async (id) => (id === `\0${MODULE}` ? `export default ${JSON.stringify(await buildSnippets())}` : undefined),
};

/** @returns {Promise<Record<string, string>>} */
export async function buildSnippets() {
  const scripts = readdirSync(SNIPPETS).filter((file) => /(?<!\.test)\.ts$/.test(file));
  const pieces = await Promise.all(scripts.map(async (file) => inPieces(basename(file, ".ts"), await buildText(file))));
  return Object.fromEntries(pieces.flat());
}

/** @param {string} file */
async function buildText(file) {
  const built = await build({
    root: ROOT,
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    build: {
      write: false,
      target: "es2023",
      minify: false,
      lib: { entry: join(SNIPPETS, file), formats: ["es"] },
    },
  });
  const [{ output }] = /** @type {[import("vite").Rolldown.RolldownOutput]} */ (built);
  return output[0].code;
}

/**
 * The bundler writes the name of each file above its code.
 * @param {string} name @param {string} text @returns {[string, string][]}
 */
function inPieces(name, text) {
  if (!name.endsWith("-Code")) return [[name, text]];
  const end = text.indexOf("\n// web/", text.indexOf(`// web/snippets/${END_OF_FIRST_PIECE}`)) + 1;
  return [
    [`${name}001`, text.slice(0, end)],
    [`${name}002`, text.slice(end)],
  ];
}
