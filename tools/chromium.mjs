import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "chrome", "msedge"];

/**
 * Where this machine keeps a Chromium: the setting CHROMIUM, else the first one on PATH.
 * The browser tests and the container's PDF files need it.
 * @returns {string | undefined}
 */
export function findChromium() {
  return process.env["CHROMIUM"] || findProgram(NAMES);
}

/** Chromium without windows. It needs far less of the processor, and is enough for tests and documents. */
export const WINDOWLESS = "chromium-headless-shell";

/** With these features, the browser compiles each script while it arrives, which costs more time than it saves. */
const HELPERS = ["ScriptStreaming", "BackgroundResourceFetch"];
/** The features that the browser's driver turns off by default. It stops doing so when others are named. */
const USUAL = [
  "AvoidCorsURLLoaderRestartOnRedirect",
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsFirstBalancedModeAutoEnable",
  "HttpsUpgrades",
  "OptimizationHints",
  "PaintHolding",
  "SuppressFullscreenFromUnfocusedView",
  "ThirdPartyStoragePartitioning",
];

/** Scripts are compiled, and memory is cleared, by the page itself: threads of its own for that use more of the processor. */
const ONE_THREAD = "--js-flags=--single-threaded";

/** Switches for tests that load the whole application hundreds of times. */
export const QUICK_START = [`--disable-features=${[...HELPERS, ...USUAL]}`, ONE_THREAD].join(" ");

/**
 * The browser for tests: the setting CHROMIUM, otherwise the one without windows, otherwise any.
 * @returns {string | undefined}
 */
export function findTestBrowser() {
  return process.env["CHROMIUM"] || findProgram([WINDOWLESS]) || findChromium();
}

/**
 * A browser with windows, as technicians have it: only such a browser restores pages as they were left.
 * @returns {string | undefined}
 */
export function findWholeBrowser() {
  return findProgram(NAMES) || findChromium();
}

/** Finds the first of these programs on PATH. @param {string[]} names */
export function findProgram(names) {
  const folders = (process.env["PATH"] ?? "").split(delimiter).filter(Boolean);
  return folders.flatMap((folder) => names.map((name) => join(folder, name))).find(isProgram);
}

/** @param {string} path */
function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
