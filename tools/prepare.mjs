// Makes a fresh machine ready: the packages of package-lock.json, and a Chromium from the system's packages.
// Uses nothing but Node itself, since nothing else may be there yet. Costs a few milliseconds when all is in place.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { findChromium } from "./chromium.mjs";

const INSTALLED = "node_modules/.installed";

installPackages();
installChromium();

function installPackages() {
  const wanted = createHash("sha256").update(readFileSync("package-lock.json")).digest("hex");
  if (existsSync(INSTALLED) && readFileSync(INSTALLED, "utf8") === wanted) return;
  run("npm", ["ci", "--no-audit", "--no-fund"]) ||
    fail("The packages could not be installed; the lines above say why.");
  writeFileSync(INSTALLED, wanted);
}

function installChromium() {
  if (findChromium()) return;
  const asRoot = process.getuid?.() === 0 ? [] : ["sudo", "-n"];
  const installed =
    has("apt-get") &&
    runAs(asRoot, ["apt-get", "update", "-q"]) &&
    runAs(asRoot, ["apt-get", "install", "-qy", "--no-install-recommends", "chromium", "fonts-noto-core"]);
  if (!installed || !findChromium()) {
    fail('Chromium is missing. Install the package "chromium", or name a browser in the setting CHROMIUM.');
  }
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

/** @param {string} command @param {string[]} words */
function run(command, words) {
  return (
    spawnSync(command, words, { stdio: "inherit", env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" } })
      .status === 0
  );
}

/** @param {string} message @returns {never} */
function fail(message) {
  console.error(message);
  process.exit(1);
}
