// Prepares a fresh machine: installs the packages of package-lock.json, and Chromium from the system's packages. With
// "--for-tests" it also installs the Chromium without windows; if that is missing, tests use the ordinary one, and take longer.
// It uses nothing but Node itself, since nothing else may be there yet, and takes a few milliseconds if everything is in place.
//
// The database's package comes with compiled code from github.com. If that can't be reached, npm compiles the code: this needs
// a compiler, and Node's headers, which come with most installations of Node.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { findChromium, findProgram, WINDOWLESS } from "./chromium.mjs";

const INSTALLED = "node_modules/.installed";
/** What compiling needs: programs, and packages of the same name. */
const COMPILER = ["python3", "make", "g++"];

installPackages();
installChromium();
if (process.argv.includes("--for-tests") && !process.env["CHROMIUM"] && !findProgram([WINDOWLESS])) {
  installFromSystem([WINDOWLESS]);
}

function installPackages() {
  const wanted = createHash("sha256").update(readFileSync("package-lock.json")).digest("hex");
  if (existsSync(INSTALLED) && readFileSync(INSTALLED, "utf8") === wanted && fitsThisNode()) return;
  console.log("Installing the packages. The first time this may take some minutes.");
  const missing = COMPILER.filter((program) => !has(program));
  fetchPackages() ||
    (missing.length > 0 && installFromSystem(missing) && fetchPackages()) ||
    fail("The packages could not be installed; the lines above say why.");
  writeFileSync(INSTALLED, wanted);
}

/** Whether the database's compiled code runs in this version of Node: it was fetched for only one. */
function fitsThisNode() {
  try {
    const Database = createRequire(import.meta.url)("better-sqlite3-multiple-ciphers");
    new Database(":memory:").close();
    return true;
  } catch {
    return false;
  }
}

function fetchPackages() {
  const place = dirname(dirname(process.execPath));
  const hasHeaders = existsSync(join(place, "include/node/node_version.h"));
  return run("npm", ["ci", "--no-audit", "--no-fund"], hasHeaders ? { npm_config_nodedir: place } : {});
}

function installChromium() {
  if (findChromium()) return;
  if (!installFromSystem(["chromium", "fonts-noto-core"]) || !findChromium()) {
    fail('Chromium is missing. Install the package "chromium", or name a browser in the setting CHROMIUM.');
  }
}

/** @param {string[]} packages */
function installFromSystem(packages) {
  console.log(`Missing on this machine: ${packages.join(", ")}. Trying to install it from the system's packages.`);
  const asRoot = process.getuid?.() === 0 ? [] : ["sudo", "-n"];
  return (
    has("apt-get") &&
    runAs(asRoot, ["apt-get", "update", "-q"]) &&
    runAs(asRoot, ["apt-get", "install", "-qy", "--no-install-recommends", ...packages])
  );
}

/** @param {string} command */
function has(command) {
  return spawnSync("sh", ["-c", `command -v ${command}`]).status === 0;
}

/** @param {string[]} prefix @param {string[]} words */
function runAs(prefix, words) {
  const [command = "", ...rest] = [...prefix, ...words];
  return run(command, rest);
}

/** @param {string} command @param {string[]} words @param {NodeJS.ProcessEnv} settings */
function run(command, words, settings = {}) {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive", ...settings };
  const shell = process.platform === "win32"; // there npm is a script
  return spawnSync(command, words, { stdio: "inherit", env, shell }).status === 0;
}

/** @param {string} message @returns {never} */
function fail(message) {
  console.error(message);
  process.exit(1);
}
