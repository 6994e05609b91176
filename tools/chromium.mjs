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

/** For tests: the setting CHROMIUM, else the one without windows, else any. @returns {string | undefined} */
export function findTestBrowser() {
  return process.env["CHROMIUM"] || findProgram([WINDOWLESS]) || findChromium();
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
