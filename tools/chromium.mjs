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

/** Chromium without windows. It takes far less of the processor, and does all that tests and documents need. */
export const WINDOWLESS = "chromium-headless-shell";

/** Without these two, helpers compile each script while it arrives, which takes the processor more than it saves it. */
const HELPERS = ["ScriptStreaming", "BackgroundResourceFetch"];
/** What the browser's driver leaves out of its own accord, and no longer does when others are named. */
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

/** For pages that load the whole application hundreds of times. */
export const QUICK_START = `--disable-features=${[...HELPERS, ...USUAL]}`;

/** For tests: the setting CHROMIUM, else the one without windows, else any. @returns {string | undefined} */
export function findTestBrowser() {
  return process.env["CHROMIUM"] || findProgram([WINDOWLESS]) || findChromium();
}

/** One with windows, as technicians have it: only such a browser brings back pages as they were left. @returns {string | undefined} */
export function findWholeBrowser() {
  return findProgram(NAMES) || findChromium();
}

/** The first of them on PATH. @param {string[]} names */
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
